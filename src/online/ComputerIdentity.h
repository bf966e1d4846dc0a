#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "core/base/Result.h"
#include "core/crypto/RSAKey.h"

namespace kiv {

// How the maker's services know this computer. The identity is random and says nothing about the machine: the agent
// makes it when it is first needed, and keeps it in its directory. Any thread.
//
// Only a computer that is managed centrally has the key pair, with which the management service encrypts for it.
class ComputerIdentity final {
 public:
  static constexpr std::string_view errorDomain = "ProComputerKeyPairErrorDomain";

  explicit ComputerIdentity(std::string directory) : directory_(std::move(directory)) {}

  Result<std::string> serial();

  bool isManaged();
  Result<std::shared_ptr<const RSAKey>> keyPair();  // -2 when there is none
  // Makes a key pair only when there is none, which takes seconds.
  Result<std::shared_ptr<const RSAKey>> existingOrNewKeyPair();

 private:
  std::string path() const { return directory_ + "/computerKeys.json"; }
  Result<std::shared_ptr<const RSAKey>> load() const;

  const std::string directory_;
  std::mutex mutex_;  // guards keyPair_ and the files
  std::shared_ptr<const RSAKey> keyPair_;
};

}  // namespace kiv
