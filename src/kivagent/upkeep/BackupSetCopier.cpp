#include "kivagent/upkeep/BackupSetCopier.h"

#include <list>

#include "backupset/format/BackupSetPaths.h"
#include "core/base/InParallel.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {

StorageLocationFS BackupSetCopier::openLocalFolder(const std::string& path) const {
  const std::string temp = BackupSetPaths(request_.backupSetUUID).temp();
  return StorageLocationFS({.itemFS = std::make_unique<LocalItemFS>(path, path, temp), .pathPrefix = path});
}

Result<> BackupSetCopier::copy(const StorageLocationFS& from, const StorageLocationFS& to) {
  const BackupSetPaths paths(request_.backupSetUUID);
  // New backup records may come meanwhile; their data are not copied. The records that are here now must not be
  // deleted.
  std::vector<std::pair<std::string, ItemsByName>> records;
  std::list<RecordsInUse::Use> uses;
  TRY(visitDirectories(from, paths.backupFolders(), [&](const std::string& directory, const ItemsByName& found) {
    for (const auto& [name, item] : found)
      uses.emplace_back(services_.recordsInUse,
                        RecordsInUse::Key(request_.storageLocation.dbId.value_or(0), request_.backupSetUUID,
                                          stringByAppendingPathComponent(directory, name)));
    records.emplace_back(directory, found);
    return Result<>();
  }));

  ItemsByName files = TRY(from.itemsByNameIfPresent(paths.directory(), &job_));
  const auto copyDirectory = [&](const std::string& directory, const ItemsByName& found) {
    return copyFiles(from, to, directory, found);
  };
  for (const auto& [name, item] : files) {
    const std::string path = stringByAppendingPathComponent(paths.directory(), name);
    if (item.isDirectory && path != paths.backupFolders() && path != paths.temp())
      TRY(visitDirectories(from, path, copyDirectory));
  }
  for (const std::string& directory : paths.glacierDirectories()) TRY(visitDirectories(from, directory, copyDirectory));
  for (const auto& [directory, found] : records) TRY(copyDirectory(directory, found));
  std::erase_if(files, [](const auto& file) { return file.second.isDirectory; });
  ItemsByName config;
  config.insert(files.extract(lastPathComponent(paths.backupConfig())));
  TRY(copyFiles(from, to, paths.directory(), files));
  return copyFiles(from, to, paths.directory(), config);
}

Result<> BackupSetCopier::visitDirectories(const StorageLocationFS& slfs, const std::string& directory,
                                           const Visit& visit) {
  ItemsByName files = TRY(slfs.itemsByNameIfPresent(directory, &job_));
  std::vector<std::string> subdirectories;
  for (const auto& [name, item] : files)
    if (item.isDirectory) subdirectories.push_back(name);
  for (const std::string& name : subdirectories) files.erase(name);
  TRY(visit(directory, files));
  for (const std::string& name : subdirectories)
    TRY(visitDirectories(slfs, stringByAppendingPathComponent(directory, name), visit));
  return {};
}

Result<> BackupSetCopier::copyFiles(const StorageLocationFS& from, const StorageLocationFS& to,
                                    const std::string& directory, const ItemsByName& files) {
  if (files.empty()) return {};
  const ItemsByName existing = TRY(to.itemsByNameIfPresent(directory, &job_));
  const bool areSettings = directory == BackupSetPaths(request_.backupSetUUID).directory();
  return inParallel(files, [&](const auto& file) -> Result<> {
    const auto& [name, item] = file;
    const std::string path = stringByAppendingPathComponent(directory, name);
    // Only settings and JSON files are ever written anew; a copy of any other file stays good.
    const bool mayChange = areSettings || name.ends_with(".json");
    const auto copied = existing.find(name);
    if (!mayChange && copied != existing.end() && copied->second.fileSize == item.fileSize) {
      LOG_DEBUG("already copied: {}", path);
      return {};
    }
    const auto contents = from.contentsOfFileAtRelativePath(path, nullptr, &job_);
    if (!contents && contents.error().isNotFound()) {
      job_.log.writeLine(path + " was deleted meanwhile");
      return {};
    }
    if (!contents) return fail(contents.error());
    TRY(to.createFile(*contents, path, {}, {}, nullptr, &job_));
    bytes_ += contents->size();
    ++files_;
    return {};
  });
}

}  // namespace kiv
