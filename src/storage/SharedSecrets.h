#pragma once

#include <optional>
#include <string>

#include "storage/Secret.h"

// The management service has copies of this computer's secrets, and sends them with every change of the plan or
// location that they belong to. The secret stored here may be newer: a refresh token, or a password that the user has
// changed. So digests are stored beside each secret, of the value last received and of the values sent since then. When
// the service sends one of these values again, the stored secret stays.
namespace kiv {

// Stores a received value if it is news. True when this has changed the secret.
Result<bool> storeReceivedSecret(const SecretStore& secrets, const Secret& secret,
                                 const std::optional<std::string>& value);
Result<> noteSentSecret(const SecretStore& secrets, const Secret& secret, std::string_view value);
Result<> deleteSharedSecret(const SecretStore& secrets, const Secret& secret);  // with its digests

}  // namespace kiv
