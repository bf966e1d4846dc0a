#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
#include "core/io/Files.h"
#include "kivagent/run/PreparedRun.h"
#include "storage/MemoryItemFS.h"

namespace kiv {

// A prepared run over an object store in memory, without its threads. The test sets what it needs before run().
class TestRun : public testing::Test,
                public RunHost,
                public RunServices,
                public KivServerDelegate,
                public ActivityErrorStore,
                public StorageLocationStore {
 protected:
  TestRun() {
    request.plan.planDbId = request.storageLocation.dbId = dbId_;
    request.plan.planUUID = "01234567-89AB-CDEF-0123-456789ABCDEF";
    request.storageLocation.providerType = "folder";
    request.activity.uuid = "activity" + std::to_string(dbId_);
  }

  kiv::Run& run() {
    if (run_) return *run_;
    volumes_.emplace(mountTable, queue_);
    run_ = std::make_unique<kiv::Run>(request, RunEnvironment{.storage = {registry_, secrets_, *this},
                                                              .volumes = *volumes_,
                                                              .fileChanges = fileChanges_,
                                                              .lasts = lastsStore,
                                                              .locks = locks_,
                                                              .recordsInUse = recordsInUse_,
                                                              .kiv5Indexes = kiv5Indexes_,
                                                              .activityErrors = *this,
                                                              .services = *this,
                                                              .delegate = *this,
                                                              .host = *this});
    prepared.plan = prepared.expandedPlan = request.plan.documentCopy();  // as the agent stores it
    prepared.storageLocation = request.storageLocation;
    prepared.slfs = std::make_unique<const StorageLocationFS>(OpenedItemFS{.itemFS = std::unique_ptr<ItemFS>(fs)},
                                                              Provider::ofType("s3"), dbId_);
    prepared.backupRecordReader = std::make_unique<BackupRecordReader>(*prepared.slfs, request.plan.planUUID, nullptr);
    return *run_;
  }
  PlanLasts lasts() const { return lastsStore.load(dbId_).value(); }
  std::string at(std::string_view relativePath) const {
    return fmt::format("/{}/{}", request.plan.planUUID, relativePath);
  }
  std::string logText() {
    const auto bytes = contentsOfFile(run().log.localLogPath());
    return bytes ? std::string(textOf(*bytes)) : "";
  }

  struct Mounts final : MountTable {
    Result<std::vector<MountedFileSystem>> read() override { return mounted; }
    bool waitForChange(std::stop_token) override { return false; }
    std::vector<MountedFileSystem> mounted;
  };

  RunRequest request;
  PreparedRun prepared;
  Mounts mountTable;
  MemoryItemFS* const fs = new MemoryItemFS;  // prepared.slfs owns it
  PlanLastsStore lastsStore{kTestRoot.directory};

 private:
  void activityChanged(const Activity&) override {}
  bool hasClients() const override { return false; }
  void push(std::string_view, Json) override {}
  void runFinished(bool) override {}
  Result<BackupPlan> changeBackupPlan(int64_t, const std::function<void(BackupPlan&)>& change) override {
    change(request.plan);
    return request.plan;
  }
  Result<> insertActivityErrors(const std::vector<ActivityError>&, const std::string&) override { return {}; }
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override { return location; }

  inline static int64_t lastDbId_ = 5000;
  const int64_t dbId_ = ++lastDbId_;
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  ItemFSRegistry registry_;
  MainQueue queue_;
  std::optional<VolumeManager> volumes_;
  FileChangeListener fileChanges_{nullptr, kTestRoot.directory};
  BackupSetLocks locks_;
  RecordsInUse recordsInUse_;
  RunControl never_;  // is never stopped
  const StorageServices storage_{registry_, secrets_, *this};
  Kiv5CacheJobManager kiv5Indexes_{storage_, never_};
  std::unique_ptr<kiv::Run> run_;
};

}  // namespace kiv
