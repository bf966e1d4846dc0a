#include "kivagent/server/Agent.h"

#include <algorithm>
#include <ctime>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/server/KivServer.h"
#include "model/BackupPlanSchedule.h"
#include "model/Calendar.h"
#include "storage/local/FolderLocations.h"

namespace kiv {
namespace {

constexpr std::chrono::seconds kClockInterval{10}, kStoreInterval{3};
constexpr std::chrono::seconds kScheduleInterval{60};  // when something kept the schedules from being followed
// For a plan that is still due after its run: its storage location was away, or its lasts could not be saved. Also for
// one that could not be started, as when this computer's disk is full.
constexpr std::chrono::hours kRetryInterval{1};

bool isSameBackupSet(const BackupPlan& a, const BackupPlan& b) {
  return a.planUUID == b.planUUID && a.storageLocationDbId == b.storageLocationDbId;
}

bool isToday(std::optional<Date> date) {
  using namespace std::chrono;
  const auto day = [](Date date) { return floor<days>(Calendar::localTime(floor<seconds>(date))); };
  return date && day(*date) == day(now());
}

std::string_view subTypeOf(RunRequest::Mode mode) {
  constexpr std::string_view kSubTypes[] = {"backup", "validate", "retention", "cleanup"};
  return kSubTypes[mode];
}

}  // namespace

// One run, and the host to which it reports.
struct Agent::Running final : RunHost {
  explicit Running(Agent& agent) : agent(agent) {}

  // The last activity waits for the end of the run: whoever hears that it has finished may start the plan again.
  void activityChanged(const Activity& activity) override {
    if (!isListed && !list(activity)) return;
    if (activity.finishedDate)
      last = activity;
    else
      agent.activityDidChange(activity);
  }
  void runFinished(bool restartRequested) override {
    agent.server_.queue.post([this, restartRequested] { agent.runFinished(*this, last, restartRequested); });
  }

  // Adds the run's activity to those that clients see. For a retry, that happens when it first reports something.
  Result<> list(const Activity& activity) {
    auto inserted = agent.server_.activities.insertActivity(activity);
    if (!inserted) LOG_ERROR("failed to create backup activity: {}", inserted.error());
    isListed = inserted.has_value();
    return inserted;
  }

