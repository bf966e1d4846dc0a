#pragma once

#include <functional>

#include "kivagent/upkeep/BackupSetJob.h"

namespace kiv {

// Copies a backup set between its storage location and a local folder. Data come before the backup records that need
// them, and the file that makes a directory a backup set comes last: so a copy that broke off can be repeated, and goes
// on with what is there.
class BackupSetCopier : public BackupSetJob {
 protected:
  using BackupSetJob::BackupSetJob;

  // Opens the folder in which the set lies, or will lie. The folder must exist.
  StorageLocationFS openLocalFolder(const std::string& path) const;
  Result<> copy(const StorageLocationFS& from, const StorageLocationFS& to);

 private:
  using Visit = std::function<Result<>(const std::string& directory, const ItemsByName& files)>;
  Result<> visitDirectories(const StorageLocationFS& slfs, const std::string& directory, const Visit& visit);
  Result<> copyFiles(const StorageLocationFS& from, const StorageLocationFS& to, const std::string& directory,
                     const ItemsByName& files);
};

}  // namespace kiv
