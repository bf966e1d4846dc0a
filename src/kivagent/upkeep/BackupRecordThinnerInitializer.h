#pragma once

#include <memory>

#include "kivagent/upkeep/BackupRecordThinner.h"
#include "storage/Secret.h"

namespace kiv {

// A thinner, and the backup set that was opened for it.
struct OpenedBackupRecordThinner {
  std::unique_ptr<const Decryptor> decryptor;  // null for a set that is not encrypted
  std::unique_ptr<const BackupRecordReader> reader;
  std::unique_ptr<BackupSetDB> index;
  std::unique_ptr<BackupSetCleaner> cleaner;
  std::unique_ptr<BackupRecordThinner> thinner;
};

// Opens all that thinning takes outside a run, from the plan alone. The caller must have the set for itself, and calls
// this once per job: the thinner can be used for any number of dates.
namespace BackupRecordThinnerInitializer {
Result<std::unique_ptr<OpenedBackupRecordThinner>> createBackupRecordThinner(
    const BackupPlan& plan, const StorageLocationFS& slfs, std::string_view storageLocationProviderType,
    const SecretStore& secrets, const RecordsInUse& recordsInUse, BackupSetCleaner::WriteLine writeLine,
    BackupRecordThinner::RecordWasDeleted recordWasDeleted, OpDelegate* opDelegate);
}

}  // namespace kiv
