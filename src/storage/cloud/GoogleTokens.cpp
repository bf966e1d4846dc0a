#include "storage/cloud/GoogleTokens.h"

#include <charconv>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "storage/PassingTrouble.h"

namespace kiv {
namespace {

constexpr std::string_view kDomain = "GoogleTokenErrorDomain";  // later replaced by that of the service
constexpr std::string_view kUnauthorizedClient = "unauthorized_client";

std::optional<Error> errorOf(const CloudRequest&, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  const auto parsed = reply.isJSON() ? reply.json() : Json::object();
  const std::string reason = parsed ? json::text(*parsed, "error").value_or("") : "";
  if (reason == "invalid_grant") return Error(kDomain, code::kLoginRevoked, reason);
  return Error(kDomain, reply.status,
               reason == kUnauthorizedClient ? fmt::format("401 error when requesting access token: {}", reason)
                                             : fmt::format("refresh_token HTTP error {}", reply.status));
}

constexpr CloudRules kRules{
    .errorDomain = kDomain,
    .errorOf = errorOf,
    .isRepeatedUnasked = [](const Error& error,
                            int) { return error.domain() == kDomain && (error.code() == 429 || error.code() == 500); },
    .isTransient = isPassingTrouble,
    .timeLimit = CloudRules::Seconds(600),
};

}  // namespace

AccessTokens::Grant googleGrant(CloudServices& services, const StorageLocationOptions& options, GoogleLogin login) {
  return [&services, client = CloudClient(kRules, services, options, {}),
          login = std::move(login)](OpDelegate* opDelegate) -> Result<AccessToken> {
    const auto registered = TRY(services.settings.client(login.client));
    const std::string body = wwwFormURLEncodedString({{"client_id", registered.id},
                                                      {"client_secret", registered.secret},
                                                      {"refresh_token", login.refreshToken},
                                                      {"grant_type", "refresh_token"}});
    const auto request = CloudRequest::forToken(kGoogleTokenURL, body);
    const auto reply = client.perform(request, nullptr, opDelegate);
    if (reply) return googleAccessToken(*reply, login.errorDomain);
    const Error& error = reply.error();
    if (error.domain() != kDomain) return fail(error);
    return fail(
        login.errorDomain, error.code(),
        error.code() == code::kLoginRevoked ? login.revoked : fmt::format("{} {}", login.name, error.description()));
  };
}

Result<AccessToken> googleAccessToken(const CloudReply& reply, std::string_view errorDomain) {
  const Json json = TRY(reply.json());
  const auto text = json::text(json, "access_token");
  if (!text || text->empty()) return fail(errorDomain, -1, "Google's reply contains no access token");
  uint64_t seconds = googleNumber(json, "expires_in").value_or(0);
  if (seconds == 0) seconds = 3'600;
  LOG_DEBUG("the access token expires in {} seconds", seconds);
  return AccessToken{.text = *text,
                     .expirationDate = dateFromSeconds(secondsSince1970(now()) + static_cast<double>(seconds))};
}

std::optional<uint64_t> googleNumber(const Json& object, std::string_view key) {
  const auto text = json::text(object, key);
  if (!text) return json::unsignedInteger(object, key);
  uint64_t number = 0;
  const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), number);
  return error == std::errc() && end == text->data() + text->size() ? std::optional(number) : std::nullopt;
}

}  // namespace kiv
