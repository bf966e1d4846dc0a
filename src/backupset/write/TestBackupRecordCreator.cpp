#include "backupset/write/TestBackupRecordCreator.h"

#include "backupset/format/BackupConfig.h"
#include "backupset/read/PlanKeySet.h"
#include "backupset/write/BackupSetWriter.h"
#include "core/base/Settings.h"

namespace kiv {

using std::chrono::seconds;

static std::vector<seconds> agesOfRecords() {
  std::vector<seconds> ages;
  for (int i = 0; i < 5; ++i) ages.emplace_back(60 * i);
  for (int i = 0; i < 79; ++i) ages.emplace_back(7'201 + 7'200 * i);
  for (int i = 0; i < 179; ++i) ages.emplace_back(86'402 + 86'400 * i);
  return ages;
}

Result<> TestBackupRecordCreator::createTestBackupRecords(const BackupPlan& backupPlan, const StorageLocationFS& slfs,
                                                          const SecretStore& secrets, VolumeLookup& volumes,
                                                          BackupSetDB& index) {
  const Volume volume = TRY(volumes.volumeForMountPoint("/"));
  std::unique_ptr<Encryptor> encryptor;
  std::unique_ptr<Decryptor> decryptor;
  if (backupPlan.isEncrypted)
    std::tie(encryptor, decryptor) =
        TRY(cryptorsFor(openPlanKeySet(slfs, backupPlan.planUUID, backupPlan.planDbId, secrets, nullptr)));
  BackupSetWriter writer(slfs, backupPlan, encryptor.get(), decryptor.get(), BackupConfig::kSHA256, index, false);

  BackupRecord record{.isComplete = true,
                      .version = BackupRecord::kCurrentVersion,
                      .computerOSType = Node::kMacOS,
                      .kivVersion = std::string(settings::kVersion),
                      .agentMark = std::string(BackupRecord::kTestMark),
                      .backupPlanUUID = backupPlan.planUUID,
                      .backupPlanJSON = backupPlan.toJSON(),
                      .backupRecordErrors = std::vector<BackupRecordError>(),
                      .localPath = volume.mountPoint,
                      .localMountPoint = volume.mountPoint,
                      .diskIdentifier = volume.diskIdentifier,
                      .volumeName = volume.volumeName,
                      .storageClass = "STANDARD",
                      .node = std::make_shared<const Node>(Node{.userName = "me", .groupName = "group"})};
  const auto ages = agesOfRecords();
  for (const auto& [uuid, folderPlan] : backupPlan.backupFolderPlansByUUID) {
    record.backupFolderUUID = uuid;
    // One moment for all: two records of the same second would have one path.
    const Date newest = now();
    for (const auto age : ages) {
      record.creationDate = newest - age;
      if (TRY(slfs.itemExistsAtRelativePath(record.relativePath(), nullptr))) continue;  // a real record stays
      TRY(writer.putBackupRecord(record, {}));
    }
  }
  return {};
}

}  // namespace kiv
