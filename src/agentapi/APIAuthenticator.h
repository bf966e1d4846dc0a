#pragma once

#include <string_view>

#include "core/base/Result.h"
#include "core/base/Settings.h"
#include "core/crypto/SecretBytes.h"

namespace kiv {

// Holds the key that protects the local API between the agent and its clients.
class APIAuthenticator final {
 public:
  static constexpr std::string_view errorDomain = "APIAuthenticatorErrorDomain";

  // Deriving the key takes a tenth of a second.
  static Result<APIAuthenticator> withAppPassword(std::string_view appPassword = settings::kDefaultAppPassword);

  const SecretBytes& derivedAppPassword() const { return derivedAppPassword_; }  // 64 bytes

 private:
  explicit APIAuthenticator(SecretBytes derivedAppPassword) : derivedAppPassword_(std::move(derivedAppPassword)) {}

  SecretBytes derivedAppPassword_;
};

}  // namespace kiv
