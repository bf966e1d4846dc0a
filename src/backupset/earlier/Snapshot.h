#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "backupset/format/BackupRecord.h"
#include "core/io/BufferedInputStream.h"

namespace kiv {

// An error met during a version-6.0 backup.
struct SnapshotError {
  std::optional<std::string> errorMessage;
  std::optional<std::string> diskIdentifier;
  std::optional<std::string> volumeName;
  std::optional<std::string> relativePath;
  bool isDirectory = false;

  bool operator==(const SnapshotError&) const = default;
  static SnapshotError fromJSON(const Json& json);
  Json toJSON() const;
  static Result<SnapshotError> read(BufferedInputStream& from);  // its JSON, as DataIO
  void write(Bytes& to) const;
};

// A backed-up volume, and through its root node all that was on it.
struct SnapshotVolume {
  std::string diskIdentifier;
  std::optional<std::string> name;
  std::optional<std::string> mountPoint;
  std::shared_ptr<const Node> node;  // never null
  bool isImportedFromKiv5 = false;

  static Result<SnapshotVolume> fromJSON(const Json& json);
  Json toJSON() const;
};

// One version-6.0 backup of a plan. Its nodes name the places of their blobs as nodes of today do.
struct Snapshot {
  int32_t version = 1;
  std::map<std::string, SnapshotVolume> snapshotVolumesByDiskIdentifier;
  std::optional<Date> creationDate;
  std::string name;  // the creation date: 12 digits, seconds since 1970
  bool isComplete = false;
  std::string planUUID;
  bool isImportedFromKiv5 = false;
  std::optional<std::string> kiv5BucketUUID;
  std::optional<std::string> kiv5BucketName;
  bool isArchived = false;
  Json planJSON;  // the plan as it was, with the password of its network share; null when absent
  std::optional<std::string> kivVersion;
  uint32_t computerOSType = 0;
  std::vector<SnapshotError> snapshotErrors;
  std::string relativePath;

  uint64_t totalBytes() const;
  uint64_t totalFiles() const;
  // The record that a set of today has in place of one volume's backup.
  BackupRecord backupRecord(const SnapshotVolume& volume, std::string backupFolderUUID, std::string storageClass) const;

  static Result<Snapshot> fromJSON(const Json& json);
  Json toJSON() const;  // without passwords

  // Sets the name and the path of a new snapshot, which follow from its plan and date.
  void setNameAndPath();
};

}  // namespace kiv
