#include "kivagent/management/ReceivedLocation.h"

#include "core/base/Utf8.h"
#include "core/crypto/ProEncryptedObject.h"
#include "core/io/Files.h"
#include "kivagent/management/SyncCycle.h"
#include "storage/SharedSecrets.h"

namespace kiv {

Result<std::optional<SecretBytes>> receivedSecret(const Json& object, std::string_view key, const RSAKey& groupKey) {
  const auto envelope = json::text(object, key);
  if (!envelope) return std::nullopt;
  auto secret = ProEncryptedObject::decrypt(*envelope, groupKey);
  if (secret) return *std::move(secret);
  return fail(secret.error().errorWithModifiedDescription(fmt::format("{}: {}", key, secret.error().description())));
}

Result<std::optional<std::string>> receivedText(const Json& object, std::string_view key, const RSAKey& groupKey,
                                                std::string_view notTextError) {
  const auto secret = TRY(receivedSecret(object, key, groupKey));
  if (!secret) return std::nullopt;
  if (!isUTF8(textOf(*secret))) return fail(SyncCycle::errorDomain, -1, std::string(notTextError));
  return std::string(textOf(*secret));
}

Result<ReceivedLocation> ReceivedLocation::open(const Json& object, const RSAKey& groupKey) {
  ReceivedLocation received;
  received.password = TRY(receivedText(object, "encryptedPassword", groupKey,
                                       "failed to create string from decrypted UTF-8 encryption-password data"));
  received.privateKeyPassphrase = TRY(receivedText(object, "encryptedPrivateKeyPassphrase", groupKey,
                                                   "failed to create string from decrypted UTF-8 passphrase data"));
  received.privateKey = json::text(object, "privateKey");
  if (received.privateKey == "") received.privateKey.reset();

  received.location = StorageLocation::fromJSON(object);
  received.location.dbId.reset();
  received.location.hasPassword = received.password.has_value();
  received.location.hasPrivateKeyPassphrase = received.privateKeyPassphrase.has_value();
  return received;
}

Result<bool> ReceivedLocation::storeSecrets(KivServer& server) {
  const int64_t dbId = location.dbId.value();
  bool isNew = TRY(storeReceivedSecret(server.secrets, Secret::passwordForStorageLocationDbId(dbId), password));
  isNew |= TRY(storeReceivedSecret(server.secrets, Secret::privateKeyPassphraseForStorageLocationDbId(dbId),
                                   privateKeyPassphrase));
  if (!privateKey) return isNew;
  const std::string path = location.generatedPrivateKeyPath();
  location.privateKeyPath = path;
  if (const auto stored = contentsOfFile(path); stored && textOf(*stored) == *privateKey) return isNew;
  TRY(ensureParentPathExists(path));
  TRY(writeAtomically(path, bytesOf(*privateKey), 0600));
  return true;
}

}  // namespace kiv
