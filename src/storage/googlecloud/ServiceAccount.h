#pragma once

#include "storage/cloud/CloudClient.h"

namespace kiv {

// A login that belongs to a program instead of a person. Google hands out its key as a JSON document.
struct ServiceAccount {
  static constexpr std::string_view errorDomain = "GoogleJWTErrorDomain";

  std::string emailAddress;
  std::string privateKeyPEM;  // also the key of its tokens in AccessTokens

  static ServiceAccount fromJSON(const Json& credentials);

  // A signed request for a token, as of now: a JSON web token.
  Result<std::string> assertion() const;
  // Asks for a token without repetitions.
  AccessTokens::Grant grant(CloudServices& services) const;
};

}  // namespace kiv
