#pragma once

#include <optional>
#include <string>

#include "core/crypto/RSAKey.h"
#include "kivagent/server/KivServer.h"

namespace kiv {

// Opens a secret that the management service has encrypted for this computer's group. Nothing, when there is none.
Result<std::optional<SecretBytes>> receivedSecret(const Json& object, std::string_view key, const RSAKey& groupKey);
Result<std::optional<std::string>> receivedText(const Json& object, std::string_view key, const RSAKey& groupKey,
                                                std::string_view notTextError);

// A storage location as it comes from the management service, with its secrets.
struct ReceivedLocation {
  static Result<ReceivedLocation> open(const Json& object, const RSAKey& groupKey);
  // Stores the secrets under the location's id, which it has after its first save. A private key gets a file of its
  // own, whose path is set in the location. Returns whether anything was new.
  Result<bool> storeSecrets(KivServer& server);

  StorageLocation location;  // without an id
  std::optional<std::string> password, privateKeyPassphrase, privateKey;
};

}  // namespace kiv
