/*
 * Turns the kind and owner of a secret into a relative path, and keeps the encrypted value in a
 * file there. Saving encrypts, makes the parent directory and writes the file atomically; loading
 * reads the file, checks that it is text and decrypts it. Binary keys take the same path as Base64
 * text, and the temporary plain copies are wiped afterwards.
 */
#include "storage/Secret.h"

#include <unistd.h>

#include <algorithm>

#include "core/base/Utf8.h"
#include "core/crypto/Encoding.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"

namespace kiv {

namespace {

// Gives each kind a directory and each owner a file in it: "smtp" and 7 become "smtp/7". The empty
// text makes load() name the path when nothing is found.
Secret ownedBy(std::string_view kind, int64_t dbId) {
  return {fmt::format("{}/{}", kind, dbId), {}};
}

}  // namespace

Secret Secret::passwordForStorageLocationDbId(int64_t storageLocationDbId) {
  return ownedBy("storagelocation", storageLocationDbId);
}
Secret Secret::privateKeyPassphraseForStorageLocationDbId(int64_t storageLocationDbId) {
  return ownedBy("privatekey", storageLocationDbId);
}
Secret Secret::smtpPasswordForBackupPlanDbId(int64_t backupPlanDbId) {
  return ownedBy("smtp", backupPlanDbId);
}
Secret Secret::encryptionPasswordForBackupPlanDbId(int64_t backupPlanDbId) {
  return ownedBy("backupplan", backupPlanDbId);
}
Secret Secret::keySetPasswordForBackupPlanDbId(int64_t backupPlanDbId) {
  return ownedBy("backupplankeyset", backupPlanDbId);
}

Secret Secret::derivedEncryptionKeyForBackupPlanDbId(int64_t backupPlanDbId) {
  return {fmt::format("backupplanderivedencryptionkey/{}", backupPlanDbId),
          fmt::format("derived encryption key not found for backup plan {}", backupPlanDbId)};
}
// The suffix gives the coming key a file of its own, so saving it leaves the present key
// untouched.
Secret Secret::nextDerivedEncryptionKeyForBackupPlanDbId(int64_t backupPlanDbId) {
  return {fmt::format("backupplanderivedencryptionkey/{}.next", backupPlanDbId), {}};
}
Secret Secret::proDerivedEncryptionKeyForBackupPlanDbId(int64_t backupPlanDbId) {
  return {fmt::format("probackupplanderivedencryptionkey/{}", backupPlanDbId),
          fmt::format("pro derived encryption key not found for backup plan {}", backupPlanDbId)};
}

Secret Secret::passwordForUNCPath(std::string_view uncPath) {
  std::string name(uncPath);
  // Separators of both styles are replaced so that the whole path becomes one file name:
  // "//host/share" is stored as "unc/__host_share".
  std::ranges::replace_if(
      name, [](char c) { return c == '/' || c == '\\'; }, '_');
  return {"unc/" + name, {}};
}
Secret Secret::proComputerPassword() {
  return {"proComputerPassword", {}};
}

SecretStore::SecretStore(const LocalKeyCryptor& cryptor, const std::string& applicationSupportDir)
    : cryptor_(cryptor), directory_(applicationSupportDir + "/secrets/") {}

Result<std::string> SecretStore::load(const Secret& secret) const {
  const std::string path = directory_ + secret.relativePath;
  const auto encrypted = contentsOfFile(path);
  // Only a missing file becomes kNotFound. Other read errors are passed on below, so callers can
  // tell a secret that was never saved from one that can't be read.
  if (!encrypted && encrypted.error().isNotFound())
    return fail(errorDomain, code::kNotFound,
                secret.notFoundText.empty() ? "secret not found at " + path : secret.notFoundText);
  if (!encrypted) return fail(encrypted.error());
  if (!isUTF8(textOf(*encrypted))) return fail(errorDomain, -1, "password data resulted in nil string");
  auto text = cryptor_.decrypt(textOf(*encrypted));
  if (text) return text;
  // The keys don't fit the secret when only a part of the agent's directory was copied back.
  return fail(text.error().errorWithModifiedDescription(
      fmt::format("{} can't be read with this computer's localkeysv2.dat. Copy both back together, or set up anew what "
                  "the password or key is for.",
                  path)));
}

Result<> SecretStore::save(const Secret& secret, std::string_view value) const {
  const std::string path = directory_ + secret.relativePath;
  // Encrypting comes before any change on disk, so a failure here leaves the old value in place.
  const std::string encrypted = TRY(cryptor_.encrypt(value));
  TRY(ensureParentPathExists(path));
  return writeAtomically(path, bytesOf(encrypted), 0600);
}

Result<> SecretStore::deleteExisting(const Secret& secret) const {
  const std::string path = directory_ + secret.relativePath;
  LOG_DEBUG("deleting secret at {}", path);
  // ENOENT counts as success, so deleting twice does no harm.
  if (::unlink(path.c_str()) != 0 && errno != ENOENT) return callFailed("unlink", path, "failed to delete " + path);
  return {};
}

Result<SecretBytes> SecretStore::loadKey(const Secret& secret) const {
  std::string text = TRY(load(secret));
  Bytes key = decodeBase64(text);
  // The result must be made before the wiping below, which clears the buffers it is made from.
  SecretBytes result = secretBytes(key);
  explicit_bzero(text.data(), text.size());
  explicit_bzero(key.data(), key.size());
  return result;
}

Result<> SecretStore::saveKey(const Secret& secret, ByteView key) const {
  std::string text = encodeBase64(key);
  // The outcome is kept rather than returned at once, so that the encoded key is wiped after a
  // failed save too.
  auto saved = save(secret, text);
  explicit_bzero(text.data(), text.size());
  return saved;
}

}  // namespace kiv
