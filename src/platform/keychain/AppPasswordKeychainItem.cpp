/*
 * Turns the app password into bytes and back around BaseKeychain; label and account are fixed, so
 * set replaces the password stored before.
 */
#include "platform/keychain/AppPasswordKeychainItem.h"

namespace kiv {

Result<> AppPasswordKeychainItem::set(std::string_view password) {
  TRY(BaseKeychain::createOrUpdateItem(keychainItemLabel, keychainItemAccount, bytesOf(password)));
  return {};
}

Result<std::string> AppPasswordKeychainItem::get() {
  const KeychainItem item = TRY(BaseKeychain::existingItem(keychainItemLabel, keychainItemAccount));
  return std::string(textOf(item.passwordData));
}

}  // namespace kiv
