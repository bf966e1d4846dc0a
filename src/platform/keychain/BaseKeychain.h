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

// The passwords that the person's desktop keeps for its programs, each found by label and account. Any thread may call.
// Calls block; when the person must be asked, until there is an answer.
struct BaseKeychain {
  static constexpr std::string_view errorDomain = "KeychainErrorDomain";
  // The item exists, but the person has not unlocked the keychain.
  static constexpr int64_t kLocked = -3;

  static Result<std::vector<std::string>> existingAccountNames(const std::string& label);
  // Fails with -2 if there is no such item or no keychain at all. Asks the person to unlock a locked keychain, but
  // after a refusal not again until it has been unlocked.
  static Result<KeychainItem> existingItem(const std::string& label, const std::string& account);
  static Result<KeychainItem> createOrUpdateItem(const std::string& label, const std::string& account,
                                                 ByteView passwordData);
  static Result<> destroyItem(const std::string& label, const std::string& account);
};

}  // namespace kiv
