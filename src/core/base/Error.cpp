#include "core/base/Error.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "core/base/Json.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

struct Error::Data {
  std::string domain;
  int64_t code;
  ErrorInfo info;  // always with a text under kDescriptionKey
};

Error::Error(std::string_view domain, int64_t code, std::string description)
    : Error(domain, code,
            ErrorInfo{{std::string(kDescriptionKey),
                       description.empty() ? std::string("(missing description)") : std::move(description)}}) {}

Error::Error(std::string_view domain, int64_t code, ErrorInfo info) {
  auto& description = info[std::string(kDescriptionKey)];
  if (auto text = std::get_if<std::string>(&description); !text || text->empty())
    description = fmt::format("{} error {}", domain, code);
  data_ = std::make_shared<const Data>(std::string(domain), code, std::move(info));
}

const std::string& Error::domain() const {
  return data_->domain;
}
int64_t Error::code() const {
  return data_->code;
}
const std::string& Error::description() const {
  return std::get<std::string>(data_->info.find(std::string(kDescriptionKey))->second);
}
const ErrorInfo& Error::info() const {
  return data_->info;
}

std::optional<std::string> Error::text(const std::string& key) const {
  auto entry = data_->info.find(key);
  if (entry == data_->info.end()) return {};
  auto value = std::get_if<std::string>(&entry->second);
  return value ? std::optional(*value) : std::nullopt;
}

std::optional<int64_t> Error::integer(const std::string& key) const {
  auto entry = data_->info.find(key);
  if (entry == data_->info.end()) return {};
  auto value = std::get_if<int64_t>(&entry->second);
  return value ? std::optional(*value) : std::nullopt;
}

Error Error::with(std::string key, ErrorValue value) const {
  auto info = data_->info;
  info.insert_or_assign(std::move(key), std::move(value));
  return Error(data_->domain, data_->code, std::move(info));
}

Error Error::errorWithModifiedDescription(std::string description) const {
  return with(std::string(kDescriptionKey), std::move(description));
}

bool Error::isErrorWithDomain(std::string_view domain, int64_t code) const {
  return data_->code == code && data_->domain == domain;
}

bool Error::isNotFound() const {
  return code() == code::kNotFound || isErrorWithDomain(kPosixErrorDomain, posix::kENOENT);
}

bool Error::isConnectionResetError() const {
  return isErrorWithDomain(kPosixErrorDomain, posix::kENETRESET) ||
         isErrorWithDomain(kPosixErrorDomain, posix::kECONNRESET) ||
         isErrorWithDomain(kURLErrorDomain, url::kConnectionLost);
}

bool Error::isSSLError() const {
  return domain() == kURLErrorDomain && code() <= url::kTLSFailed && code() >= url::kClientCertificateRefused;
}

bool Error::isB2AuthTokenError() const {
  auto b2Code = text("b2Code");
  if (b2Code == "expired_auth_token") LOG_DEBUG("b2: {}", *b2Code);
  return code() == 401 && (b2Code == "bad_auth_token" || b2Code == "expired_auth_token");
}

bool Error::isRefusalByS3() const {
  const auto status = integer("HTTPStatusCode").value_or(0);
  if (domain() != "S3ServiceErrorDomain" || status == 0) return false;
  static constexpr std::string_view kPassing[] = {"RequestTimeout",   "SlowDown",  "InternalError",
                                                  "OperationAborted", "BadDigest", "IncompleteBody"};
  const auto code = text("AmazonCode").value_or("");
  if (std::ranges::find(kPassing, code) != std::end(kPassing)) return false;
  if (code == "GlacierExpeditedRetrievalNotAvailable") return true;
  return status != 408 && status != 429 && (status < 500 || status == 501);
}

