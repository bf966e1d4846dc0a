#pragma once

#include "platform/keychain/BaseKeychain.h"

namespace kiv {

// The app password of the agent, as this person's keychain has it.
struct AppPasswordKeychainItem {
  static constexpr const char* keychainItemLabel = "Kiv 7 App Password";
  static constexpr const char* keychainItemAccount = keychainItemLabel;

  static Result<> set(std::string_view password);
  static Result<std::string> get();  // -2: there is none
};

}  // namespace kiv
