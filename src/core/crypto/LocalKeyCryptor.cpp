/*
 * Keeps a key set in a directory and uses it to turn short texts into base64 and back. open()
 * reads the key file, or makes one if there is none, and builds the encryptor and decryptor from
 * that one set, so each can handle what the other needs or makes.
 */
#include "core/crypto/LocalKeyCryptor.h"

#include <unistd.h>

#include "core/base/Settings.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "core/io/Files.h"

namespace kiv {

static Result<KeySet> openOrMakeKeySet(const std::string& directory) {
  const std::string path = directory + "/localkeysv2.dat";
  const auto file = contentsOfFile(path);
  if (file) return KeySet::openWithPassword(*file, settings::kLocalKeyFilePassword);
  // Only a file that does not exist may lead to new keys. After any other read error the keys may
  // still be there, and writing would replace them.
  if (!file.error().isNotFound()) return fail(file.error());
  // The key file of an earlier version has a password that depends on the computer. Texts encrypted with those keys may
  // still be there, so new keys would not do.
  if (::access((directory + "/localkeys.dat").c_str(), F_OK) == 0)
    return fail(LocalKeyCryptor::errorDomain, -1,
                "The configuration files in " + directory +
                    " are not valid for this computer. Delete them and install the software again.");

  KeySet keySet = KeySet::withRandomKeys(KeySet::deriveEncryptionKeyWithRandomSalt(settings::kLocalKeyFilePassword));
  const Bytes content = TRY(keySet.encryptedRepresentation());
  // The file is written before the set is returned, so no text is encrypted with keys that were
  // not stored.
  TRY(writeAtomically(path, content, 0600));
  return keySet;
}

Result<LocalKeyCryptor> LocalKeyCryptor::open(const std::string& applicationSupportDir) {
  auto cryptors = TRY(cryptorsFor(openOrMakeKeySet(applicationSupportDir)));
  return LocalKeyCryptor(std::move(cryptors));
}

Result<std::string> LocalKeyCryptor::encrypt(std::string_view text) const {
  const Bytes object = TRY(encryptor_->encrypt(bytesOf(text), true));
  return encodeBase64(object);
}

Result<std::string> LocalKeyCryptor::decrypt(std::string_view encryptedText) const {
  const auto text = decryptor_->decrypt(decodeBase64(encryptedText), true);
  if (!text) {
    LOG_DEBUG("failed to decrypt password");
    return fail(text.error());
  }
  return std::string(textOf(*text));
}

}  // namespace kiv
