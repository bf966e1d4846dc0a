#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/crypto/LocalKeyCryptor.h"
#include "core/crypto/SecretBytes.h"

namespace kiv {

// Names one stored secret by its kind and owner.
struct Secret {
  static Secret passwordForStorageLocationDbId(int64_t storageLocationDbId);
  static Secret privateKeyPassphraseForStorageLocationDbId(int64_t storageLocationDbId);
  static Secret smtpPasswordForBackupPlanDbId(int64_t backupPlanDbId);
  // Passwords of plans made by earlier releases.
  static Secret encryptionPasswordForBackupPlanDbId(int64_t backupPlanDbId);
  static Secret keySetPasswordForBackupPlanDbId(int64_t backupPlanDbId);
  // Keys of a plan: its own, the one that a password change is about to put in its place, and the one that the
  // management service gave it.
  static Secret derivedEncryptionKeyForBackupPlanDbId(int64_t backupPlanDbId);
  static Secret nextDerivedEncryptionKeyForBackupPlanDbId(int64_t backupPlanDbId);
  static Secret proDerivedEncryptionKeyForBackupPlanDbId(int64_t backupPlanDbId);
  static Secret passwordForUNCPath(std::string_view uncPath);
  static Secret proComputerPassword();

  std::string relativePath;  // below the directory of the store
  std::string notFoundText;  // empty: the error names the path instead
};

// Passwords and keys on the local disk, each in a file of its own, encrypted with this computer's key set and readable
// by its owner alone. Made at the start of the program and passed down; any thread may use it, and a reader sees either
// the old value or the new one.
class SecretStore final {
 public:
  static constexpr std::string_view errorDomain = "SecretErrorDomain";

  SecretStore(const LocalKeyCryptor& cryptor, const std::string& applicationSupportDir);

  // Fails with -2 when the secret was never saved, and with another error when it can't be read or decrypted.
  Result<std::string> load(const Secret& secret) const;
  Result<> save(const Secret& secret, std::string_view value) const;
  Result<> deleteExisting(const Secret& secret) const;  // no error when there is none

  Result<SecretBytes> loadKey(const Secret& secret) const;
  Result<> saveKey(const Secret& secret, ByteView key) const;

 private:
  const LocalKeyCryptor& cryptor_;
  const std::string directory_;
};

}  // namespace kiv
