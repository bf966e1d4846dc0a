#pragma once

#include <string>
#include <vector>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

struct KeychainItem {
  std::string label, account;
  Bytes passwordData;
};

// The passwords that the person's desktop keeps for its programs, each found by label and account. Calls block, for as
// long as the person takes where one must be asked; any thread may make them.
struct BaseKeychain {
  static constexpr std::string_view errorDomain = "KeychainErrorDomain";
  // The item is there, and the person has not opened the keychain.
  static constexpr int64_t kLocked = -3;

  static Result<std::vector<std::string>> existingAccountNames(const std::string& label);
  // Without such an item, or without any keychain: -2. Asks the person to open a locked one, but only once until it has
  // been open.
  static Result<KeychainItem> existingItem(const std::string& label, const std::string& account);
  static Result<KeychainItem> createOrUpdateItem(const std::string& label, const std::string& account,
                                                 ByteView passwordData);
  static Result<> destroyItem(const std::string& label, const std::string& account);
};

}  // namespace kiv
