#pragma once

#include "kivagent/upkeep/BackupSetCopier.h"

namespace kiv {

// Copies a backup set from a local folder, whose name is the set's UUID, to a storage location.
class BackupSetUploader final : public BackupSetCopier {
 public:
  BackupSetUploader(std::string localBackupSetPath, BackupSetJobRequest request, const BackupSetJobServices& services)
      : BackupSetCopier({.log = ActivityLogger::kUpload,
                         .errorDomain = "BackupSetUploaderErrorDomain",
                         .name = "Upload",
                         .doing = "Uploading",
                         .preposition = "to",
                         .done = "Uploading",
                         .beforeError = "Error: ",
                         .countsAreTotals = true},
                        std::move(request), services),
        localBackupSetPath_(std::move(localBackupSetPath)) {}
  Result<> checkDiffersFrom(const ManagedJob& other) const override;

 private:
  Result<> work(const StorageLocationFS& slfs) override;

  const std::string localBackupSetPath_;
};

}  // namespace kiv
