#include "kivagent/run/BackupPhase.h"

#include <algorithm>
#include <thread>

#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ThreadIfAllowed.h"
#include "core/base/WithinMemory.h"
#include "core/base/ZoLog.h"
#include "kivagent/run/BackupItemWorker.h"
#include "kivagent/run/Calculation.h"
#include "kivagent/run/FolderRecords.h"
#include "kivagent/run/RunLasts.h"
#include "kivagent/run/RunStatistics.h"
#include "kivagent/run/RunUpkeep.h"
#include "model/BackupPlanTransferRate.h"

namespace kiv {
namespace {

constexpr std::chrono::nanoseconds kLongestWindow = std::chrono::minutes(15);  // from checkpoint to checkpoint
constexpr uint64_t kLeastBytesPerSecondAndWorker = 100'000;
constexpr int64_t kMostWorkers = 64;

using Workers = std::vector<std::unique_ptr<BackupItemWorker>>;

// Lets the workers go on for the given time, and then finish the files in hand, however large. Returns true when all
// folders are done, or space has run out.
bool runWorkers(BackupPass& pass, const Workers& workers, std::chrono::nanoseconds time) {
  const Json& transferRate = pass.prepared.plan.transferRateJSON;
  const Date start = now();
  if (const auto change = BackupPlanTransferRate::earliestNextThrottleChange(transferRate, start);
      change && *change > start)
    time = std::min<std::chrono::nanoseconds>(time, *change - start);

  size_t count = workers.size();
  if (const uint64_t limit = BackupPlanTransferRate::currentThrottle(transferRate, start).bytesPerSecond())
    count = std::clamp<size_t>(limit / kLeastBytesPerSecondAndWorker, 1, count);

  std::stop_source stop;
  const std::stop_token runStop = pass.run.control.stopToken();
  const std::stop_callback stopWithRun(runStop, [&] { stop.request_stop(); });
  std::vector<std::jthread> threads;
  for (size_t i = 0; i < count; ++i) {
    auto thread = threadIfAllowed([&, i] {
      const auto worked = withinMemory([&] { workers[i]->run(stop.get_token()); });
      if (worked) return;
      pass.run.errors.errorOccurred(worked.error());
      pass.run.control.giveUp(worked.error().description(), RunControl::Cause::lasting);
    });
    if (!thread.joinable()) break;
    threads.push_back(std::move(thread));
  }
  // The system allows no more threads now, so this is tried again soon.
  if (threads.empty()) time = std::min<std::chrono::nanoseconds>(time, std::chrono::seconds(5));
  const bool isFinished = pass.stack.waitUntilFinished(runStop, time);
  stop.request_stop();
  return isFinished;
}

void writeTotals(Run& run) {
  const RunProgress& progress = run.progress;
  const uint64_t files = progress.filesScanned, uploaded = progress.filesUploaded;
  run.log.writeLine(fmt::format("Total scanned: {}, {} file{}", descriptionForSize(progress.bytesScanned),
                                localText(static_cast<double>(files)), plural(files)));
  if (progress.bytesUploaded > 0)
    run.log.writeLine(fmt::format("Total uploaded (compressed): {}, {} file{}",
                                  descriptionForSize(progress.bytesUploaded), uploaded, plural(uploaded)));
}

// False when the run can't go on.
bool backUpFolders(Run& run, PreparedRun& prepared) {
  BackupPass pass(run, prepared);
  if (!pass.freeSpace.isEnough()) return false;
  std::jthread calculation = startCalculation(run, prepared);
  Workers workers;
  for (int64_t i = 0; i < std::clamp<int64_t>(prepared.plan.threadCount, 1, kMostWorkers); ++i)
    workers.push_back(std::make_unique<BackupItemWorker>(pass, i));

  auto window = run.request.firstCheckpoint;
  while (!runWorkers(pass, workers, window)) {
    if (run.control.stopRequested() || !saveInProgressBackupRecords(pass)) return false;
    uploadStats(run, prepared);
    window = std::min(window * 5, kLongestWindow);
  }
  if (run.control.stopRequested()) return false;
  if (pass.freeSpace.hasRunOut()) {
    saveInProgressBackupRecords(pass);  // so that the next run goes on from there
    return false;
  }

  // The workers may have overtaken the calculation, and their counts are the true ones.
  calculation = {};
  run.progress.calculating = false;
  run.progress.totalBytes = run.progress.bytesScanned.load();
  run.progress.totalFiles = run.progress.filesScanned.load();
  return true;
}

// Packs may turn out to be gone while the folders are read.
void noteLostPacks(Run& run, const PreparedRun& prepared, bool allIsRead) {
  BackupSetWriter& writer = *prepared.writer;
  if (const auto lost = writer.newlyLostPack())
    run.errors.errorOccurred(
        Error(RunControl::errorDomain, -1,
              fmt::format("Backed up data are gone from the storage location, or can't be read there, such as {}. "
                          "What is still on this computer is stored again, but older backups may lack files.",
                          *lost)));
  // A folder has the count of when it began to be read. If packs were found to be gone since, or a stop may have kept
  // the folder from being read again, the next run looks for the files that need them.
  for (const auto& folder : prepared.folders)
    if (folder->countOfLostPacks < writer.countOfLostPacks() || (folder->countOfLostPacks > 0 && !allIsRead))
      run.environment.fileChanges.addChangedDirWithRealPath(folder->realLocalPath());
}

}  // namespace

bool backUp(Run& run, PreparedRun& prepared) {
  run.progress.phase = RunPhase::backingUp;
  makeRoom(run, prepared);
  const bool isDone = backUpFolders(run, prepared);
  noteLostPacks(run, prepared, isDone);
  if (!isDone) return false;
  if (prepared.plan.objectLockDays) extendObjectLocks(run, prepared);
  saveLastCompleteBackupStats(run, prepared);
  if (run.validates())
    saveValidation(run);
  else
    writeTotals(run);
  uploadStats(run, prepared);
  return true;
}

}  // namespace kiv
