#include "kivagent/server/KivServer.h"

#include <sys/stat.h>
#include <unistd.h>

#include "core/base/LocalFormats.h"
#include "core/base/Sleep.h"
#include "core/io/FileOutputStream.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"
#include "kivagent/archive/AWSArchiveRetriever.h"
#include "kivagent/migration/Kiv5ImportDB.h"
#include "kivagent/server/Administrators.h"
#include "kivagent/server/ClientJSON.h"
#include "kivagent/server/OnlineService.h"
#include "kivagent/server/Plans.h"
#include "kivagent/source/APFSSnapshot.h"
#include "platform/Exe.h"
#include "storage/amazondrive/AmazonDriveLocations.h"
#include "storage/b2/B2Locations.h"
#include "storage/dropbox/DropboxLocations.h"
#include "storage/googlecloud/GoogleCloudLocations.h"
#include "storage/googledrive/GoogleDriveLocations.h"
#include "storage/kivpremium/KivPremiumLocations.h"
#include "storage/local/FolderLocations.h"
#include "storage/msgraph/MSGraphLocations.h"
#include "storage/pcloud/PCloudLocations.h"
#include "storage/s3/S3Locations.h"
#include "storage/sftp/SFTPLocations.h"
#include "storage/shares/ShareLocations.h"

