#pragma once

#include "kivagent/upkeep/BackupSetCopier.h"

namespace kiv {

// Copies a backup set from its storage location into a folder of its own at the destination. Backups can go on
// meanwhile.
class BackupSetDownloader final : public BackupSetCopier {
 public:
  BackupSetDownloader(std::string destination, BackupSetJobRequest request, const BackupSetJobServices& services)
      : BackupSetCopier({.log = ActivityLogger::kDownload,
                         .errorDomain = "BackupSetDownloaderErrorDomain",
                         .changesSet = false,
                         .name = "Download",
                         .doing = "Downloading",
                         .preposition = "from",
                         .done = "Downloading",
                         .beforeError = "Error: ",
                         .countsAreTotals = true},
                        std::move(request), services),
        destination_(std::move(destination)) {}
  Result<> checkDiffersFrom(const ManagedJob& other) const override;

 private:
  Result<> work(const StorageLocationFS& slfs) override;

  const std::string destination_;
};

}  // namespace kiv
