#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/crypto/KeySet.h"
#include "model/BlobKey.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// A rule about the names of files and directories that were not backed up.
struct Kiv5BucketExclude {
  enum Type : uint32_t { kNone, kEquals, kContains, kBeginsWith, kEndsWith, kRegularExpression };

  uint32_t excludeType = kNone;
  std::optional<std::string> text;

  bool operator==(const Kiv5BucketExclude&) const = default;
};

// The settings of a folder that version 5 backed up, in /{computer}/buckets/{bucket}: a property list, perhaps
// encrypted.
struct Kiv5Bucket {
  static constexpr std::string_view errorDomain = "Kiv5BucketErrorDomain";
  static constexpr int64_t kUnreadable = -23;  // not a property list

  std::string computerUUID, bucketUUID;  // as its path says
  std::optional<std::string> bucketName, localPath, localMountPoint;
  std::optional<std::string> vaultName;  // of a bucket in a vault
  uint32_t storageType = 0;              // as in BlobKey; 0, when the settings have none, is the standard one
  bool skipDuringBackup = false;
  bool skipIfNotMounted = false;
  bool excludeItemsWithTimeMachineExcludeMetadataFlag = false;
  std::vector<std::string> ignoredRelativePaths;
  std::vector<Kiv5BucketExclude> bucketExcludes;
  std::optional<Date> vaultCreatedDate, plistDeletedDate;
  Json jsonRepresentation;  // the whole list: dates as whole seconds since 1970, data in base64

  // A bucket that doesn't exist is -2. Damaged settings are replaced by those that the newest backup has.
  static Result<Kiv5Bucket> read(const StorageLocationFS& slfs, const std::string& computerUUID,
                                 const std::string& bucketUUID, const KeySet& keySet, OpDelegate* opDelegate);
  // All buckets of a computer, except those whose damaged settings can't be replaced.
  static Result<std::vector<Kiv5Bucket>> readAll(const StorageLocationFS& slfs, const std::string& computerUUID,
                                                 const KeySet& keySet, OpDelegate* opDelegate);

 private:
  static Result<Kiv5Bucket> readFile(const StorageLocationFS& slfs, const std::string& computerUUID,
                                     const std::string& bucketUUID, const KeySet& keySet, OpDelegate* opDelegate);
  static Result<Kiv5Bucket> parse(const std::string& computerUUID, const std::string& bucketUUID, ByteView settings);
  static Result<std::optional<Kiv5Bucket>> recover(const StorageLocationFS& slfs, const std::string& computerUUID,
                                                   const std::string& bucketUUID, const KeySet& keySet,
                                                   OpDelegate* opDelegate);
};

}  // namespace kiv
