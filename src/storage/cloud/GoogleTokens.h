#pragma once

#include <string>
#include <string_view>

#include "storage/cloud/CloudClient.h"

// What Google's services have in common.
namespace kiv {

// Where access tokens come from.
inline constexpr std::string_view kGoogleTokenURL = "https://oauth2.googleapis.com/token";

// A user's permission, as one of the services uses it.
struct GoogleLogin {
  std::string refreshToken;
  std::string client;            // the program that the user permitted, as ServiceSettings names it
  std::string_view errorDomain;  // of the service
  std::string_view name;         // "Google": errors begin with it
  std::string revoked;           // what to tell the user when Google no longer knows the permission
};

// Gets access tokens with the login's refresh token, which is also their key in AccessTokens.
AccessTokens::Grant googleGrant(CloudServices& services, const StorageLocationOptions& options, GoogleLogin login);

// The access token in a reply that grants one.
Result<AccessToken> googleAccessToken(const CloudReply& reply, std::string_view errorDomain);

// Google writes large numbers as text, and small ones either way.
std::optional<uint64_t> googleNumber(const Json& object, std::string_view key);

}  // namespace kiv
