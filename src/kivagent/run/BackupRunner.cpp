#include "kivagent/run/BackupRunner.h"

#include <algorithm>

#include "backupset/read/CachedFile.h"
#include "backupset/read/DamagedDirectory.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ThreadIfAllowed.h"
#include "core/base/WithinMemory.h"
#include "core/base/ZoLog.h"
#include "kivagent/run/BackupPhase.h"
#include "kivagent/run/IndexRebuild.h"
#include "kivagent/run/PlanScript.h"
#include "kivagent/run/RunLasts.h"
#include "kivagent/run/RunReport.h"
#include "kivagent/run/RunStatistics.h"
#include "kivagent/run/RunUpkeep.h"
#include "kivagent/run/StorageLocationReachability.h"
#include "kivagent/settings/AppInfo.h"
#include "platform/Computer.h"
#include "platform/FullDiskAccess.h"
#include "platform/MountTable.h"
#include "platform/NoIdleSleep.h"
#include "storage/PassingTrouble.h"
#include "storage/local/FolderLocations.h"

namespace kiv {
namespace {

constexpr std::chrono::seconds kReportInterval{3}, kSnapshotCheckInterval{30};

std::string_view nameOf(RunRequest::Mode mode) {
  constexpr std::string_view kNames[] = {"Backup", "Validation", "Thinning/budget enforcement", "Cleanup"};
  return kNames[mode];
}

std::string_view datalessPolicy(int32_t option) {
  if (option == BackupPlan::kReportDatalessFiles) return "Report cloud-only files as errors";
  if (option == BackupPlan::kIgnoreDatalessFiles) return "Ignore cloud-only files";
  return option == BackupPlan::kReadDatalessFiles ? "Materialize cloud-only files" : "";
}

}  // namespace

BackupRunner::BackupRunner(RunRequest request, const RunEnvironment& environment)
    : run_(std::move(request), environment),
      pauseRules_(run_.request.plan),
      networks_(run_.request.plan,
                {.wait = [this](std::chrono::nanoseconds time) { return run_.control.wait(time); },
                 .errorOccurred = [this](const Error& error) { run_.errors.errorOccurred(error); },
                 .cachedWiFiSSID = [&services = environment.services] { return services.cachedWiFiSSID(); },
                 .requestWiFiSSIDFromDelegate =
                     [&delegate = environment.delegate] {
                       delegate.kivServerDidRequestWiFiSSID();
                       return delegate.hasClients();
                     }}) {
  run_.progress.validating = run_.request.mode == RunRequest::kValidate;
  run_.control.setCheck([this]() -> Result<> {
    TRY(checkSnapshots());
    return networks_.isStillOnAllowedNetwork();
  });
}

bool BackupRunner::start() {
  thread_ = threadIfAllowed([this] { work(); });
  return thread_.joinable();
}

void BackupRunner::setManualResumeDate(std::optional<Date> date) {
  {
    const std::lock_guard lock(mutex_);
    manualResumeDate_ = date;
    manualResumeDateChanged_ = true;
  }
  wakeReporter_.notify_all();
}

void BackupRunner::volumeWillOrDidUnmount(const Volume& volume) {
  std::unique_lock lock(mutex_);
  // The run must not go on, because the next volume that is mounted there may be on another disk.
  const bool isWritten = storageLocation_ && folderOnVolume(*storageLocation_, volume);
  const bool isSource = std::ranges::any_of(mountPoints_, [&](const auto& folder) {
    const auto mountPoint = folder.lock();
    return mountPoint && *mountPoint == volume.mountPoint;
  });
  const bool isRead =
      isSource && run_.request.backsUp() && !volume.isMountedDMG && !volume.dontBrowse && volume.owner == 0;
  lock.unlock();
  if ((isRead || isWritten) && !isAutomounted(volume.mountPoint))
    run_.control.giveUp(fmt::format("aborted because {} unmounted", volume.volumeName));
}

Activity BackupRunner::activity() const {
  Activity activity = run_.request.activity;
  {
    const std::lock_guard lock(mutex_);
    activity.finishedDate = finishedDate_;
  }
  run_.progress.describe(activity, run_.control);
  activity.backupSetUUID = plan().planUUID;
  activity.backupPlanDbId = plan().planDbId;
  activity.storageLocationDbId = run_.request.storageLocation.dbId;
  activity.activityLogPath = run_.log.localLogPath();
  activity.remoteActivityLogDir = run_.log.remoteLogDir();
  activity.errorCount = run_.errors.count();
  return activity;
}

// --- The thread ---

void BackupRunner::work() {
  const uint64_t requestsBefore = run_.environment.services.countOfStorageRequests();
  run_.changes = run_.environment.fileChanges.saveCheckpointForId(run_.planDbId(), plan().planUUID);
  if (run_.request.occasion == RunRequest::kRestart) run_.changes.addSubtreeRealPath("/");
  {
    const std::jthread reporter = threadIfAllowed([this](const std::stop_token& end) { report(end); });
    runPlan();
    run_.evictor.waitForCompletion();
    handBackChanges();
  }
  if (isHeardOf_) run_.errors.recorder().finalizeAggregates();
  LOG_INFO("Kiv Premium requests: {}", run_.environment.services.countOfStorageRequests() - requestsBefore);
  if (isHeardOf_) run_.environment.host.activityChanged(activity());
  run_.environment.host.runFinished(run_.control.restartRequested());
}

void BackupRunner::report(const std::stop_token& end) {
  NoIdleSleep noIdleSleep;
  bool wasKeptAwake = false;
  do {
    const bool isPaused = updatePause();
    // A paused run doesn't keep the computer awake on battery power.
    const bool keepsAwake = preventsSleep_ && !(isPaused && Computer::isOnBatteryPower());
    if (!keepsAwake)
      noIdleSleep.deactivate();
    else if (!wasKeptAwake)
      noIdleSleep.activate();
    wasKeptAwake = keepsAwake;
    if (run_.progress.phase == RunPhase::rebuildingIndex) isHeardOf_ = true;  // this may take hours
    if (isHeardOf_) {
      run_.errors.recorder().storeRecorded();
      if (const Activity now = activity(); !now.finishedDate) run_.environment.host.activityChanged(now);
    }
    std::unique_lock lock(mutex_);
    wakeReporter_.wait_for(lock, end, kReportInterval,
                           [this] { return std::exchange(manualResumeDateChanged_, false); });
  } while (!end.stop_requested());
}

bool BackupRunner::updatePause() {
  std::unique_lock lock(mutex_);
  const auto manualResumeDate = manualResumeDate_;
  lock.unlock();
  auto reason = pauseRules_.pauseReason(now(), manualResumeDate, Computer::isOnBatteryPower());
  const bool isWanted = reason.has_value();
  if (!isWanted && waitsForOtherJob_) reason = "Waiting for another job with the same backup data";
  run_.control.setPauseReason(std::move(reason));
  return isWanted;
}

// --- The sequence ---

void BackupRunner::runPlan() {
  writeHeader();
  saveSessionStart(run_, run_.startDate);

  const auto lease = waitForStart();
  if (lease) {
    if (plan().preventSleep) {
      run_.log.writeLine("Preventing computer sleep while backing up");
      preventsSleep_ = true;
    }
    if (const auto ran = withinMemory([this] { doRunPlan(); }); !ran) run_.errors.errorOccurred(ran.error());
    run_.progress.phase = RunPhase::cleaningUp;
    if (prepared_ && prepared_->index) {
      if (const auto reloaded = reloadIndexForCheck(run_, *prepared_); !reloaded)
        run_.errors.errorOccurred(reloaded.error());
      const auto isComplete = [](const auto& folder) {
        return folder->latestBackupRecord && folder->latestBackupRecord->isComplete;
      };
      everyFolderIsComplete_ = run_.request.backsUp() && !run_.control.stopRequested() && run_.errors.count() == 0 &&
                               std::ranges::all_of(prepared_->folders, isComplete);
      for (const auto& folder : prepared_->folders)
        if (run_.request.backsUp() && folder->latestCompleteBackupRecord)
          records_[folder->uuid()] = folder->latestCompleteBackupRecord->relativePath();
      prepared_->writer.reset();
      prepared_->index.reset();
    }
    if (run_.errors.indexIsCorrupt()) removeCorruptIndex();
  }
  const bool hadErrors = run_.errors.count() > 0;  // later errors don't count
  // One report a day tells enough of errors that break off each try.
  const bool isRepeated = run_.request.isReported && run_.control.isBrokenOff();
  if (hadErrors && !isRepeated) isHeardOf_ = true;
  if (prepared_) removeSnapshots();
  {
    const std::lock_guard lock(mutex_);
    storageLocation_.reset();  // the script may unmount it
  }
  runScriptOf(plan().postflightScript);

  const Date endDate = now();
  {
    const std::lock_guard lock(mutex_);
    finishedDate_ = endDate;
  }
  saveSessionEnd(run_, endDate);
  if (const uint64_t count = run_.progress.datalessFilesSkipped)
    run_.log.writeLine(
        fmt::format("Skipped {} dataless (cloud-only) file{} because the backup plan's dataless-files behavior is set "
                    "to ignore.",
                    localText(static_cast<double>(count)), plural(count)));
  if (const uint64_t count = run_.progress.itemsVanished)
    run_.log.writeLine(
        fmt::format("{} item{} vanished before being read. The next backup has those that only got another name.",
                    localText(static_cast<double>(count)), plural(count)));
  run_.log.writeLine(
      fmt::format("{} activity ended", nameOf(run_.validates() ? RunRequest::kValidate : run_.request.mode)));
  if (isHeardOf_ && !isRepeated) sendReport(run_, activity(), run_.startDate, endDate, hadErrors);
  if (!prepared_) prepared_ = std::make_unique<PreparedRun>();
  saveActivityLogForManagement(run_, *prepared_);
  prepared_.reset();
  run_.progress.phase = RunPhase::idle;
}

void BackupRunner::writeHeader() {
  run_.log.writeHeader(nameOf(run_.request.mode));
  const auto write = [&](std::string_view line) { run_.log.writeLine(line); };
  write("Storage location: " + run_.request.storageLocation.nameAndDescription());
  write(fmt::format("Backup plan: {} ({})", plan().name.value_or(""), plan().planUUID));
  write(fmt::format("Dataless-files policy: {}", datalessPolicy(plan().datalessFilesOption)));
  if (plan().keepDeletedFiles) write("Keeping deleted files from previous backup record");
  if (plan().objectLockDays)
    write(fmt::format("Immutability: latest backup record immutable for {}-{} days, refreshed every {} days",
                      *plan().objectLockDays,
                      static_cast<uint64_t>(*plan().objectLockDays) + plan().objectLockUpdateIntervalDays,
                      plan().objectLockUpdateIntervalDays));
}

// Waits until the run is not paused and nobody else uses the backup set. Null when the run is stopped before.
std::unique_ptr<BackupSetLocks::Lease> BackupRunner::waitForStart() {
  for (; !run_.control.stopRequested(); run_.control.wait(std::chrono::seconds(1))) {
    if (updatePause()) continue;
    auto lease = run_.environment.locks.tryLease(run_.storageLocationDbId(), plan().planUUID);
    waitsForOtherJob_ = !lease;
    updatePause();
    if (lease) return lease;
  }
  return nullptr;
}

void BackupRunner::checkFullDiskAccess() {
  const auto granted = FullDiskAccess::granted();
  if (!granted.has_value()) LOG_ERROR("error checking for full disk access: {}", granted.error());
  if (granted.value_or(true) || !run_.request.backsUp()) return;
  run_.environment.delegate.kivServerFullDiskAccessWasRevoked();
  run_.errors.errorOccurred(Error(RunControl::errorDomain, -1,
                                  "Kiv does not have full disk access. Please give the service kivagent, or the "
                                  "container that it runs in, the capability CAP_DAC_READ_SEARCH."));
}

void BackupRunner::doRunPlan() {
  const bool isSilent = !isHeardOf_;  // until the storage location can be reached
  if (!isSilent) checkFullDiskAccess();
  saveVersion();
  if (!runScriptOf(plan().preflightScript)) return;
  // Adds what the script has changed, and what changed while the run waited for its start.
  run_.changes.unionChangedDirSet(run_.environment.fileChanges.saveCheckpointForId(run_.planDbId(), plan().planUUID));
  if (const auto allowed = networks_.isOnAllowedNetwork(); !allowed) {
    run_.log.writeLine(allowed.error().description());
    return run_.control.giveUp(allowed.error().description());
  }
  if (!reachStorageLocation()) return;
  if (!run_.request.isReported) isHeardOf_ = true;  // else, the trouble of today's last try may go on
  chooseValidation(run_, run_.startDate);
  if (isSilent) checkFullDiskAccess();
  auto prepared = std::make_unique<PreparedRun>();
  const auto ready = prepareRun(run_, *prepared);
  prepared_ = std::move(prepared);
  if (!ready) {
    run_.errors.errorOccurred(ready.error());
    // The disk may have been pulled out just now, or the server be in trouble. Then the backup is still due.
    if (isReadErrorOfDisk(ready.error()) || isPassingTrouble(ready.error()))
      run_.control.giveUp(ready.error().description());
    return;
  }
  isHeardOf_ = true;
  {
    const std::lock_guard lock(mutex_);
    storageLocation_ = prepared_->storageLocation;
    for (const auto& folder : prepared_->folders) mountPoints_.push_back(folder->mountPointInUse);
  }
  if (run_.request.backsUp() && prepared_->folders.empty())
    run_.log.writeLine("No folders available to back up.");
  else if (!run_.request.backsUp() || backUp(run_, *prepared_))
    thinAndCleanUp(run_, *prepared_);
}

bool BackupRunner::reachStorageLocation() {
  run_.progress.phase = RunPhase::checkingReachability;
  for (int tries = 1;; ++tries) {
    if (run_.control.stopRequested()) return false;
    const auto reachable = isStorageLocationReachable(run_.request.storageLocation, run_.environment.storage,
                                                      run_.environment.serviceSettings, &run_.control);
    if (reachable) return true;
    const Error& error = reachable.error();
    const bool isRefused = error.isErrorWithDomain(kPosixErrorDomain, posix::kEAUTH);
    // Another server may have the address in a network where this computer is only for today: a later try may succeed.
    const bool isOtherServer = error.isErrorWithDomain("SFTPServerErrorDomain", sftp::kFingerprintChanged);
    const bool isError = isRefused || isOtherServer;
    if (!isError && run_.control.wait(std::chrono::seconds(3)) && tries < 5) continue;
    run_.control.giveUp(error.description(), isRefused ? RunControl::Cause::lasting : RunControl::Cause::passing);
    if (isError)
      run_.errors.errorOccurred(error);
    else
      run_.log.writeLine(error.description());
    return false;
  }
}

Result<> BackupRunner::checkSnapshots() {
  const auto now = std::chrono::steady_clock::now();
  auto next = nextSnapshotCheck_.load();
  if (!prepared_ || now < next || !nextSnapshotCheck_.compare_exchange_strong(next, now + kSnapshotCheckInterval))
    return {};
  for (const auto& [mountPoint, snapshot] : prepared_->snapshots) {
    if (!snapshot) continue;
    auto found = snapshot->checkExists();
    if (found) continue;
    run_.errors.errorOccurred(found.error());
    return found;
  }
  return {};
}

bool BackupRunner::runScriptOf(const std::optional<std::string>& path) {
  if (!path || path->empty()) return true;
  const auto ran = runScript(*path, [this](std::string_view line) { run_.log.writeLine(line); });
  if (!ran) run_.errors.errorOccurred(ran.error());
  return ran.has_value();
}

// Notes which versions have run backups on this computer, for those who look into a problem.
void BackupRunner::saveVersion() {
  auto info = AppInfo::load(KivAgentConstants::shared().applicationSupportDir);
  const auto saved = info ? info->updateAppVersion() : fail(info.error());
  if (!saved) LOG_ERROR("failed to update app info: {}", saved.error());
}

// The next run builds a new index from what is stored.
void BackupRunner::removeCorruptIndex() {
  const auto removed = BackupSetDB::forgetObjects(
      CachedFile::cacheDirForStorageLocationDbId(run_.storageLocationDbId(), plan().planUUID),
      run_.request.storageLocation.providerType);
  if (removed)
    run_.environment.lasts.setPendingDBRebuildReason("corruptDB", run_.planDbId());
  else
    run_.errors.errorOccurred(removed.error());
}

// Called before the post-flight script runs, which then finds the volumes free.
void BackupRunner::removeSnapshots() {
  prepared_->folders.clear();  // the folders read the snapshots
  for (const auto& [mountPoint, snapshot] : prepared_->snapshots) {
    if (!snapshot) continue;
    run_.log.writeLine("Removing btrfs snapshot for " + mountPoint);
    if (const auto removed = snapshot->remove(); removed)
      run_.log.writeLine("Removed btrfs snapshot for " + mountPoint);
    else
      run_.errors.errorOccurred(removed.error());
  }
}

void BackupRunner::handBackChanges() {
  if (everyFolderIsComplete_)
    run_.environment.fileChanges.changedDirSetDidBackUpCompletely(run_.changes, run_.planDbId(), plan().planUUID,
                                                                  records_);
  else
    run_.environment.fileChanges.changedDirSetDidNotBackUpCompletely(run_.changes, run_.planDbId(), plan().planUUID,
                                                                     records_);
}

}  // namespace kiv