namespace {

bool isOneOf(int64_t code, std::initializer_list<int64_t> codes) {
  return std::ranges::find(codes, code) != codes.end();
}

bool isServerTrouble(int64_t code) {
  return code == 408 || code == 429 || (code >= 500 && code <= 599);
}

bool isGoogleQuotaError(const Error& error) {
  auto says = [](std::string_view text, std::string_view what) { return containsIgnoringCase(text, what); };
  return says(error.text("errorMessage").value_or(""), "rate limit exceeded") ||
         says(error.description(), "rate limit exceeded") ||
         says(error.description(),
              "Quota exceeded for quota metric 'Queries' and limit 'Queries per minute' of service "
              "'drive.googleapis.com'") ||
         says(error.description(), "download quota for this file has been exceeded");
}

bool isTransientSSHError(const Error& error) {
  auto session = error.integer("libssh2SessionError");
  if (!session) return false;
  // libssh2's own numbers: failures of the line, the key exchange and the channel, not of the request.
  if (isOneOf(*session, {-2,  -3,  -4,  -5,  -7,  -8,  -9,  -13, -20, -21, -22,
                         -23, -24, -25, -26, -27, -30, -37, -42, -43, -45, -46})) {
    LOG_DEBUG("SSH session error is transient: {}", *session);
    return true;
  }
  auto sftp = error.integer("libssh2SFTPError");
  constexpr int64_t kRefusedByServer = -31, kBadMessage = 5, kNoConnection = 6, kConnectionLost = 7;
  if (*session != kRefusedByServer || !sftp || !isOneOf(*sftp, {kBadMessage, kNoConnection, kConnectionLost}))
    return false;
  LOG_DEBUG("SFTP error is transient: {}", *sftp);
  return true;
}

bool isTransient(const Error& error) {
  const auto& domain = error.domain();
  const auto code = error.code();
  if (code == code::kReadTimeout || error.isSSLError() || isTransientSSHError(error)) return true;
  if (domain == kPosixErrorDomain) {
    using namespace posix;
    return isOneOf(code, {kEBUSY, kEPIPE, kEMSGSIZE, kEPROTOTYPE, kEADDRNOTAVAIL, kENETDOWN, kENETUNREACH, kENETRESET,
                          kECONNABORTED, kECONNRESET, kENOBUFS, kEISCONN, kENOTCONN, kETIMEDOUT, kECONNREFUSED,
                          kEHOSTDOWN, kEHOSTUNREACH, kECANCELED});
  }
  if (domain == "kCFErrorDomainCFNetwork") return true;
  if (domain == kURLErrorDomain)
    return isOneOf(code, {url::kTimedOut, url::kHostNotFound, url::kCannotConnect, url::kConnectionLost,
                          url::kLookupFailed, url::kUnavailable, url::kOffline, url::kBadReply});
  if (domain == "NSOSStatusErrorDomain") return code >= -9849 && code <= -9800;  // of TLS
  if (domain == "SFTPServerErrorDomain" && code == sftp::kServerUnavailable) {
    LOG_DEBUG("SFTP error is transient: ERROR_SFTP_SERVER_UNAVAILABLE");
    return true;
  }
  if (domain == "S3ServiceErrorDomain") {
    if (code != s3::kHTTPError) return code == 503 || code == 408;
    if (error.text("AmazonCode") != "PoorAccountStanding") return true;
    LOG_DEBUG("Wasabi account probably has invalid billing info");
    return false;
  }
  if (domain == "VEZRequestErrorDomain" || domain == "KPSRequestErrorDomain")
    return isOneOf(code, {429, 500, 502, 504});
  if (domain == "KivProServiceErrorDomain") return code == 500;
  if (domain == "PCloudRequestErrorDomain") return code >= 4000 && code <= 5999;
  if (domain == "GoogleDriveErrorDomain")
    return (code != 429 && isServerTrouble(code)) || (code == code::kRefused && isGoogleQuotaError(error));
  if (domain == "B2ErrorDomain")
    return isServerTrouble(code) ||
           (code == 400 && error.text("b2Message").value_or("").contains("java.net.SocketTimeoutException"));
  if (domain == "DropboxErrorDomain" || domain == "MSGraphErrorDomain" || domain == "GoogleCloudStorageErrorDomain" ||
      domain == "AmazonDriveErrorDomain")
    return isServerTrouble(code);
  return false;
}

}  // namespace

bool Error::isTransientError() const {
  if (isTransient(*this)) return true;
  LOG_DEBUG("{} not a transient error", *this);
  return false;
}

// --- JSON: {"domain", "code", "userInfo": {key: {"type", "value"}}} ---

