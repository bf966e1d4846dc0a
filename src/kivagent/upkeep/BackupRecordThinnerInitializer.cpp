#include "kivagent/upkeep/BackupRecordThinnerInitializer.h"

#include "backupset/read/CachedFile.h"
#include "backupset/read/PlanKeySet.h"
#include "core/crypto/Cryptors.h"

namespace kiv {

Result<std::unique_ptr<OpenedBackupRecordThinner>> BackupRecordThinnerInitializer::createBackupRecordThinner(
    const BackupPlan& plan, const StorageLocationFS& slfs, std::string_view storageLocationProviderType,
    const SecretStore& secrets, const RecordsInUse& recordsInUse, BackupSetCleaner::WriteLine writeLine,
    BackupRecordThinner::RecordWasDeleted recordWasDeleted, OpDelegate* opDelegate) {
  auto opened = std::make_unique<OpenedBackupRecordThinner>();
  if (plan.isEncrypted)
    opened->decryptor =
        TRY(cryptorsFor(openPlanKeySet(slfs, plan.planUUID, plan.planDbId, secrets, opDelegate))).second;
  const int64_t locationDbId = slfs.storageLocationId();
  opened->reader = std::make_unique<BackupRecordReader>(slfs, plan.planUUID, opened->decryptor.get());
  auto folderUUIDs = TRY(opened->reader->backupFolderUUIDs(opDelegate));

  opened->index = TRY(BackupSetDB::open(CachedFile::cacheDirForStorageLocationDbId(locationDbId, plan.planUUID),
                                        storageLocationProviderType));
  if (!TRY(opened->index->isInitialized()))
    return fail("BackupRecordThinnerErrorDomain", -1,
                "This computer doesn't know the backup records yet; back up once, and try again");
  opened->cleaner = std::make_unique<BackupSetCleaner>(slfs, plan, opened->decryptor.get(), *opened->index);
  opened->thinner = std::make_unique<BackupRecordThinner>(
      plan, std::move(folderUUIDs),
      BackupRecordThinner::Environment{*opened->reader, *opened->cleaner, *opened->index, recordsInUse, locationDbId,
                                       std::move(writeLine), std::move(recordWasDeleted)});
  return opened;
}

}  // namespace kiv
