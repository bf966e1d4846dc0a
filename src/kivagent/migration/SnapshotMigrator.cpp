/*
 * Makes a backup record for each volume of the readable Kiv 6 snapshots, newest first, and one
 * folder for each disk identifier. The storage class and the existing folders are read before
 * anything is written. folderUUIDsByDiskIdentifier_ then leads the volumes of one disk to the same
 * folder, in this run and in later ones. Damaged snapshots are reported and passed over, but any
 * other error ends the migration before finish().
 */
#include "kivagent/migration/SnapshotMigrator.h"

#include <fmt/format.h>

#include "backupset/earlier/SnapshotList.h"
#include "backupset/read/BackupRecordReader.h"
#include "core/crypto/Random.h"

namespace kiv {

Result<> SnapshotMigrator::migrate() {
  const MigrationJob& job = migration_.job();
  job.log.writeLine("Creating pointers to Kiv 6 backup data (one-time operation)");
  const std::string storageClass = TRY(blobStorageClass());
  // Must come before the first snapshot. With an empty map, each disk would get a folder with a
  // new UUID, under which storeRecord() finds none of the records stored earlier, and all would be
  // made twice.
  TRY(readFolders());
  const auto list = TRY(SnapshotList::read(job.slfs, job.plan.planUUID, job.decryptor, 0, job.opDelegate));
  // A backup that gets no record now will never have one, and clean-up removes its data.
  for (const auto& [path, error] : list.damaged())
    job.errorOccurred(Error(errorDomain, -1, fmt::format("Kiv 6 backup {} is lost: {}", path, error.description())));
  uint64_t count = 0;
  for (const Snapshot& snapshot : list.reverseChronoSnapshots()) {
    TRY(shouldContinue(job.opDelegate));
    TRY(migrateSnapshot(snapshot, storageClass));
    // Counts snapshots, not records: one with three volumes counts once.
    migration_.didProcess(++count);
  }
  TRY(migration_.finish(storageClass, "6.0"));
  job.log.writeLine("Finished migrating Kiv 6 backup data");
  return {};
}

Result<std::string> SnapshotMigrator::blobStorageClass() const {
  const MigrationJob& job = migration_.job();
  const Bytes config =
      TRY(job.slfs.contentsOfFileAtRelativePath(migration_.paths().backupConfig(), nullptr, job.opDelegate));
  const Json json = TRY(json::parse(config));
  auto storageClass = json::text(json, "blobStorageClass");
  if (!storageClass) return fail(errorDomain, -1, "missing storage class from backup set " + job.plan.planUUID);
  return *std::move(storageClass);
}

// Reads the folders that an earlier attempt has made: the new records belong to them.
Result<> SnapshotMigrator::readFolders() {
  const MigrationJob& job = migration_.job();
  const auto uuids =
      TRY(BackupRecordReader(job.slfs, job.plan.planUUID, job.decryptor).backupFolderUUIDs(job.opDelegate));
  for (const std::string& uuid : uuids) {
    const std::string path = migration_.paths().backupFolderInfo(uuid);
    auto file = job.slfs.contentsOfFileAtRelativePath(path, nullptr, job.opDelegate);
    // Without its info, a folder can't be matched to a disk. It is skipped, and the disk gets a
    // new folder when a snapshot needs one.
    if (!file && file.error().isNotFound()) continue;
    Bytes content = TRY(std::move(file));
    // Without a decryptor, encrypted content is recognized by its first bytes, so that the error
    // speaks of the password and not of bad JSON.
    if (job.decryptor)
      content = TRY(job.decryptor->decrypt(content, true));
    else if (textOf(content).starts_with(envelope::kMagic))
      return fail(errorDomain, code::kWrongPassword, "no encryption password given");
    const Json json = TRY(json::parse(content));
    const auto diskIdentifier = BackupFolderInfo::fromJSON(json).diskIdentifier;
    if (!diskIdentifier) return fail(errorDomain, -1, "missing diskIdentifier in " + path);
    folderUUIDsByDiskIdentifier_[*diskIdentifier] = uuid;
  }
  return {};
}

Result<> SnapshotMigrator::migrateSnapshot(const Snapshot& snapshot, const std::string& storageClass) {
  for (const auto& [diskIdentifier, volume] : snapshot.snapshotVolumesByDiskIdentifier) {
    auto folder = folderUUIDsByDiskIdentifier_.find(diskIdentifier);
    // The info is stored before the folder's first record, so that a run that ends in between
    // leaves a folder which readFolders() can find. The name falls back to the mount point, then
    // to the disk identifier.
    if (folder == folderUUIDsByDiskIdentifier_.end()) {
      const BackupFolderInfo info{.uuid = stringWithRandomUUID(),
                                  .name = volume.name.value_or(volume.mountPoint.value_or(diskIdentifier)),
                                  .storageClass = storageClass,
                                  .localMountPoint = volume.mountPoint,
                                  .diskIdentifier = diskIdentifier,
                                  .localPath = volume.mountPoint,
                                  .migratedFromKiv60 = true};
      TRY(migration_.storeFolderInfo(info));
      folder = folderUUIDsByDiskIdentifier_.emplace(diskIdentifier, info.uuid).first;
    }
    BackupRecord record = snapshot.backupRecord(volume, folder->second, storageClass);
    record.backupPlanUUID = migration_.job().plan.planUUID;  // the set in which it lies, whatever plan it names
    TRY(migration_.storeRecord(record));
  }
  return {};
}

}  // namespace kiv
