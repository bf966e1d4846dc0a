/*
 * Decides by SHA-256 digests whether a received value replaces the stored secret. Each secret has
 * two companions in the same SecretStore, below "received/" and "sent/"; a value whose digest is
 * found in either leaves the secret alone.
 */
#include "storage/SharedSecrets.h"

#include "core/crypto/Encoding.h"
#include "core/crypto/SHA256Hash.h"

namespace kiv {
namespace {

Secret lastReceived(const Secret& secret) {
  return {"received/" + secret.relativePath, {}};
}
// This file has several digests, separated by blanks, the newest first.
Secret sentSinceThen(const Secret& secret) {
  return {"sent/" + secret.relativePath, {}};
}

std::string digestOf(std::string_view value) {
  return hexStringWithData(SHA256Hash::hashData(bytesOf(value)));
}

}  // namespace

Result<bool> storeReceivedSecret(const SecretStore& secrets, const Secret& secret,
                                 const std::optional<std::string>& value) {
  if (!value) return false;
  const std::string digest = digestOf(*value);
  if (secrets.load(lastReceived(secret)) == digest) return false;
  const bool isNew =
      !secrets.load(sentSinceThen(secret)).value_or("").contains(digest) && secrets.load(secret) != *value;
  if (isNew) {
    TRY(secrets.save(secret, *value));
    TRY(secrets.deleteExisting(sentSinceThen(secret)));
  }
  // Written last: if saving the secret fails, the old digest stays, and the same value is tried
  // again next time.
  TRY(secrets.save(lastReceived(secret), digest));
  return isNew;
}

Result<> noteSentSecret(const SecretStore& secrets, const Secret& secret, std::string_view value) {
  // A digest takes 64 hex digits and a blank, so 15 take 975 characters. The remaining 25 hold a
  // piece of a 16th, too short to match a whole digest.
  constexpr size_t kMost = 1'000;  // characters, for 15 digests: the service can't have missed more
  const std::string digest = digestOf(value), before = secrets.load(sentSinceThen(secret)).value_or("");
  if (before.starts_with(digest)) return {};
  return secrets.save(sentSinceThen(secret), (digest + " " + before).substr(0, kMost));
}

Result<> deleteSharedSecret(const SecretStore& secrets, const Secret& secret) {
  const auto deleted = secrets.deleteExisting(secret);
  TRY(secrets.deleteExisting(lastReceived(secret)));
  TRY(secrets.deleteExisting(sentSinceThen(secret)));
  return deleted;
}

}  // namespace kiv
