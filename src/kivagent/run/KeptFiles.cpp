#include "kivagent/run/KeptFiles.h"

#include <algorithm>

namespace kiv {

// As records keep them.
static constexpr std::string_view kKeptFilesErrorDomain = "KeptFilesErrorDomain";
static constexpr int64_t kKeptFilesGivenUp = -1, kKeptFilesToTryAgain = 1;

static bool asksForSecondTry(const BackupRecord& record) {
  return record.backupRecordErrors && std::ranges::any_of(*record.backupRecordErrors, [](const auto& error) {
           return error.errorDomain == kKeptFilesErrorDomain && error.errorCode == kKeptFilesToTryAgain;
         });
}

Result<> findKeptFiles(Run& run, const PreparedRun& prepared, BackupRunnerFolder& folder) {
  // The index lacks the records that it could not load, and a listing may lack the newest.
  const BackupRecordReader& reader = *prepared.backupRecordReader;
  auto paths = TRY(reader.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder.uuid(), &run.control));
  if (const auto& latest = folder.latestBackupRecord)
    if (std::ranges::find(paths, latest->relativePath()) == paths.end())
      paths.insert(paths.begin(), latest->relativePath());

  for (const std::string& path : paths) {
    const auto record = reader.backupRecordWithRelativePath(path, true, &run.control);
    if (!record) {
      TRY(run.control.opShouldContinue());
      if (!record.error().isNotFound()) failedToKeepFiles(run, folder, "/", record.error());
      continue;
    }
    if (!record->node) {  // of version 5; one that was converted stands before it
      if (folder.keptRoots.empty() || folder.isSecondTryToKeep)
        failedToKeepFiles(run, folder, "/", Error(kKeptFilesErrorDomain, -1, path + " could not be converted"));
      break;
    }
    folder.keptRoots.push_back(record->node);
    if (!record->isComplete) continue;
    if (!asksForSecondTry(*record)) break;
    folder.isSecondTryToKeep = true;
  }
  return {};
}

void failedToKeepFiles(Run& run, BackupRunnerFolder& folder, const std::string& relativePath, const Error& cause) {
  if (run.control.stopRequested()) return;  // there will be no record
  const bool isLast = folder.isSecondTryToKeep;
  // Only a new index learns that a pack is back.
  if (!isLast && cause.code() == BackupSetDB::kUnknownObject) run.errors.distrustIndex();
  const Error error(
      kKeptFilesErrorDomain, isLast ? kKeptFilesGivenUp : kKeptFilesToTryAgain,
      fmt::format("Unable to keep deleted files from the previous backup record; {}: {}",
                  isLast ? "only earlier records have them" : "the next run tries again", cause.description()));
  run.errors.errorOccurred(error, folder, relativePath, fail(error));
}

}  // namespace kiv
