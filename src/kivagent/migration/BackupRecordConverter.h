#pragma once

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/write/BackupSetWriter.h"
#include "kivagent/migration/Kiv5ImportDB.h"
#include "model/StorageLocation.h"

namespace kiv {

// Turns a record that only points to a backup of version 5 into a whole one, so that a run can compare files with it.
// Reads and writes directories; the files' data stay where they are. Each converter serves one record, on one thread.
class BackupRecordConverter final {
 public:
  static constexpr std::string_view errorDomain = "BackupRecordConverterErrorDomain";

  struct Environment {
    const StorageLocationFS& slfs;
    const StorageLocation& storageLocation;
    const KeySet& keySet;
    BackupSetDB& index;  // has the objects to which the record points
    BackupSetWriter& writer;
    Kiv5CacheJobManager& packIndexes;
    OpDelegate* opDelegate;
  };
  BackupRecordConverter(const Environment& environment, std::string activityUUID)
      : environment_(environment), activityUUID_(std::move(activityUUID)) {}

  // Stores the new record, one second newer, beside the old one.
  Result<BackupRecord> convert(BackupRecord record);  // read with its errors

 private:
  struct Directory;

  Result<Node> rootNode(Kiv5Repo& repo, const BlobKey& root);
  Result<Directory> readDirectory(Kiv5Repo& repo, BlobKey key);
  Result<Node> finishDirectory(Kiv5Repo& repo, Directory& directory);
  Result<BlobLoc> blobLoc(Kiv5Repo& repo, const BlobKey& key);
  UploadOptions uploadOptions() const { return {.opDelegate = environment_.opDelegate}; }

  const Environment environment_;
  const std::string activityUUID_;
  std::unique_ptr<Kiv5ImportDB> converted_;
  BufferSet buffers_{"backup record converter"};
};

}  // namespace kiv
