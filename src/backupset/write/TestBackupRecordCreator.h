#pragma once

#include "backupset/index/BackupSetDB.h"
#include "model/BackupPlan.h"
#include "storage/Secret.h"
#include "storage/StorageLocationFS.h"
#include "storage/VolumeLookup.h"

namespace kiv {

// Fills a backup set with generated records, for trying out retention and lists: for each folder of the plan 263
// records without data, from now back to 179 days ago.
struct TestBackupRecordCreator {
  // The set must have been initialized. Stops at the first failure.
  static Result<> createTestBackupRecords(const BackupPlan& backupPlan, const StorageLocationFS& slfs,
                                          const SecretStore& secrets, VolumeLookup& volumes, BackupSetDB& index);
};

}  // namespace kiv
