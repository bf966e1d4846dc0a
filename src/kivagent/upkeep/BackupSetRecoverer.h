#pragma once

#include "kivagent/upkeep/BackupSetJob.h"

namespace kiv {

// Brings back the deleted files of a backup set, where the storage location keeps them. Ends at the first failure, and
// may be repeated.
class BackupSetRecoverer final : public BackupSetJob {
 public:
  BackupSetRecoverer(BackupSetJobRequest request, const BackupSetJobServices& services)
      : BackupSetJob({.log = ActivityLogger::kDelete,
                      .errorDomain = "BackupSetRecovererErrorDomain",
                      .name = "Recovery",
                      .doing = "Recovering",
                      .preposition = "from",
                      .done = "Recovery complete"},
                     std::move(request), services) {}

 private:
  Result<> work(const StorageLocationFS& slfs) override;
  Result<> recoverDeletedFiles(const StorageLocationFS& slfs, const std::string& relativePath);
};

}  // namespace kiv
