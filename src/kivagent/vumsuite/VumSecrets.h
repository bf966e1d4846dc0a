#pragma once

#include <string>

#include "core/base/Result.h"
#include "core/crypto/KeySet.h"

namespace kiv {

// The passwords that the maker's other product keeps on this computer. Any thread; each call reads its file anew and
// takes a tenth of a second.
//
//   secrets/encrypted_secrets_keyset.dat       keys, locked with a fixed text and the computer's serial number
//   secrets/account.secret, encryption.secret  texts, encrypted with these keys
//   secrets/{store}_secret_access_key.secret
class VumSecrets final {
 public:
  static constexpr std::string_view errorDomain = "SecretErrorDomain";

  explicit VumSecrets(const std::string& applicationSupportDir) : directory_(applicationSupportDir + "/secrets") {}

  // These fail with -2 when there is no such secret.
  Result<std::string> accountPassword() const { return read("account"); }
  Result<std::string> encryptionPassword() const { return read("encryption"); }
  Result<std::string> secretAccessKeyForStoreUUID(const std::string& storeUUID) const {
    return read(storeUUID + "_secret_access_key");
  }

  static std::string keySetPassword();

 private:
  Result<std::string> read(const std::string& name) const;
  Result<KeySet> keySet() const;

  const std::string directory_;
};

}  // namespace kiv
