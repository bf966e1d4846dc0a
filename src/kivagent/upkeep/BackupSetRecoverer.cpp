#include "kivagent/upkeep/BackupSetRecoverer.h"

#include "backupset/format/BackupSetPaths.h"
#include "core/base/InParallel.h"
#include "core/base/Text.h"

namespace kiv {

Result<> BackupSetRecoverer::work(const StorageLocationFS& slfs) {
  const BackupSetPaths paths(request_.backupSetUUID);
  TRY(recoverDeletedFiles(slfs, paths.directory()));
  for (const std::string& directory : paths.glacierDirectories())
    if (const auto recovered = recoverDeletedFiles(slfs, directory); !recovered && !recovered.error().isNotFound())
      return recovered;
  return {};
}

Result<> BackupSetRecoverer::recoverDeletedFiles(const StorageLocationFS& slfs, const std::string& relativePath) {
  const ItemsByName items = TRY(slfs.itemsByNameInDirectoryWithRelativePath(relativePath, &job_, true));
  TRY(inParallel(items, [&](const auto& entry) -> Result<> {
    const auto& [name, item] = entry;
    if (item.isDirectory || !item.isDeleted || item.versionIds.value_or("").empty()) return {};
    TRY(job_.opShouldContinue());
    const std::string path = stringByAppendingPathComponent(relativePath, name);
    job_.log.writeLine("Recovering " + path);
    TRY(slfs.recoverDeletedFileAtRelativePath(path, *item.versionIds, &job_));
    ++files_;
    return {};
  }));
  for (const auto& [name, item] : items)
    if (item.isDirectory) TRY(recoverDeletedFiles(slfs, stringByAppendingPathComponent(relativePath, name)));
  return {};
}

}  // namespace kiv
