/*
 * Decides by a key set's version whether objects use password keys or the envelope, and refuses
 * unusable sets early. An empty optional is a success and means the envelope.
 */
#include "core/crypto/EncryptedObject.h"

namespace kiv::envelope {

Result<std::optional<ObjectEncryptorV1>> versionOneKeys(const KeySet* keySet, std::string_view errorDomain) {
  if (!keySet) return fail(errorDomain, -1, "nil KeySet parameter");
  if (keySet->encryptionVersion() == 1)
    return TRY(ObjectEncryptorV1::withMasterKey(keySet->encryptionKey(), keySet->blobIdSalt()));
  if (keySet->encryptionKey().size() != 32) return fail(errorDomain, -1, "invalid encryption key length");
  return std::nullopt;
}

}  // namespace kiv::envelope
