/*
 * Keeps this computer's random serial and its optional key pair in files of one directory. Each is
 * read from disk, and made and written only if its file is not found. One mutex covers the files
 * and the cached key.
 */
#include "online/ComputerIdentity.h"

#include "core/base/Json.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"

namespace kiv {

// The lock spans reading and writing, so two threads cannot make different serials.
Result<std::string> ComputerIdentity::serial() {
  const std::lock_guard lock(mutex_);
  const std::string path = directory_ + "/computerSerial";
  const auto stored = contentsOfFile(path);
  if (stored) return std::string(textOf(*stored));
  // Other read errors must not lead to a new serial, which would replace the existing identity.
  if (!stored.error().isNotFound()) return std::unexpected(stored.error());
  std::string made = stringWithRandomUUID();
  TRY(writeAtomically(path, bytesOf(made), 0600));
  return made;
}

// A key file that exists but cannot be read still counts as managed.
bool ComputerIdentity::isManaged() {
  const auto key = keyPair();
  return key || !key.error().isNotFound();
}

Result<std::shared_ptr<const RSAKey>> ComputerIdentity::keyPair() {
  const std::lock_guard lock(mutex_);
  // Failures are not cached, so the next call tries again.
  if (!keyPair_) keyPair_ = TRY(load());
  return keyPair_;
}

Result<std::shared_ptr<const RSAKey>> ComputerIdentity::existingOrNewKeyPair() {
  auto existing = keyPair();
  if (existing || !existing.error().isNotFound()) return existing;
  auto made = std::make_shared<const RSAKey>(TRY(RSAKey::generate(errorDomain)));  // not locked: others needn't wait
  const std::string privateKeyPEM = TRY(made->privateKeyPEM()), publicKeyPEM = TRY(made->publicKeyPEM());
  const Json file{{"privateKeyPEM", privateKeyPEM}, {"publicKeyPEM", publicKeyPEM}};

  const std::lock_guard lock(mutex_);
  if (keyPair_) return keyPair_;  // another thread was faster
  // Written before it is cached, so a failed write leaves no key in memory that the disk lacks.
  TRY(writeAtomically(path(), bytesOf(json::writeIndented(file)), 0600));
  return keyPair_ = std::move(made);
}

// Takes no lock itself: the caller must hold mutex_.
Result<std::shared_ptr<const RSAKey>> ComputerIdentity::load() const {
  const auto file = contentsOfFile(path());
  if (!file && file.error().isNotFound())
    return fail(errorDomain, code::kNotFound, "ProComputerKeyPair: " + path() + " not found");
  const auto pem = json::text(TRY(json::parse(TRY(file))), "privateKeyPEM");
  if (!pem) return fail(errorDomain, -1, "missing privateKeyPEM in " + path());
  return std::make_shared<const RSAKey>(TRY(RSAKey::privateKey(*pem, errorDomain)));
}

}  // namespace kiv
