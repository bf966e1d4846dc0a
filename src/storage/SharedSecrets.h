#pragma once

#include <optional>
#include <string>

#include "storage/Secret.h"

// The management service has copies of this computer's secrets, and sends them with every change of their owner.
// Meanwhile there may be newer ones here: a refresh token, or a password that the user has changed. So beside a secret
// stand digests of what was last received in its place, and of what has been sent since then: when it comes again, none
// of that is news.
namespace kiv {

// Answers whether there was news, and another value than the stored one.
Result<bool> storeReceivedSecret(const SecretStore& secrets, const Secret& secret,
                                 const std::optional<std::string>& value);
Result<> noteSentSecret(const SecretStore& secrets, const Secret& secret, std::string_view value);
Result<> deleteSharedSecret(const SecretStore& secrets, const Secret& secret);  // with its digests

}  // namespace kiv
