#include "storage/msgraph/MSGraphLogin.h"

#include <algorithm>
#include <cstdlib>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

std::optional<Error> errorOf(const CloudRequest& request, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  // Without a login, the link carries its own permission, and a 401 means that it has expired.
  const bool isEndedLink = reply.status == 401 && !request.headers.contains("Authorization");
  const auto parsed = reply.isJSON() ? reply.json() : fail("JSONErrorDomain", -1, "not JSON");
  if (!parsed || isEndedLink) {
    if (!parsed && reply.isJSON()) LOG_ERROR("failed to parse MSGraph response json: {}", parsed.error());
    return Error(kMSGraphErrorDomain, isEndedLink ? 404 : reply.status,
                 fmt::format("{}: HTTP error {}", request.forLog(), reply.status));
  }

  const Json* const details = json::object(*parsed, "error");
  const auto reason = details ? json::text(*details, "code") : std::nullopt;
  int64_t code = reply.status == 403 ? code::kRefused : reply.status;
  // A 404 with another reason is about more than the item, such as the whole drive: then nothing is known of the item.
  if (reply.status == 404 && reason.value_or("itemNotFound") == "itemNotFound") code = code::kNotFound;
  ErrorInfo info;
  std::string text = fmt::format("HTTP error {}", reply.status);
  if (details) {
    for (const auto& [name, value] : details->items())
      info[name] = json::text(*details, name).value_or(json::write(value));
    const auto message = json::text(*details, "message"), localized = json::text(*details, "localizedMessage");
    if (message) text = fmt::format("{}: {}", request.forLog(), *message);
    if (message && localized) text += fmt::format(" ({})", *localized);
    // Another attempt is of no use: waiting makes no room.
    if (reply.status == 507 || reason == "quotaLimitReached") {
      code = -43;
      text += ". This Microsoft account is full. Please make room in it, or keep fewer backups. Removed backups may "
              "still lie in its trash.";
    }
  }
  info[std::string(kDescriptionKey)] = text;
  if (const auto wait = reply.header("Retry-After"); !wait.empty()) info["Retry-After"] = wait;
  return Error(kMSGraphErrorDomain, code, std::move(info));
}

std::optional<Error> errorOfGrant(const CloudRequest&, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  const auto parsed = reply.isJSON() ? reply.json() : Json::object();
  if (parsed && json::text(*parsed, "error") == "invalid_grant")
    return Error(kMSGraphErrorDomain, code::kLoginRevoked,
                 "Kiv Access to this Microsoft account was revoked. Please renew the login of the storage location.");
  return Error(kMSGraphErrorDomain, reply.status, fmt::format("MSGraph refresh_token HTTP error {}", reply.status));
}

constexpr CloudRules rulesWith(decltype(CloudRules::errorOf) errorOf) {
  return {
      .errorDomain = kMSGraphErrorDomain,
      .errorOf = errorOf,
      .isTokenRefused = [](const Error& error) { return error.isErrorWithDomain(kMSGraphErrorDomain, 401); },
      .isRepeatedUnasked =
          [](const Error& error, int) {
            return error.domain() == kMSGraphErrorDomain && (error.code() == 429 || error.code() == 500);
          },
      .attempts = 21,
      .pause = [](const Error& error, int attempt) -> CloudRules::Seconds {
        const auto wanted = error.text("Retry-After");
        if (!wanted) return CloudRules::doublingPause(attempt, 400);
        const double seconds = std::strtod(wanted->c_str(), nullptr);
        return CloudRules::Seconds(std::min(attempt + 1, 8) * (seconds > 0 ? seconds : 1));
      },
      .idHeader = "client-request-id",
  };
}
constexpr CloudRules kRules = rulesWith(errorOf), kGrantRules = rulesWith(errorOfGrant);

}  // namespace

MSGraphLogin::MSGraphLogin(std::string refreshToken, std::string_view owner, DidChange didChange)
    : key(fmt::format("Microsoft {} {}", owner, refreshToken)),
      didChange_(std::move(didChange)),
      refreshToken_(std::move(refreshToken)) {}

std::string MSGraphLogin::refreshToken() const {
  const std::lock_guard lock(mutex_);
  return refreshToken_;
}

Result<AccessToken> MSGraphLogin::grant(CloudServices& services, const CloudClient& client, OpDelegate* opDelegate) {
  const std::string before = refreshToken();
  if (before.empty()) return fail(kMSGraphErrorDomain, -1, "missing authentication token for Microsoft API");
  const auto registered = TRY(services.settings.client("microsoft"));
  const std::string body = wwwFormURLEncodedString({{"client_id", registered.id},
                                                    {"client_secret", registered.secret},
                                                    {"redirect_uri", registered.redirectURI},
                                                    {"grant_type", "refresh_token"},
                                                    {"refresh_token", before}});
  const auto request = CloudRequest::forToken("https://login.microsoftonline.com/common/oauth2/v2.0/token", body);
  const auto reply = TRY(client.perform(request, nullptr, opDelegate));
  const Json json = TRY(reply.json());
  const auto text = json::text(json, "access_token").value_or("");
  if (text.empty()) return fail(kMSGraphErrorDomain, -1, "Microsoft's reply contains no access token");
  LOG_DEBUG("accessToken expires in {}", json::integer(json, "expires_in").value_or(0));

  if (const auto next = json::text(json, "refresh_token").value_or(""); !next.empty() && next != before) {
    if (didChange_) didChange_(before, next);
    const std::lock_guard lock(mutex_);
    refreshToken_ = next;
  }
  return AccessToken{.text = text, .expirationDate = {}, .details = {}};  // the token holds until it is refused
}

CloudClient msGraphClient(CloudServices& services, const StorageLocationOptions& options,
                          std::shared_ptr<MSGraphLogin> login) {
  if (!login) return CloudClient(kRules, services, options, {});
  const std::string key = login->key;
  return CloudClient::withTokens(
      kRules, services, options, key,
      [&services, login = std::move(login), grants = CloudClient(kGrantRules, services, options, {})](
          OpDelegate* opDelegate) { return login->grant(services, grants, opDelegate); });
}

}  // namespace kiv
