/*
 * Turns the key document of a service account into access tokens. The account's address and a
 * validity period go into a JSON web token, which is signed with the private key and exchanged at
 * Google's token address. The exchange is wrapped in a function for AccessTokens, and each call of
 * it signs anew.
 */
#include "storage/googlecloud/ServiceAccount.h"

#include <fmt/format.h>

#include "core/base/Text.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/RSAKey.h"
#include "storage/cloud/GoogleTokens.h"

namespace kiv {
namespace {

// Later keys win: with "invalid_grant" and "Invalid JWT" in the body the text is "Invalid JWT",
// and without usable JSON the line with the status stays.
std::optional<Error> errorOfGrant(const CloudRequest&, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  std::string text = fmt::format("JWT access token HTTP error {}", reply.status);
  if (const auto parsed = reply.isJSON() ? reply.json() : Json::object())
    for (const char* key : {"error", "error_description"}) text = json::text(*parsed, key).value_or(text);
  return Error(ServiceAccount::errorDomain, reply.status, std::move(text));
}

constexpr CloudRules kGrantRules{.errorDomain = ServiceAccount::errorDomain, .errorOf = errorOfGrant, .attempts = 1};

}  // namespace

// Missing fields become empty strings; the error comes only when an assertion is made.
ServiceAccount ServiceAccount::fromJSON(const Json& credentials) {
  return {json::text(credentials, "client_email").value_or(""), json::text(credentials, "private_key").value_or("")};
}

Result<std::string> ServiceAccount::assertion() const {
  if (emailAddress.empty()) return fail(errorDomain, -1, "the service account has no client_email");
  const int64_t issued = wholeSecondsSince1970(now());
  // Google accepts at most 3,600 seconds between iat and exp, so 3,500 leaves a margin.
  const Json claims{{"iss", emailAddress},
                    {"scope", "https://www.googleapis.com/auth/cloud-platform"},
                    {"aud", kGoogleTokenURL},
                    {"iat", issued},
                    {"exp", issued + 3'500}};
  const auto encode = [](std::string_view text) { return encodeBase64URLSafe(bytesOf(text)); };
  const std::string text = encode(R"({"alg":"RS256","typ":"JWT"})") + "." + encode(json::write(claims));
  const auto key = RSAKey::privateKey(privateKeyPEM, errorDomain);
  if (!key) return fail(errorDomain, -1, "failed to create RSA from private key");
  // The signature covers the encoded text, including the dot, and not the JSON itself.
  const Bytes signature = TRY(key->signSHA256(bytesOf(text)));
  return text + "." + encodeBase64URLSafe(signature);
}

AccessTokens::Grant ServiceAccount::grant(CloudServices& services) const {
  // Holds a copy of the account, so the function may outlive this object.
  return [client = CloudClient(kGrantRules, services, {}, {}),
          account = *this](OpDelegate* opDelegate) -> Result<AccessToken> {
    const std::string assertion = TRY(account.assertion());
    const std::string body = wwwFormURLEncodedString(
        {{"grant_type", "urn:ietf:params:oauth:grant-type:jwt-bearer"}, {"assertion", assertion}});
    const auto request = CloudRequest::forToken(kGoogleTokenURL, body);
    CloudTransfer transfer(nullptr, opDelegate);
    return googleAccessToken(TRY(CloudCall(client, opDelegate).attempt(request, transfer)), errorDomain);
  };
}

}  // namespace kiv
