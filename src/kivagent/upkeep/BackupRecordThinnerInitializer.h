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

// Opens all that thinning takes outside a run, from the plan alone. Whoever asks has the set for himself. Once per job:
// the thinner may then be asked for as many dates as wanted.
namespace BackupRecordThinnerInitializer {
Result<std::unique_ptr<OpenedBackupRecordThinner>> createBackupRecordThinner(
    const BackupPlan& plan, const StorageLocationFS& slfs, std::string_view storageLocationProviderType,
    const SecretStore& secrets, const RecordsInUse& recordsInUse, BackupSetCleaner::WriteLine writeLine,
    BackupRecordThinner::RecordWasDeleted recordWasDeleted, OpDelegate* opDelegate);
}

}  // namespace kiv
