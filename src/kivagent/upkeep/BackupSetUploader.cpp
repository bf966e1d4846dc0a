#include "kivagent/upkeep/BackupSetUploader.h"

#include <fmt/format.h>

#include "backupset/read/CachedFile.h"
#include "core/base/Text.h"
#include "core/io/Files.h"

namespace kiv {

Result<> BackupSetUploader::checkDiffersFrom(const ManagedJob& other) const {
  const auto* const upload = dynamic_cast<const BackupSetUploader*>(&other);
  if (!upload || upload->request_.storageLocation.dbId != request_.storageLocation.dbId ||
      upload->localBackupSetPath_ != localBackupSetPath_)
    return {};
  return fail("BackupSetUploadManagerErrorDomain", -1, "Backup set is already being uploaded");
}

Result<> BackupSetUploader::work(const StorageLocationFS& slfs) {
  if (lastPathComponent(localBackupSetPath_) != request_.backupSetUUID)
    return fail(kind_.errorDomain, -1, fmt::format("{} is not the folder of this backup set", localBackupSetPath_));
  TRY(contentsOfDirectory(localBackupSetPath_));  // a missing folder would count as an empty one
  // This computer's cache is about another copy of the set.
  TRY(CachedFile::removeCacheDirForStorageLocationDbId(request_.storageLocation.dbId.value_or(0),
                                                       request_.backupSetUUID));
  return copy(openLocalFolder(stringByDeletingLastPathComponent(localBackupSetPath_)), slfs);
}

}  // namespace kiv
