#pragma once

#include <optional>
#include <string>
#include <vector>

#include "backupset/format/BackupSetPaths.h"
#include "model/BackupPlan.h"
#include "storage/Secret.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Sees to it that a backup set has its fixed files before a run writes into it, and that its key-set file opens with
// the plan's current password. Only a new set gets new files: when an older one lacks them, that is an error, since new
// keys would make its data unreadable. But the key-set file and its copy are written again when one of them is harmed.
//
// Made for one run, and used on its thread.
class BackupSetInitializer final {
 public:
  static constexpr std::string_view errorDomain = "BackupSetInitializerErrorDomain";

  // All files are written with a lock until that date, if there is one.
  BackupSetInitializer(BackupPlan backupPlan, const StorageLocationFS& slfs, const SecretStore& secrets,
                       std::optional<Date> retainUntil);

  // Returns the plan, which is saved when its set is new.
  Result<BackupPlan> initializeBackupSet(PlanStore& plans, OpDelegate* opDelegate);

  // What lies in the set's directory, as last listed.
  const ItemsByName& itemsByName() const { return itemsByName_; }

 private:
  Result<> initializeKeySet(OpDelegate* opDelegate);
  Result<> mendKeySet(const KeySet& keySet, OpDelegate* opDelegate);
  Result<> writeKeySet(const KeySet& keySet, OpDelegate* opDelegate);
  Result<> initializeFile(const std::string& relativePath, const Json& content, OpDelegate* opDelegate);
  Result<> write(const std::string& relativePath, ByteView data, OpDelegate* opDelegate);
  Result<> waitForListing(OpDelegate* opDelegate);

  BackupPlan backupPlan_;
  const StorageLocationFS& slfs_;
  const SecretStore& secrets_;
  const std::optional<Date> retainUntil_;
  const BackupSetPaths paths_;
  ItemsByName itemsByName_;
  std::vector<std::string> writtenNames_;
};

}  // namespace kiv
