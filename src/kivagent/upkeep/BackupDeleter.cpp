#include "kivagent/upkeep/BackupDeleter.h"

#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/CachedFile.h"
#include "core/base/Text.h"

namespace kiv {

Result<> BackupDeleter::work(const StorageLocationFS& slfs) {
  const int64_t locationDbId = request_.storageLocation.dbId.value_or(0);
  if (services_.recordsInUse.containsAnyOf(locationDbId, request_.backupSetUUID))
    return fail(errorDomain, -1, "The backup set is in use by a restore or a download.");

  const BackupSetPaths paths(request_.backupSetUUID);
  ItemsByName items = TRY(slfs.itemsByNameIfPresent(paths.directory(), &job_));
  if (items.erase(lastPathComponent(paths.backupConfig())))
    TRY(slfs.removeFileAtRelativePath(paths.backupConfig(), {}, &job_));

  for (const auto& [name, item] : items) {
    TRY(job_.opShouldContinue());
    const std::string path = stringByAppendingPathComponent(paths.directory(), name);
    const auto removed = item.isDirectory ? removeDirectory(slfs, path) : removeFile(slfs, path, item);
    if (!removed) errorOccurred(removed.error());
  }
  for (const std::string& directory : paths.glacierDirectories())
    if (const auto removed = removeGlacierDirectory(slfs, directory); !removed) errorOccurred(removed.error());
  TRY(job_.opShouldContinue());
  if (const auto removed = slfs.removeDirectoryAtRelativePath(paths.directory(), &job_); !removed)
    errorOccurred(removed.error());
  const auto removed = CachedFile::removeCacheDirForStorageLocationDbId(locationDbId, request_.backupSetUUID);
  if (!removed) errorOccurred(removed.error());
  if (errors().empty() && services_.setWasDeleted)
    if (const auto told = services_.setWasDeleted(locationDbId, request_.backupSetUUID); !told)
      errorOccurred(told.error());
  if (!request_.storageLocation.provider().isPremium || !services_.deletePlanFromService) return {};
  const auto deleted = services_.deletePlanFromService(request_.storageLocation, request_.backupSetUUID);
  if (!deleted)
    errorOccurred(deleted.error().errorWithModifiedDescription("Error deleting backup plan from service: " +
                                                               deleted.error().description()));
  return {};
}

Result<> BackupDeleter::removeFile(const StorageLocationFS& slfs, const std::string& relativePath, const Item& item) {
  TRY(slfs.removeFileAtRelativePath(relativePath, item.versionIds, &job_));
  bytes_ += item.fileSize;
  ++files_;
  return {};
}

// Removes the directory, unless another set has data there, too.
Result<> BackupDeleter::removeGlacierDirectory(const StorageLocationFS& slfs, const std::string& relativePath) {
  const std::string set = "/" + lastPathComponent(relativePath);
  for (const std::string& user : {set, set + "-glacier"})
    if (user != BackupSetPaths(request_.backupSetUUID).directory() &&
        !TRY(slfs.itemsByNameIfPresent(user, &job_)).empty())
      return {};
  return removeDirectory(slfs, relativePath);
}

Result<> BackupDeleter::removeDirectory(const StorageLocationFS& slfs, const std::string& relativePath) {
  return slfs.removeDirectoryTree(
      relativePath, [&](const std::string& path, const Item& item) { return removeFile(slfs, path, item); }, &job_);
}

}  // namespace kiv
