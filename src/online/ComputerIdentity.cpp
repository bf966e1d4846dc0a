#include "online/ComputerIdentity.h"

#include "core/crypto/Random.h"
#include "core/io/Files.h"

namespace kiv {

Result<std::string> ComputerIdentity::serial() {
  const std::lock_guard lock(mutex_);
  const std::string path = directory_ + "/computerSerial";
  const auto stored = contentsOfFile(path);
  if (stored) return std::string(textOf(*stored));
  if (!stored.error().isNotFound()) return std::unexpected(stored.error());
  std::string made = stringWithRandomUUID();
  TRY(writeAtomically(path, bytesOf(made), 0600));
  return made;
}

}  // namespace kiv