namespace kiv {
namespace {

// Puts a mark into the directory, by which other backup tools leave it out.
Result<> markAsCache(const std::string& directory) {
  constexpr std::string_view kTag = "Signature: 8a477f597d28d172789f06886806bc55\n";
  TRY(ensureDirectoryExists(directory));
  return writeAtomically(directory + "/CACHEDIR.TAG", bytesOf(kTag), 0644);
}

std::unique_ptr<FileSystemEvents> fileSystemEvents() {
  auto events = systemFileSystemEvents();
  if (events) return *std::move(events);
  LOG_INFO("every backup will read all files: {}", events.error());
  return nullptr;
}

// A backup that was being stopped for another reason, such as a user's request, is not to be started again.
bool wasInterruptedByAgent(const Activity& backup) {
  return !backup.finishedDate && (!backup.abortReason || backup.abortReason == Agent::kIsEnding ||
                                  backup.abortReason == RunControl::kRestarting);
}

}  // namespace

Result<std::unique_ptr<KivServer>> KivServer::create(const KivAgentConstants& constants, MainQueue& queue,
                                                     KivServerDelegate& delegate) {
  LOG_INFO("KivServer {}", wholeSecondsSince1970(Exe::dateCompiled()));
  const Owner owner{::geteuid(), ::getgid()};
  TRY(ensureDirectoryExists(constants.applicationSupportDir, owner));
  auto cryptor = TRY(LocalKeyCryptor::open(constants.applicationSupportDir));
  return std::make_unique<KivServer>(constants, queue, delegate, std::move(cryptor));
}

KivServer::KivServer(const KivAgentConstants& constants, MainQueue& queue, KivServerDelegate& delegate,
                     LocalKeyCryptor cryptor)
    : constants(constants),
      queue(queue),
      delegate(delegate),
      cryptor(std::move(cryptor)),
      secrets(this->cryptor, constants.applicationSupportDir),
      services(ServiceSettings::read(constants.applicationSupportDir)),
      identity(constants.applicationSupportDir),
      settings(constants.applicationSupportDir, this->cryptor, identity, delegate),
      database(constants.applicationSupportDir + "/server.db"),
      activities(database),
      locations(database, secrets, delegate),
      lasts(constants.applicationSupportDir),
      plans(database, locations, secrets, *this),
      volumes(mountTable_, queue),
      networkVolumes(secrets, shareMounter_),
      cloud{.clock = cloudClock, .settings = services},
      storage{registry, secrets, locations, &networkVolumes},
      fileChanges(fileSystemEvents(), constants.applicationSupportDir),
      kiv5Indexes(storage, opDelegate_),
      kiv5Backups(*this),
      search(*this),
      servicesForRuns(*this),
      agent(*this) {
  registerFolderLocations(registry, volumes);
  registerShareLocations(registry, networkVolumes);
  registerSFTPLocations(registry, sftpServers);
  registerDropboxLocations(registry, cloud);
  registerS3Locations(registry, cloud);
  registerB2Locations(registry, cloud, itemDBs);
  registerGoogleCloudLocations(registry, cloud);
  registerMSGraphLocations(registry, cloud);
  registerGoogleDriveLocations(registry, cloud, itemIdCaches);
  registerPCloudLocations(registry, cloud, itemIdCaches);
  registerAmazonDriveLocations(registry, cloud, itemIdCaches);
  registerKivPremiumLocations(registry, cloud, identity);
  prepareDirectories();
  if (const auto loaded = settings.loadOrWriteDefaults(); !loaded) recordError("settings", loaded.error());
  if (const auto initialized = database.initializeDB(); !initialized)
    recordError("error initializing server database", initialized.error());
}

KivServer::~KivServer() {
  opDelegate_.requestStop();
}

void KivServer::prepareDirectories() {
  const std::string& directory = constants.applicationSupportDir;
  if (::chown(directory.c_str(), ::geteuid(), ::getgid()) != 0)
    recordError("error setting ownership of " + directory, posixError(errno, directory));
  if (::chmod(directory.c_str(), 0755) != 0)
    recordError("error setting permissions of " + directory, posixError(errno, directory));
  if (::geteuid() == 0)
    for (const std::string& logs : {constants.agentLogsDir, directory + "/logs"})
      if (const auto made = ensureDirectoryExists(logs); made) restrictLogsDirToAdmins(logs);
  AWSArchiveRetriever::discardEarlierOutputs();
  Kiv5ImportDB::deleteEarlierFiles();
  if (const auto marked = markAsCache(directory + "/cache.noindex"); !marked)
    LOG_WARN("failed to exclude cache.noindex directory from backups: {}", marked.error());
}

Result<OpenedLocation> KivServer::openLocation(int64_t storageLocationDbId, const StorageLocationOptions& options) {
  StorageLocation location = TRY(locations.storageLocationWithDbId(storageLocationDbId));
  auto slfs = TRY(StorageLocationFS::open(location, storage, &opDelegate_, options));
  return OpenedLocation{std::move(location), std::move(slfs)};
}

std::vector<Error> KivServer::initializationErrors() const {
  const std::lock_guard lock(mutex_);
  return initErrors_;
}

void KivServer::recordError(std::string_view what, const Error& error) {
  LOG_ERROR("{}: {}", what, error);
  const std::lock_guard lock(mutex_);
  initErrors_.push_back(error);
}

// --- Start and end ---

void KivServer::finishInit(const std::function<Result<>()>& startManagement) {
  if (const auto ensured = settings.ensureNoBuiltInDefaultAppKey(); !ensured)
    LOG_ERROR("failed to set up the agent key: {}", ensured.error());
  if (const auto ended = endInterruptedJobs(); !ended) recordError("error aborting restore activities", ended.error());
  if (const auto deactivated = plans.deactivateBackupPlansWithInactiveStorageLocations(); !deactivated)
    recordError("error deactivating backup plans with inactive storage locations", deactivated.error());
  APFSSnapshot::deleteAllSnapshotsForMountedVolumes(volumes.mountedVolumes());
  agent.start();
  restartInterruptedBackups();
  noBackupsAlerter_.emplace([this] { return plans.activeBackupPlans(); }, delegate);
  cacheCleanup.emplace(*this);
  crashReports_ = std::jthread([this](const std::stop_token& stop) {
    constexpr std::chrono::seconds kDelay{30};
    if (sleepUntil(stop, std::chrono::steady_clock::now() + kDelay)) sendCrashReports(*this);
  });
  if (startManagement && identity.isManaged())
    if (const auto started = startManagement(); !started)
      recordError("error starting the synchronisation with the management service", started.error());

  const auto errors = initializationErrors();
  if (errors.empty()) return agent.checkBackupSchedules();
  LOG_ERROR("not starting backups due to initialization errors:");
  for (const Error& error : errors) LOG_ERROR("initialization error: {}", error.description());
}

// Ends the jobs of the last agent that don't start again by themselves. Each gets an error: otherwise a job that a
// power cut has broken off would look finished.
Result<> KivServer::endInterruptedJobs() {
  const Error error(errorDomain, -1, "Kiv ended before this was done, so something is missing. Please start it again.");
  const std::string line = fmt::format("{} Error: {}\n", logTextFromDate(now()), error.description());
  for (Activity activity : TRY(activities.activitiesUnfinishedOrUpdatedSince(now()))) {
    if (activity.type == "backup" || activity.finishedDate) continue;
    if (activity.activityLogPath)
      if (const auto written = FileOutputStream(*activity.activityLogPath, true).writeFully(bytesOf(line)); !written)
        LOG_ERROR("failed to write to {}: {}", *activity.activityLogPath, written.error());
    ActivityErrorRecorder errors(activities, activity.uuid);
    errors.recordError(error, {});
    errors.storeRecorded();
    ++activity.errorCount;
    activity.aborted = true;
    activity.abortReason = "agent restarted";
    activity.updatedDate = activity.finishedDate = now();
    TRY(activities.updateActivity(activity));
  }
  return {};
}

void KivServer::restartInterruptedBackups() {
  const auto latest = activities.latestBackupActivities();
  if (!latest) return recordError("error reading latest backup activities", latest.error());
  const auto active = plans.activeBackupPlans();
  if (!active) return recordError("error reading active backup plans", active.error());
  if (const auto marked = activities.markUnfinishedActivitiesAsAborted("backup", "Agent restarted"); !marked)
    recordError("error marking backup activities as aborted", marked.error());
  for (const Activity& activity : *latest) {
    if (!wasInterruptedByAgent(activity) || activity.subType != "backup") continue;
    for (const BackupPlan& plan : *active) {
      if (plan.planDbId != activity.backupPlanDbId) continue;
      if (!activity.abortReason && countKilledRun(*plan.planDbId)) continue;
      LOG_INFO("restarting backup plan {}", plan.planUUID);
      (void)agent.runBackupPlan(plan);
    }
  }
}

// Called once for each crash or kill that has broken off a backup. True after several in a row: the backup itself may
// end the agent then, and would do so for ever, so it waits for its schedule.
bool KivServer::countKilledRun(int64_t planDbId) {
  constexpr uint64_t kMostKills = 3;
  bool isSuspect = false;
  const auto saved = lasts.change(planDbId, [&](PlanLasts& lasts) {
    lasts.killedSessions = lasts.killedSessions.value_or(0) + 1;
    isSuspect = lasts.killedSessions >= kMostKills;
    if (isSuspect) lasts.lastSessionEndDate = now();
  });
  if (!saved) LOG_ERROR("failed to save lasts: {}", saved.error());
  if (isSuspect)
    LOG_ERROR("the agent broke off {} times in backups of plan {}; not restarting it", kMostKills, planDbId);
  return isSuspect;
}

void KivServer::stop() {
  opDelegate_.requestStop();
  noBackupsAlerter_.reset();
  crashReports_.request_stop();
  agent.stop();
}

// --- Changes of plans ---

void KivServer::backupPlanWasAdded(const BackupPlan& plan) {
  if (delegate.hasClients()) delegate.kivServerBackupPlanWasAdded(backupPlanJSONWithStoredSize(*this, plan));
  queue.runAndWait([&] { agent.checkBackupSchedules(); });
}

void KivServer::backupPlanWasModified(const BackupPlan& plan) {
  tellClients(*this, plan);
  queue.runAndWait([&] {
    agent.checkBackupSchedules();
    agent.backupPlanWasModified(plan);
  });
}

}  // namespace kiv