  Agent& agent;
  std::atomic<bool> isListed = false;
  RunRequest::Mode mode = RunRequest::kBackup;
  std::optional<RunRequest::Mode> next;  // the run that follows this one, which is being stopped
  Activity last;
  std::unique_ptr<BackupRunner> runner;  // its thread uses the members above
};

Agent::Agent(KivServer& server) : server_(server) {}

Agent::~Agent() {
  server_.volumes.removeListener(*this);
}

void Agent::start() {
  isRunning_ = true;
  server_.volumes.addListener(*this);
  clocks_ = Clocks::read();
  server_.queue.after(kClockInterval, [this] { watchClocks(); });
}

void Agent::stop() {
  isRunning_ = false;
  scheduleTimer_.reset();
  stopAllJobs(std::string(kIsEnding));
}

bool Agent::isIdle() const {
  return runs_.empty() && !restores.containsUnfinishedJobs() && !backupSetJobs.containsUnfinishedJobs();
}

// --- Runs ---

Agent::Running* Agent::find(const BackupPlan& plan) const {
  const auto found =
      std::ranges::find_if(runs_, [&](const auto& running) { return isSameBackupSet(running->runner->plan(), plan); });
  return found == runs_.end() ? nullptr : found->get();
}

Result<> Agent::runBackupPlan(const BackupPlan& plan, RunRequest::Mode mode, RunRequest::Occasion occasion) {
  const bool isRetry = occasion == RunRequest::kRetry;
  if (!isRunning_) return fail(KivServer::errorDomain, -1, std::string(kIsEnding));
  auto location = server_.locations.storageLocationWithDbId(plan.storageLocationDbId.value_or(0));
  if (!location) {
    LOG_ERROR("failed to find storage location for backup plan {}: {}", plan.planUUID, location.error());
    return fail(location.error());
  }
  if (Running* running = find(plan)) {
    LOG_INFO("plan {} is already running", plan.planUUID);
    if (!isRetry) running->runner->letClientsHearOfIt();
    if (running->runner->isStopping()) running->next = mode;
    return {};
  }

  Activity activity = newActivity(ActivityLogger::kBackup, {.type = "backup",
                                                            .subType = std::string(subTypeOf(mode)),
                                                            .backupSetUUID = plan.planUUID,
                                                            .backupPlanDbId = plan.planDbId,
                                                            .storageLocationDbId = plan.storageLocationDbId});
  auto running = std::make_unique<Running>(*this);
  const auto refuse = [&](const Error& error) {
    activity.aborted = true;
    activity.abortReason = error.description();
    activity.errorCount = 1;
    activity.finishedDate = now();
    if (!isRetry) activityDidChange(activity);
    return fail(error);
  };
  if (!isRetry)
    if (const auto listed = running->list(activity); !listed) return refuse(listed.error());

  const auto config = server_.settings.load();
  running->mode = mode;
  running->runner = std::make_unique<BackupRunner>(
      RunRequest{.plan = plan,
                 .storageLocation = *std::move(location),
                 .activity = activity,
                 .mode = mode,
                 .occasion = occasion,
                 .isReported = isRetry && wasBrokenOffToday(plan),
                 .cpuUsageFactor = config ? config->cpuUsageFactor : KivAgentConfig().cpuUsageFactor},
      RunEnvironment{.storage = server_.storage,
                     .volumes = server_.volumes,
                     .fileChanges = server_.fileChanges,
                     .lasts = server_.lasts,
                     .locks = server_.locks,
                     .recordsInUse = server_.recordsInUse,
                     .kiv5Indexes = server_.kiv5Indexes,
                     .activityErrors = *this,
                     .services = server_.servicesForRuns,
                     .delegate = server_.delegate,
                     .host = *running,
                     .serviceSettings = server_.services});
  if (resumeDate_ && *resumeDate_ > *activity.createdDate) running->runner->setManualResumeDate(resumeDate_);
  if (running->isListed) activityDidChange(activity);
  if (!running->runner->start())
    return refuse(Error(KivServer::errorDomain, -1, "The system allows no more threads now"));
  const std::lock_guard lock(mutex_);
  runs_.push_back(std::move(running));
  return {};
}

// Of the plan's last run that clients have heard of.
std::optional<Activity> Agent::latestActivity(const BackupPlan& plan) const {
  const auto latest = server_.activities.latestBackupActivities();
  if (!latest) LOG_ERROR("failed to read the last activity of plan {}: {}", plan.planUUID, latest.error());
  for (const Activity& activity : latest.value_or(std::vector<Activity>()))
    if (activity.backupPlanDbId == plan.planDbId) return activity;
  return std::nullopt;
}

// Whether errors broke off that run, and it began today.
bool Agent::wasBrokenOffToday(const BackupPlan& plan) const {
  const auto latest = latestActivity(plan);
  return latest && latest->aborted && latest->errorCount > 0 && isToday(latest->createdDate);
}

// Whether clients have heard of a run since the backup was due, or of one today.
bool Agent::isKnownToBeDue(const BackupPlan& plan) const {
  const auto latest = latestActivity(plan);
  if (!latest || latest->createdDate > now()) return false;  // the clock was ahead
  return isToday(latest->createdDate) ||
         BackupPlanSchedule::nextScheduledBackupDate(plan, latest->createdDate, now()) > now();
}

void Agent::runFinished(Running& running, const Activity& last, bool restartRequested) {
  const BackupPlan plan = running.runner->plan();
  server_.indexFigures.runDidEnd(plan.storageLocationDbId.value_or(0), plan.planUUID);
  if (running.isListed) store(last);
  const auto next = running.next || !restartRequested ? running.next : running.mode;
  {
    std::unique_lock lock(mutex_);
    const auto found = std::ranges::find(runs_, &running, &std::unique_ptr<Running>::get);
    const auto ended = std::move(*found);  // its thread is at its end
    runs_.erase(found);
    lock.unlock();
  }
  if (!isRunning_) return;
  if (next)
    if (const auto current = server_.plans.backupPlanWithDbId(plan.planDbId.value_or(0)); current && current->active)
      (void)runBackupPlan(*current, *next, restartRequested ? RunRequest::kRestart : RunRequest::kFirstTry);
  checkBackupSchedules();  // also of this plan, if it could not be started
}

void Agent::stopBackup(const BackupPlan& plan, const std::string& reason) {
  if (Running* running = find(plan)) {
    running->next.reset();
    running->runner->stopForGood(reason);
    // The reason is stored at once: if this agent ends before the run does, the next one must not start the run again.
    if (const Activity activity = running->runner->activity(); running->isListed && !activity.finishedDate)
      activityDidChange(activity);
  }
  const auto activities = server_.activities.activitiesUnfinishedOrUpdatedSince(now());
  if (!activities) LOG_ERROR("failed to find the thinning jobs of plan {}: {}", plan.planUUID, activities.error());
  for (const Activity& activity : activities.value_or(std::vector<Activity>()))
    if (activity.type == "backup" && activity.backupSetUUID == plan.planUUID &&
        activity.storageLocationDbId == plan.storageLocationDbId)
      backupSetJobs.cancelJob(activity.uuid, reason);
}

void Agent::backupPlanWasModified(const BackupPlan& plan) {
  Running* running = find(plan);
  if (running && plan.active) running->runner->restart();
}

void Agent::pauseAllBackupsUntil(std::optional<Date> date) {
  resumeDate_ = date;
  for (const auto& running : runs_) running->runner->setManualResumeDate(date);
}

void Agent::stopAllJobs(const std::string& reason) {
  for (const auto& running : runs_) running->runner->stop(reason);
  restores.stopAllJobs(reason);
  if (!isRunning_) backupSetJobs.stopAllJobs(reason);
}

bool Agent::isBackupRunning(int64_t storageLocationDbId, const std::string& backupSetUUID) const {
  const std::lock_guard lock(mutex_);
  return find({.storageLocationDbId = storageLocationDbId, .planUUID = backupSetUUID});
}

// --- Schedules ---

void Agent::checkBackupSchedules() {
  scheduleTimer_.reset();
  if (!isRunning_ || !server_.initializationErrors().empty()) return;
  const Date time = now();
  std::optional<Date> next;
  const auto lookAgainAt = [&](Date date) { next = next ? std::min(*next, date) : date; };

  if (const auto corrected = server_.plans.correctFutureDates(); !corrected)
    LOG_ERROR("failed to correct dates in the future: {}", corrected.error());
  if (const auto plans = server_.plans.activeBackupPlans(); !plans) {
    LOG_ERROR("failed to read backup plans to check their schedules: {}", plans.error());
    lookAgainAt(time + kScheduleInterval);
  } else {
    for (const auto& running : runs_)
      if (std::ranges::none_of(*plans,
                               [&](const auto& plan) { return isSameBackupSet(plan, running->runner->plan()); }))
        running->runner->stop("Backup was deleted");
    powerEvents_ = {};
    for (const BackupPlan& plan : *plans) {
      if (find(plan)) continue;
      const int64_t id = plan.planDbId.value_or(0);
      const auto lasts = server_.lasts.load(id);
      const auto lastStart = lasts ? lasts->lastSessionStartDate : std::nullopt;
      const auto lastEnd = lasts ? lasts->lastSessionEndDate : std::nullopt;
      if (plan.wakeForBackup)  // counts from the last start, too: the computer doesn't wake for each retry
        if (const auto scheduled = powerEvents_.scheduleNextPowerEvent(plan, std::max(lastStart, lastEnd)); !scheduled)
          LOG_ERROR("error scheduling next power event: {}", scheduled.error());
      // While the clock was behind, the date of the last backup seemed to lie in the future, and was changed.
      if (const auto backedUp = lasts ? lasts->lastCompleteSnapshotCreationDate : std::nullopt;
          backedUp > plan.lastBackedUp && *backedUp <= time)
        storeLastBackedUp(id, *backedUp);
      auto date = nextStart(plan, lastEnd);
      if (!date) continue;
      if (*date <= time) {
        const bool isRetry = lasts && lasts->lastSessionWasBrokenOff() && isKnownToBeDue(plan);
        (void)runBackupPlan(plan, RunRequest::kBackup, isRetry ? RunRequest::kRetry : RunRequest::kFirstTry);
        scheduledStarts_[id] = time;
        date = time + kRetryInterval;
      }
      lookAgainAt(*date);
    }
  }
  if (next)
    scheduleTimer_.emplace(server_.queue, secondsSince1970(*next) - secondsSince1970(now()),
                           [this] { checkBackupSchedules(); });
}

std::optional<Date> Agent::nextStart(const BackupPlan& plan, std::optional<Date> lastSessionEndDate) const {
  const auto date = BackupPlanSchedule::nextScheduledBackupDate(plan, lastSessionEndDate, now());
  const auto started = scheduledStarts_.find(plan.planDbId.value_or(0));
  if (started == scheduledStarts_.end() || date > started->second) return date;
  return date ? std::optional(started->second + kRetryInterval) : date;
}

Agent::Clocks Agent::Clocks::read() {
  const auto seconds = [](clockid_t clock) {
    timespec time{};
    ::clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
  };
  ::tzset();
  const time_t wall = ::time(nullptr);
  tm local{};
  ::localtime_r(&wall, &local);
  const double sinceStart = seconds(CLOCK_BOOTTIME);
  return {sinceStart - seconds(CLOCK_MONOTONIC), seconds(CLOCK_REALTIME) - sinceStart, local.tm_gmtoff};
}

void Agent::watchClocks() {
  if (!isRunning_) return;
  const Clocks before = std::exchange(clocks_, Clocks::read());
  const bool wasAsleep = clocks_.asleep - before.asleep > 1;
  if (wasAsleep) LOG_INFO("computer woke up; checking backup schedules");
  if (wasAsleep || std::abs(clocks_.wall - before.wall) > 1 || clocks_.zone != before.zone) {
    scheduledStarts_.clear();  // they may lie in the future now
    checkBackupSchedules();
  }
  server_.queue.after(kClockInterval, [this] { watchClocks(); });
}

// --- Volumes ---

void Agent::volumeManagerVolumeDidMount(const Volume& volume) {
  server_.fileChanges.addChangedDirWithRealPath(volume.mountPoint);
  const auto plans = server_.plans.activeBackupPlans();
  if (!plans) {
    LOG_ERROR("failed to read the backup plans of a mounted volume: {}", plans.error());
    return;
  }
  for (const BackupPlan& plan : *plans)
    if (startsWithVolume(plan, volume)) (void)runBackupPlan(plan);
}

// True if the plan backs up something on the volume, or writes to it.
bool Agent::startsWithVolume(const BackupPlan& plan, const Volume& volume) {
  if (!json::truth(plan.scheduleJSON, "startWhenVolumeIsConnected").value_or(false)) return false;
  if (std::ranges::any_of(plan.backupFolderPlansByUUID, [&](const auto& entry) {
        const BackupFolderPlan& folder = entry.second;
        if (folder.diskIdentifier == volume.diskIdentifier) return true;
        // Only a run finds out on which volume the folder is, and since the last one, a card may have been formatted.
        // But a volume above the known one doesn't hold it.
        return !folder.useDiskIdentifier && isAtOrBelow(folder.localPath.value_or(""), volume.mountPoint) &&
               isAtOrBelow(volume.mountPoint, folder.localMountPoint.value_or("/"));
      }))
    return true;
  const auto location = server_.locations.storageLocationWithDbId(plan.storageLocationDbId.value_or(0));
  return location && folderOnVolume(*location, volume);
}

void Agent::volumeManagerVolumeWillOrDidUnmount(const Volume& volume) {
  for (const auto& running : runs_) running->runner->volumeWillOrDidUnmount(volume);
}

// --- What jobs say ---

void Agent::activityDidChange(const Activity& activity) {
  server_.queue.post([this, activity] { store(activity); });
}

Result<> Agent::insertActivityErrors(const std::vector<ActivityError>& errors, const std::string& activityUUID) {
  auto inserted = server_.activities.insertActivityErrors(errors, activityUUID);
  // The disk may be full. The errors are counted already, so users must be able to read them later.
  if (!inserted && isRunning_)
    server_.queue.after(kStoreInterval, [=, this] { (void)insertActivityErrors(errors, activityUUID); });
  return inserted;
}

void Agent::storeRow(const Activity& activity) {
  const auto updated = server_.activities.updateActivity(activity);
  if (updated) return;
  LOG_ERROR("error updating activities table: {}", updated.error());
  // No later change of a job follows its end. If that were not stored, the job would seem to go on.
  if (activity.finishedDate && !updated.error().isNotFound())
    server_.queue.after(kStoreInterval, [this, activity] { storeRow(activity); });
}

void Agent::store(Activity activity) {
  if (activity.abortReason == kIsEnding) activity.finishedDate.reset();  // the next agent starts it anew
  storeRow(activity);
  // The files that the job left in the cache are of use for a while.
  if (activity.finishedDate && activity.storageLocationDbId && activity.backupSetUUID && server_.cacheCleanup) {
    const auto schedule = activity.type == "backup" ? &CacheCleanupJob::scheduleAfterBackupForStorageLocationDbId
                                                    : &CacheCleanupJob::scheduleForStorageLocationDbId;
    (*server_.cacheCleanup.*schedule)(*activity.storageLocationDbId, *activity.backupSetUUID);
  }
  const bool backedUp = activity.type == "backup" && (activity.subType == "backup" || activity.subType == "validate") &&
                        activity.finishedDate && !activity.aborted;
  if (backedUp && activity.backupPlanDbId) {
    const auto lasts = server_.lasts.load(*activity.backupPlanDbId);
    if (const auto date = lasts ? lasts->lastCompleteSnapshotCreationDate : std::nullopt; date && *date <= now())
      storeLastBackedUp(*activity.backupPlanDbId, *date);
  }
  server_.delegate.kivServerActivityDidUpdate(activity);
}

void Agent::storeLastBackedUp(int64_t planDbId, Date date) {
  if (const auto set = server_.plans.setLastBackedUp(planDbId, date); !set)
    LOG_ERROR("failed to store the date of the last backup: {}", set.error());
}

}  // namespace kiv