namespace {

enum InfoType { kText = 1, kNumber = 2, kUrl = 3, kError = 4 };

Json valueToJSON(const ErrorValue& value) {
  auto entry = [](InfoType type, Json json) { return Json{{"type", type}, {"value", std::move(json)}}; };
  if (auto text = std::get_if<std::string>(&value)) return entry(kText, *text);
  if (auto url = std::get_if<Url>(&value)) return entry(kUrl, url->text);
  if (auto error = std::get_if<std::shared_ptr<const Error>>(&value)) return entry(kError, (*error)->toJSON());
  if (auto integer = std::get_if<int64_t>(&value)) return entry(kNumber, *integer);
  return entry(kNumber, std::get<double>(value));
}

std::optional<ErrorValue> valueFromJSON(const Json& entry) {
  auto type = json::integer(entry, "type");
  if (type == kError) {
    auto nested = json::object(entry, "value");
    auto error = nested ? Error::fromJSON(*nested) : std::nullopt;
    if (!error) return {};
    return std::make_shared<const Error>(*std::move(error));
  }
  if (auto text = json::text(entry, "value")) {
    if (type != kUrl) return *std::move(text);
    if (text->empty() || !std::ranges::all_of(*text, isURLCharacter)) return {};
    return Url{*std::move(text)};
  }
  if (auto number = json::number(entry, "value")) {
    auto integer = json::integer(entry, "value");
    if (integer && static_cast<double>(*integer) == *number) return *integer;
    return *number;
  }
  return {};
}

}  // namespace

Json Error::toJSON() const {
  auto info = Json::object();
  for (const auto& [key, value] : data_->info) info[key] = valueToJSON(value);
  return {{"domain", data_->domain}, {"code", data_->code}, {"userInfo", std::move(info)}};
}

std::optional<Error> Error::fromJSON(const Json& json) {
  auto domain = json::text(json, "domain");
  if (!domain) return {};
  ErrorInfo info;
  if (auto members = json::object(json, "userInfo")) {
    for (const auto& [key, entry] : members->items()) {
      if (auto value = valueFromJSON(entry)) info.emplace(key, *std::move(value));
    }
  }
  return Error(*domain, json::integer(json, "code").value_or(0), std::move(info));
}

// --- System calls ---

namespace {

int64_t macOSNumber(int errorNumber) {
  // 1 to 34 are the same everywhere, except EAGAIN, which has Linux's place of EDEADLK.
  if (errorNumber >= 1 && errorNumber <= 34 && errorNumber != EAGAIN) return errorNumber;
  static constexpr std::pair<int, int64_t> kNumbers[] = {
      {EDEADLK, 11},         {EAGAIN, 35},       {EINPROGRESS, 36},  {EALREADY, 37},     {ENOTSOCK, 38},
      {EDESTADDRREQ, 39},    {EMSGSIZE, 40},     {EPROTOTYPE, 41},   {ENOPROTOOPT, 42},  {EPROTONOSUPPORT, 43},
      {ESOCKTNOSUPPORT, 44}, {EOPNOTSUPP, 45},   {EPFNOSUPPORT, 46}, {EAFNOSUPPORT, 47}, {EADDRINUSE, 48},
      {EADDRNOTAVAIL, 49},   {ENETDOWN, 50},     {ENETUNREACH, 51},  {ENETRESET, 52},    {ECONNABORTED, 53},
      {ECONNRESET, 54},      {ENOBUFS, 55},      {EISCONN, 56},      {ENOTCONN, 57},     {ESHUTDOWN, 58},
      {ETIMEDOUT, 60},       {ECONNREFUSED, 61}, {ELOOP, 62},        {ENAMETOOLONG, 63}, {EHOSTDOWN, 64},
      {EHOSTUNREACH, 65},    {ENOTEMPTY, 66},    {EDQUOT, 69},       {ESTALE, 70},       {ENOLCK, 77},
      {ENOSYS, 78},          {EOVERFLOW, 84},    {ECANCELED, 89},    {EILSEQ, 92},       {ENODATA, 93},
      {EBADMSG, 94},         {EPROTO, 100},
  };
  static_assert(EOPNOTSUPP == ENOTSUP);
  auto entry = std::ranges::find(kNumbers, errorNumber, &std::pair<int, int64_t>::first);
  return entry == std::end(kNumbers) ? posix::kEIO : entry->second;
}

}  // namespace

Error posixError(int errorNumber, std::string_view text) {
  const char* reason = ::strerrordesc_np(errorNumber);
  return Error(kPosixErrorDomain, macOSNumber(errorNumber),
               fmt::format("{}: {}", text, reason ? reason : fmt::format("unknown error {}", errorNumber)));
}

}  // namespace kiv
