#include "storage/kivpremium/KivPremiumStorage.h"

#include <algorithm>
#include <cstdlib>

#include "core/base/DateFormats.h"
#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/MD5Hash.h"
#include "core/crypto/Random.h"
#include "online/KivService.h"
#include "storage/cloud/GoogleTokens.h"
#include "storage/cloud/MultipartRelated.h"

namespace kiv {
namespace {

constexpr std::string_view kRetryAfter = "Retry-After";
constexpr double kMostRetryAfter = 600;  // in seconds: the user should hear of longer waits
constexpr double kTimeout = 1800;        // without progress: the service has stores of its own to wait for

std::string generalText() {
  return "Error communicating with the cloud server. " +
         (settings::kSupportAddress.empty()
              ? std::string("Please contact support if this doesn't pass.")
              : fmt::format("Please e-mail {} if this doesn't pass.", settings::kSupportAddress));
}

std::optional<Error> errorOf(const CloudRequest& request, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  if (reply.status == 404) return Error(KivPremiumStorage::kRequestErrorDomain, code::kNotFound, "object not found");
  std::string text(textOf(reply.body));
  std::erase(text, '\n');
  LOG_INFO("{}: HTTP {}: {}", request.forLog(), reply.status, text);

  std::string description = generalText();
  const auto parsed = json::parse(reply.body);
  if (const auto reason = parsed ? json::text(*parsed, "error") : std::nullopt)
    description = json::text(*parsed, "errorCode") == "invalidPaymentMethod"
                      ? *reason
                      : fmt::format("{} (Error {}: {})", description, reply.status, *reason);
  ErrorInfo info{{std::string(kDescriptionKey), description}};
  if (const auto seconds = reply.header(std::string(kRetryAfter)); !seconds.empty())
    info[std::string(kRetryAfter)] = int64_t{std::strtoll(seconds.c_str(), nullptr, 10)};
  return Error(KivPremiumStorage::kRequestErrorDomain, reply.status, std::move(info));
}

// Whether waiting may help. It may after a 401, too: a new computer's credentials take a while until all servers know
// them.
bool mayPass(const Error& error, int) {
  const int64_t status = error.domain() == KivPremiumStorage::kRequestErrorDomain ? error.code() : 0;
  return status == 401 || status == 429 || (status >= 500 && status <= 599);
}

constexpr CloudRules kRules{
    .errorDomain = KivPremiumStorage::kRequestErrorDomain,
    .errorOf = errorOf,
    .isRepeatedUnasked = mayPass,
    .timeLimit = CloudRules::Seconds(600),
    .refusalsAreTimed = false,  // the service may ask for long pauses
    .pause =
        [](const Error& error, int attempt) {
          const auto seconds = static_cast<double>(error.integer(std::string(kRetryAfter)).value_or(0));
          return seconds > 0 ? CloudRules::Seconds(std::min(seconds, kMostRetryAfter))
                             : CloudRules::doublingPause(attempt, 16);
        },
    .isCounted = true,
};

struct Address {
  std::string bucket;
  std::string name;  // without the slash before it

  static Result<Address> of(const std::string& path) {
    const size_t slash = path.find('/', 1);
    if (!path.starts_with('/') || slash == path.npos)
      return fail(KivPremiumStorage::kErrorDomain, -1, "invalid path: " + path);
    return Address{path.substr(1, slash - 1), path.substr(slash + 1)};
  }
};

Item itemOf(const Json& object) {
  Item item{.name = lastPathComponent(json::text(object, "name").value_or("")),
            .fileSize = googleNumber(object, "size").value_or(0)};
  if (const auto updated = json::text(object, "updated"))
    item.fileLastModified = RFC3339DateParser::parseDateString(*updated);
  if (const auto hash = json::text(object, "md5Hash")) item.checksum = "md5:" + hexStringWithData(decodeBase64(*hash));
  return item;
}

}  // namespace

KivPremiumStorage::KivPremiumStorage(CloudServices& services, const StorageLocationOptions& options, Account account,
                                     std::string url)
    : settings_(services.settings),
      account_(std::move(account)),
      url_(std::move(url)),
      client_(kRules, services, options,
              [isKnown = !account_.gcsCreds.empty() && !account_.computerSerial.empty()](CloudRequest& request,
                                                                                         OpDelegate*) -> Result<> {
                if (!isKnown)
                  return fail(kErrorDomain, -1, "The storage location has no credentials for the cloud server.");
                const std::string uuid = stringWithRandomUUID();  // by which the service's support finds the request
                LOG_DEBUG("executing {} requestUUID={}", request.forLog(), uuid);
                request.headers["x-kiv-request-uuid"] = uuid;
                return {};
              }) {}

Result<std::string> KivPremiumStorage::urlForRegionName(const std::string& regionName,
                                                        const ServiceSettings& settings) {
  std::string url = TRY(settings.url("premium"));
  // The region becomes a part of the host's name: with other characters, the credentials could go elsewhere.
  const std::string region = lowercase(regionName);
  constexpr std::string_view kAllowed = "abcdefghijklmnopqrstuvwxyz0123456789-";
  if (region.empty() || region.find_first_not_of(kAllowed) != region.npos)
    return fail(kErrorDomain, -1, fmt::format("invalid region name: {:?}", regionName));
  if (const size_t place = url.find("%@"); place != url.npos) url.replace(place, 2, region);
  return url;
}

Result<CloudReply> KivPremiumStorage::call(const char* command, const std::string& path, OpDelegate* opDelegate,
                                           Json more) const {
  const auto [bucket, name] = TRY(Address::of(path));
  Json arguments = more.is_null() ? Json::object() : std::move(more);
  arguments["gcsCreds"] = account_.gcsCreds;
  arguments["computerSerial"] = account_.computerSerial;
  arguments["bucketName"] = bucket;
  arguments["relativePath"] = name;
  const std::string body = json::write(arguments);
  return client_.perform({.method = "POST",
                          .url = url_,
                          .headers = {{"Content-Type", "application/json"}, {"X-Kiv-Command", command}},
                          .body = bytesOf(body),
                          .isDownload = std::string_view(command).starts_with("contentsOf"),
                          .timeoutSeconds = kTimeout,
                          .followRedirects = false,
                          .name = fmt::format("{} {}", command, path)},
                         nullptr, opDelegate);
}

Result<Item> KivPremiumStorage::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  return itemOf(TRY(TRY(call("itemAtPath", path, opDelegate)).json()));
}

