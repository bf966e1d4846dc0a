/*
 * Writes the files that a backup set of today needs, for migrators that supply the folders and
 * records. Records and folder infos pass through store(), which encrypts them if the job has an
 * encryptor, while finish() writes backupfolders.json as plain JSON. Records found in the storage
 * location are not written again, which lets a broken-off migration go on. finish() must come
 * after all else, as unfinishedFolders() takes its file as the sign of a completed run.
 */
#include "kivagent/migration/Migration.h"

#include <fmt/format.h>

#include <algorithm>
#include <thread>

#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "core/base/Text.h"
#include "core/codec/LZ4Compressor.h"

namespace kiv {

using namespace std::chrono_literals;

Result<> Migration::store(Bytes content, const std::string& relativePath, bool keepsCopy) {
  if (job_.encryptor) content = TRY(job_.encryptor->encrypt(content, true));
  TRY(job_.slfs.createFile(content, relativePath, {}, {}, nullptr, job_.opDelegate));
  // Kept only after the file was created, and in the same form, encrypted or not.
  if (keepsCopy) CachedFile(job_.slfs, job_.plan.planUUID, relativePath).keepCopy(content);
  return {};
}

Result<> Migration::storeFolderInfo(const BackupFolderInfo& info) {
  const std::string text = json::writeIndented(info.toJSON());
  return store({text.begin(), text.end()}, paths_.backupFolderInfo(info.uuid), false);
}

Result<> Migration::storeRecord(const BackupRecord& record) {
  const std::string& folder = record.backupFolderUUID;
  // Each folder is listed once, at its first record. Paths stored later are not added, so the set
  // tells only of earlier runs; within a run, callers must give records different paths.
  auto stored = storedRecords_.find(folder);
  if (stored == storedRecords_.end()) {
    const auto paths = TRY(BackupRecordReader(job_.slfs, job_.plan.planUUID, job_.decryptor)
                               .reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder, job_.opDelegate));
    stored = storedRecords_.emplace(folder, std::set(paths.begin(), paths.end())).first;
  }
  const std::string relativePath = record.relativePath();
  if (!stored->second.contains(relativePath)) {
    Bytes compressed = TRY(LZ4Compressor::lz4Deflate(bytesOf(json::write(record.toJSON()))));
    TRY(store(std::move(compressed), relativePath, true));  // the index is about to read it: hence the copy
  }
  // Counts records that were there already, too. For 250 records the log gets lines at 100 and
  // 200, and finish() adds the one for 250.
  if (++recordCount_ % 100 == 0) writeRecordCount();
  return {};
}

void Migration::didProcess(uint64_t items) const {
  if (job_.didProcess) job_.didProcess(items);
  // The first test also keeps the remainder from dividing by zero. With 50, it sleeps after items
  // 50, 100 and so on.
  if (job_.iterationsBetweenSleeps > 0 && items % static_cast<uint64_t>(job_.iterationsBetweenSleeps) == 0)
    std::this_thread::sleep_for(100ms);
}

void Migration::writeRecordCount() {
  job_.log.writeLine(fmt::format("{} backup record pointer{} created", recordCount_, plural(recordCount_)));
}

// --- The end ---

// Names all directories that some storage location may have: a directory that doesn't exist counts as an empty one.
Json Migration::backupFolders(const std::string& storageClass) const {
  Json folders = paths_.newBackupFolders();
  const auto add = [&](std::string_view storageClass, std::string directory) {
    const auto& all = BackupSetPaths::kObjectDirectories;
    auto found = std::ranges::find(all, storageClass, &BackupSetPaths::ObjectDirectory::storageClass);
    // A storage class without an entry is filed under the first one, so that its directory is
    // named in any case.
    if (found == all.end()) found = all.begin();
    folders[std::string(found->key)].push_back(std::move(directory));
  };
  add(storageClass, paths_.directory() + "/blobs");
  add(storageClass, paths_.directory() + "/objects");
  add("STANDARD", paths_.directory() + "/objects2");
  for (const std::string& directory : paths_.glacierDirectories()) add("GLACIER", directory + "/objects");
  return folders;
}

Result<std::optional<std::set<std::string>>> Migration::unfinishedFolders() const {
  const BackupRecordReader reader(job_.slfs, job_.plan.planUUID, job_.decryptor);
  auto folders = reader.unfinishedFolderUUIDs(job_.opDelegate);
  // Nothing and an empty set differ: nothing means that no backupfolders.json exists, an empty set
  // that no folder was left out.
  if (!folders && folders.error().isNotFound()) return std::nullopt;
  return folders;
}

Result<> Migration::finish(const std::string& storageClass, const std::string& importedFrom,
                           const std::set<std::string>& unfinishedFolders) {
  if (recordCount_ % 100 != 0) writeRecordCount();
  Json folders = backupFolders(storageClass);
  folders["importedFrom"] = importedFrom;
  if (!unfinishedFolders.empty()) folders[BackupSetPaths::kUnfinishedFolders] = unfinishedFolders;
  TRY(job_.slfs.createFile(bytesOf(json::writeIndented(folders)), paths_.backupFoldersJSON(), {}, {}, nullptr,
                           job_.opDelegate));
  return waitForListing(lastPathComponent(paths_.backupFoldersJSON()));
}

// Some storage locations take a moment to list new files. A run that missed backupfolders.json would replace it by an
// empty one.
Result<> Migration::waitForListing(const std::string& name) {
  for (int tries = 1;; ++tries) {
    const auto items = TRY(job_.slfs.itemsByNameInDirectoryWithRelativePath(paths_.directory(), job_.opDelegate));
    if (items.contains(name)) return {};
    // Gives up at the 20th listing, after 19 pauses of half a second, or 9.5 seconds plus the time
    // of the listings. The file stays stored.
    if (tries == 20) return fail("MigrationErrorDomain", -1, name + " is stored, but not listed yet");
    std::this_thread::sleep_for(500ms);
  }
}

}  // namespace kiv
