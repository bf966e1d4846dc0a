#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>
#include <mutex>

#include "WatchedItemFS.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
#include "core/io/Files.h"
#include "kivagent/run/BackupRunner.h"
#include "platform/Task.h"
#include "storage/local/FolderLocations.h"

namespace kiv {

// All that runs of one plan need of an agent, without a server. The plan backs up one folder into another.
class TestRuns final : public RunHost,
                       public RunServices,
                       public KivServerDelegate,
                       public ActivityErrorStore,
                       public StorageLocationStore {
 public:
  // Without events, every run reads everything.
  explicit TestRuns(const std::string& password = {}, std::unique_ptr<FileSystemEvents> events = nullptr)
      : fileChanges_(std::move(events), kTestRoot.directory) {
    std::filesystem::create_directories(source());
    std::filesystem::create_directories(directory_ + "/location");
    ItemFSRegistry folders;
    registerFolderLocations(folders, volumes_);
    registry.add("folder", [this, open = folders.provider("folder")->open](ItemFSRequest& request) {
      auto opened = open(request);
      if (opened && moment) opened->itemFS = std::make_unique<WatchedItemFS>(std::move(opened->itemFS), moment);
      return opened;
    });
    const int64_t dbId = ++lastDbId_;
    storageLocation = {.active = true,
                       .dbId = dbId,
                       .name = "Location",
                       .providerType = "folder",
                       .path = "ROOT:" + directory_ + "/location"};
    plan.active = true;
    plan.planDbId = dbId;
    plan.storageLocationDbId = dbId;
    plan.planUUID = "01234567-89AB-CDEF-0123-456789ABCDEF";
    plan.name = "Plan";
    plan.threadCount = 4;
    plan.cpuUsage = 100;
    plan.retainAll = true;
    plan.isEncrypted = !password.empty();
    plan.backupFolderPlansByUUID["FOLDER"] = {
        .backupFolderUUID = "FOLDER", .blobStorageClass = "STANDARD", .localPath = source()};
    if (plan.isEncrypted) secrets_.save(Secret::encryptionPasswordForBackupPlanDbId(dbId), password).value();
  }
  ~TestRuns() override { std::filesystem::remove_all(directory_); }

  StorageServices storage() { return {registry, secrets_, *this, networkVolumes}; }
  std::string source() const { return directory_ + "/source"; }
  std::string setDirectory() const { return directory_ + "/location/" + plan.planUUID; }

  // The runner may be changed until start() is called.
  std::unique_ptr<BackupRunner> makeRun(RunRequest::Mode mode = RunRequest::kBackup,
                                        std::chrono::nanoseconds firstCheckpoint = std::chrono::seconds(60)) {
    isFinished_ = false;
    Activity activity{.createdDate = now(), .uuid = "activity" + std::to_string(++lastDbId_), .type = "backup"};
    return std::make_unique<BackupRunner>(RunRequest{.plan = plan,
                                                     .storageLocation = storageLocation,
                                                     .activity = std::move(activity),
                                                     .mode = mode,
                                                     .firstCheckpoint = firstCheckpoint},
                                          RunEnvironment{.storage = storage(),
                                                         .volumes = volumes_,
                                                         .fileChanges = fileChanges_,
                                                         .lasts = lasts_,
                                                         .locks = locks_,
                                                         .recordsInUse = recordsInUse_,
                                                         .kiv5Indexes = kiv5Indexes_,
                                                         .activityErrors = *this,
                                                         .services = *this,
                                                         .delegate = *this,
                                                         .host = *this,
                                                         .openSource = openSource,
                                                         .readerProgram = readerProgram,
                                                         .evicterProgram = evicterProgram});
  }
  // Waits for the end of the run, and returns its activity.
  Activity waitForEnd() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return isFinished_; });
    return activity_;
  }
  Activity run(RunRequest::Mode mode = RunRequest::kBackup) {
    const auto runner = makeRun(mode);
    runner->start();
    return waitForEnd();
  }

  // Checks the set with a program that shares no code with this one. Returns what it says if anything is wrong.
  std::string check(const std::string& password = {}) const {
    std::string output;
    const auto script = std::filesystem::path(__FILE__).parent_path() / "backupset.py";
    for (std::vector<std::string> arguments : {std::vector{std::string("compare"), setDirectory(), source()},
                                               std::vector{std::string("check"), setDirectory()}}) {
      arguments.insert(arguments.begin(), script);
      if (!password.empty()) arguments.insert(arguments.end(), {"--password", password});
      Task task("/usr/bin/python3", arguments);
      if (const auto executed = task.execute(); !executed) return executed.error().description();
      if (task.exitCode() != 0) output.append(textOf(task.stdoutData())).append(textOf(task.stderrData()));
    }
    return output;
  }
  std::vector<std::string> records() const {
    std::vector<std::string> paths;
    std::error_code none;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(setDirectory() + "/backupfolders", none))
      if (entry.path().extension() == ".backuprecord") paths.push_back(entry.path());
    return paths;
  }

  ItemFSRegistry registry;
  NetworkVolumes* networkVolumes = nullptr;
  BackupPlan plan;
  StorageLocation storageLocation;
  std::vector<ActivityError> errors;  // of all runs

  // Only tests that need them set the following.
  std::function<void(const BackupRecord&)> recordWasCreated;
  std::function<void()> moment;  // called at each change to the storage location
  std::function<std::unique_ptr<Source>(const std::string& path)> openSource;
  std::string readerProgram, evicterProgram;

 private:
  void activityChanged(const Activity& activity) override {
    const std::lock_guard lock(mutex_);
    activity_ = activity;
  }
  void runFinished(bool) override {
    const std::lock_guard lock(mutex_);
    isFinished_ = true;
    changed_.notify_all();
  }
  Result<BackupPlan> changeBackupPlan(int64_t, const std::function<void(BackupPlan&)>& change) override {
    const std::lock_guard lock(mutex_);
    change(plan);
    return plan = plan.documentCopy();  // as the database gives it
  }
  bool hasClients() const override { return recordWasCreated != nullptr; }
  void push(std::string_view command, Json message) override {
    if (command == "kivServerBackupRecordWasCreated")
      recordWasCreated(BackupRecord::fromJSON(message["json"], BackupRecord::Errors::counted).value());
  }
  Result<> insertActivityErrors(const std::vector<ActivityError>& added, const std::string&) override {
    const std::lock_guard lock(mutex_);
    errors.insert(errors.end(), added.begin(), added.end());
    return {};
  }
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override { return location; }

  inline static int64_t lastDbId_ = 1000;
  const std::string directory_ =
      std::filesystem::canonical(createUniqueTempDirectory(testing::TempDir() + "/kivrunXXXXXX").value());
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  SystemMountTable mountTable_;
  MainQueue queue_;
  VolumeManager volumes_{mountTable_, queue_};
  FileChangeListener fileChanges_;
  PlanLastsStore lasts_{kTestRoot.directory};
  BackupSetLocks locks_;
  RecordsInUse recordsInUse_;
  RunControl never_;  // never stopped
  const StorageServices storage_{registry, secrets_, *this, networkVolumes};
  Kiv5CacheJobManager kiv5Indexes_{storage_, never_};

  std::mutex mutex_;  // guards all that a run changes
  std::condition_variable changed_;
  Activity activity_;
  bool isFinished_ = false;
};

}  // namespace kiv
