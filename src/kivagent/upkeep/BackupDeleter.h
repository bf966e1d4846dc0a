#pragma once

#include "kivagent/upkeep/BackupSetJob.h"

namespace kiv {

// Deletes a whole backup set, and what this computer keeps of it. Its configuration goes first, so that what is left by
// a deletion that breaks off doesn't look like a set.
class BackupDeleter final : public BackupSetJob {
 public:
  static constexpr const char* errorDomain = "BackupDeleterErrorDomain";

  BackupDeleter(BackupSetJobRequest request, const BackupSetJobServices& services)
      : BackupSetJob({.log = ActivityLogger::kDelete,
                      .errorDomain = errorDomain,
                      .name = "Delete",
                      .doing = "Deleting",
                      .preposition = "from",
                      .done = "Deleting"},
                     std::move(request), services) {}

 private:
  Result<> work(const StorageLocationFS& slfs) override;
  Result<> removeFile(const StorageLocationFS& slfs, const std::string& relativePath, const Item& item);
  Result<> removeGlacierDirectory(const StorageLocationFS& slfs, const std::string& relativePath);
  Result<> removeDirectory(const StorageLocationFS& slfs, const std::string& relativePath);
};

}  // namespace kiv