Result<Bytes> KivPremiumStorage::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate*,
                                                      OpDelegate* opDelegate) {
  return TRY(call("contentsOfFile", path, opDelegate)).body;
}

Result<uint64_t> KivPremiumStorage::readContentsOfRange(std::optional<ByteRange> range, const std::string& path,
                                                        ByteSpan buffer, DataTransferDelegate*,
                                                        OpDelegate* opDelegate) {
  if (range && range->length > buffer.size())
    return unsupported(fmt::format("range of {} bytes for a buffer of {}", range->length, buffer.size()));
  const Json more = range ? Json{{"offset", range->location}, {"length", range->length}} : Json();
  const auto reply = TRY(call(range ? "contentsOfRangeOfFile" : "contentsOfFile", path, opDelegate, more));
  const size_t count = std::min(reply.body.size(), buffer.size());
  std::copy_n(reply.body.begin(), count, buffer.begin());
  return count;
}

Result<> KivPremiumStorage::removeFileAtPath(const std::string& path, const std::optional<std::string>&,
                                             OpDelegate* opDelegate) {
  TRY(call("removeFile", path, opDelegate));
  return {};
}

Result<ItemsByName> KivPremiumStorage::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                              OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  // The path of the bucket itself is often "/BUCKET", without a slash at the end.
  const std::string directory = path.find('/', 1) == path.npos ? slashed(path) : path;
  const std::string own = slashed(TRY(Address::of(directory)).name);
  ItemsByName items;
  for (Json more;;) {
    const Json page = TRY(TRY(call("itemsByName", directory, opDelegate, more)).json());
    if (const Json* const prefixes = json::array(page, "prefixes"))
      for (const Json& prefix : *prefixes)
        if (prefix.is_string())
          addListedItem(items, {.name = lastPathComponent(prefix.get<std::string>()), .isDirectory = true}, path);
    if (const Json* const objects = json::array(page, "items"))
      for (const Json& object : *objects) {
        if (slashed(json::text(object, "name").value_or("")) == own) {
          LOG_DEBUG("skipping this-dir item {}", own);
          continue;
        }
        addListedItem(items, itemOf(object), path);
      }
    const auto token = json::text(page, "nextPageToken").value_or("");
    if (token.empty()) return items;
    more = {{"pageToken", token}};
  }
}

Result<Item> KivPremiumStorage::createFile(ByteView contents, const std::string& path,
                                           const std::optional<std::string>&, std::optional<Date>,
                                           DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  const auto [bucket, name] = TRY(Address::of(path));
  const Bytes digest = MD5Hash::digestOfData(contents);
  const std::string digestText = encodeBase64(digest);
  const MultipartRelated upload(Json{{"name", name}});
  const auto reply = TRY(client_.perform({.method = "POST",
                                          .url = url_,
                                          .headers = {{"Content-Type", "binary/octet-stream"},
                                                      {"X-Kiv-Command", "createFile2"},
                                                      {"X-Kiv-GCSCreds", account_.gcsCreds},
                                                      {"X-Kiv-ComputerSerial", account_.computerSerial},
                                                      {"x-kiv-bucket-name", bucket},
                                                      {"x-kiv-relative-path", name},
                                                      {"x-kiv-content-type", upload.contentType()},
                                                      {"x-kiv-md5-base64", digestText}},
                                          .body = upload.around(contents),
                                          .timeoutSeconds = kTimeout,
                                          .followRedirects = false,
                                          .name = "createFile2 " + path},
                                         dtd, opDelegate));
  const Json stored = TRY(reply.json());
  Item item{.name = lastPathComponent(json::text(stored, "name").value_or(name)),
            .fileSize = contents.size(),
            .fileLastModified = now()};
  if (const auto hash = json::text(stored, "md5Hash")) {
    if (*hash != digestText) return fail(kErrorDomain, -1, "md5 of uploaded file does not match");
    item.checksum = "md5:" + hexStringWithData(digest);
  }
  return item;
}

Result<bool> KivPremiumStorage::oauthTokenIsValidAtPath(const std::string&, std::optional<Error>& refusal) {
  const auto status = KivService(settings_).checkComputerStatus(account_.gcsCreds, account_.computerSerial);
  if (!status) LOG_ERROR("checkComputerStatus error: {}", status.error().description());
  if (!status || *status != "removed") return true;
  refusal = Error(errorDomain(), code::kLoginRevoked, "This computer was removed from the Kiv Premium subscription.");
  return false;
}

}  // namespace kiv
