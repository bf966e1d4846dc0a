#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/base/Json.h"
#include "core/base/Result.h"

namespace kiv {

// The content of a set's backupconfig.json. The default values are those of a new set.
struct BackupConfig {
  static constexpr int32_t kSHA1 = 1, kSHA256 = 2;  // blobIdentifierType

  std::string blobStorageClass = "STANDARD";
  int32_t blobIdentifierType = kSHA256;
  int64_t maxPackedItemLength = 256'000;
  int32_t chunkerVersion = 3;
  std::string computerName;
  std::string computerSerial = "unused";
  std::string backupName;
  bool isWORM = false;
  bool isEncrypted = false;
  bool containsGlacierArchives = false;
  std::vector<std::string> additionalUnpackedBlobDirs;  // of standalone blobs, in adopted older sets

  bool operator==(const BackupConfig&) const = default;
  static Result<BackupConfig> fromData(ByteView data);
  static BackupConfig fromJSON(const Json& json);
  Json toJSON() const;
};

}  // namespace kiv
