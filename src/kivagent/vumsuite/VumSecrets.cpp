#include "kivagent/vumsuite/VumSecrets.h"

#include <fmt/format.h>

#include "core/base/Settings.h"
#include "core/base/Utf8.h"
#include "core/crypto/Decryptor.h"
#include "core/crypto/LockedKeys.h"
#include "core/io/Files.h"
#include "platform/Computer.h"

namespace kiv {

std::string VumSecrets::keySetPassword() {
  return std::string(settings::kVumsuiteKeyPassword) + Computer::serialNumber().value_or("");
}

Result<KeySet> VumSecrets::keySet() const {
  const std::string path = directory_ + "/encrypted_secrets_keyset.dat";
  const auto file = contentsOfFile(path);
  if (!file && file.error().isNotFound()) return fail("VumSecretsKeySet", code::kNotFound, path + " not found");
  if (!file) return fail(file.error());
  const auto keys = unlockKeys(*file, "KIV_ENCRYPTED_MASTER_KEYS", keySetPassword());
  if (!keys)  // the other product has one code for a wrong password and for damage
    return fail(KeySet::errorDomain, keys.error().code() == code::kWrongPassword ? code::kKeysUnreadable : -1,
                keys.error().description());
  if (keys->size() != 96)
    return fail(KeySet::errorDomain, code::kKeysUnreadable,
                fmt::format("unexpected master keys length {} (expected 96)", keys->size()));
  const auto part = [&](size_t begin) { return secretBytes(ByteView(*keys).subspan(begin, 32)); };
  return KeySet(3, part(0), part(32), part(64), {});
}

Result<std::string> VumSecrets::read(const std::string& name) const {
  const std::string path = fmt::format("{}/{}.secret", directory_, name);
  const auto object = contentsOfFile(path);
  if (!object && object.error().isNotFound())
    return fail(errorDomain, code::kNotFound, fmt::format("secret {} not found", path));
  if (!object) return fail(object.error());
  const auto keys = std::make_shared<const KeySet>(TRY(keySet()));
  const auto decryptor = TRY(Decryptor::create(keys));
  const auto text = decryptor->decrypt(*object, true);
  if (!text) return fail("VumEncryptorErrorDomain", -1, text.error().description());
  if (!isUTF8(textOf(*text)))
    return fail(errorDomain, -1, fmt::format("failed to convert contents of {} to a string", path));
  return std::string(textOf(*text));
}

}  // namespace kiv
