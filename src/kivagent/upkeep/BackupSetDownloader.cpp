#include "kivagent/upkeep/BackupSetDownloader.h"

#include <fmt/format.h>

#include "backupset/format/BackupSetPaths.h"
#include "core/io/Files.h"

namespace kiv {

Result<> BackupSetDownloader::checkDiffersFrom(const ManagedJob& other) const {
  const auto* const download = dynamic_cast<const BackupSetDownloader*>(&other);
  if (!download || download->request_.storageLocation.dbId != request_.storageLocation.dbId ||
      download->request_.backupSetUUID != request_.backupSetUUID)
    return {};
  return fail("BackupSetDownloadManagerErrorDomain", -1, "Backup set is already being downloaded");
}

Result<> BackupSetDownloader::work(const StorageLocationFS& slfs) {
  if (!destination_.starts_with("/") || destination_.starts_with("//"))
    return fail(kind_.errorDomain, -1, fmt::format("not an absolute path of this computer: {:?}", destination_));
  if (TRY(slfs.itemsByNameIfPresent(BackupSetPaths(request_.backupSetUUID).directory(), &job_)).empty())
    return fail(kind_.errorDomain, code::kNotFound, fmt::format("backup set {} not found", request_.backupSetUUID));
  TRY(ensureDirectoryExists(destination_));
  return copy(slfs, openLocalFolder(destination_));
}

}  // namespace kiv
