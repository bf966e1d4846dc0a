#pragma once

#include "core/crypto/Cryptors.h"

namespace kiv {

// Encrypts the passwords and keys that the agent keeps on the local disk, with this computer's own key set. Made at
// the start of the program and passed down; any thread may use it.
class LocalKeyCryptor final {
 public:
  static constexpr std::string_view errorDomain = "LocalKeyCryptorErrorDomain";

  // Opens the key file in the directory, which must exist. The first start makes the file; without it, every text
  // encrypted before is lost.
  static Result<LocalKeyCryptor> open(const std::string& applicationSupportDir);

  // The encrypted text is base64.
  Result<std::string> encrypt(std::string_view text) const;
  Result<std::string> decrypt(std::string_view encryptedText) const;

 private:
  explicit LocalKeyCryptor(Cryptors cryptors)
      : encryptor_(std::move(cryptors.first)), decryptor_(std::move(cryptors.second)) {}

  std::unique_ptr<Encryptor> encryptor_;
  std::unique_ptr<Decryptor> decryptor_;
};

}  // namespace kiv
