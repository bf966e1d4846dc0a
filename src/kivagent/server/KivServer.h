#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <vector>

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/MainQueue.h"
#include "kivagent/activity/BackupSetLocks.h"
#include "kivagent/activity/NoBackupsAlerter.h"
#include "kivagent/activity/RecordsInUse.h"
#include "kivagent/cache/CacheCleanupJob.h"
#include "kivagent/run/FileChangeListener.h"
#include "kivagent/server/Agent.h"
#include "kivagent/server/AgentSettings.h"
#include "kivagent/server/IndexFigures.h"
#include "kivagent/server/Kiv5Backups.h"
#include "kivagent/server/Search.h"
#include "kivagent/server/ServicesForRuns.h"
#include "kivagent/store/ActivityTable.h"
#include "kivagent/store/BackupPlanTable.h"
#include "kivagent/store/ServerDatabase.h"
#include "kivagent/store/StorageLocationTable.h"
#include "kivagent/volumes/VolumeManager.h"
#include "online/ComputerIdentity.h"
#include "platform/ShareMounter.h"
#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"
#include "storage/listing/ListingCaches.h"
#include "storage/sftp/SFTPServerFactory.h"
#include "storage/shares/NetworkVolumes.h"

namespace kiv {

struct OpenedLocation {
  StorageLocation location;
  StorageLocationFS slfs;
};

// The whole agent but for its network: it owns all parts, and makes them in order. The requests of clients are
// functions over it, in the headers beside this one. There is one per process; any thread may use it, as its parts
// allow.
class KivServer final : public CacheHost, private BackupPlanListener {
 public:
  static constexpr std::string_view errorDomain = "KivServerErrorDomain";

  // Fails without a directory or a key for the agent's own files. Other failures become initialization errors.
  static Result<std::unique_ptr<KivServer>> create(const KivAgentConstants& constants, MainQueue& queue,
                                                   KivServerDelegate& delegate);
  KivServer(const KivAgentConstants& constants, MainQueue& queue, KivServerDelegate& delegate, LocalKeyCryptor cryptor);
  ~KivServer() override;  // after the main queue stopped

  // To be called on the main queue, once each. `startManagement` is called if this computer is managed centrally. After
  // stop(), all jobs end; isIdle() tells when they have.
  void finishInit(const std::function<Result<>()>& startManagement = {});
  void stop();
  bool isIdle() const { return agent.isIdle(); }

  // While there are such errors, the local API refuses everything but the removal of the system, and no schedule is
  // checked.
  std::vector<Error> initializationErrors() const;

  // For work that a client waits for: it is stopped when the agent ends.
  OpDelegate& opDelegate() { return opDelegate_; }
  Result<OpenedLocation> openLocation(int64_t storageLocationDbId, const StorageLocationOptions& options = {});

  Result<std::vector<BackupPlan>> allBackupPlans() override { return plans.allBackupPlans(); }
  Result<std::vector<StorageLocation>> allStorageLocations() override { return locations.allStorageLocations(); }

 private:
  struct EndWithAgent final : Stoppable {
    using Stoppable::Stoppable;
    bool isAwaited() const override { return true; }
  };

  void prepareDirectories();
  void recordError(std::string_view what, const Error& error);
  Result<> endInterruptedJobs();
  void restartInterruptedBackups();
  bool countKilledRun(int64_t planDbId);

  bool restoresUnfinished() override { return agent.restores.containsUnfinishedJobs(); }
  bool backupRunning(int64_t storageLocationDbId, const std::string& backupSetUUID) override {
    return agent.isBackupRunning(storageLocationDbId, backupSetUUID);
  }
  void backupPlanWasAdded(const BackupPlan& plan) override;
  void backupPlanWasModified(const BackupPlan& plan) override;

  mutable std::mutex mutex_;  // guards initErrors_
  std::vector<Error> initErrors_;
  EndWithAgent opDelegate_{errorDomain, "The agent is ending"};
  SystemMountTable mountTable_;
  SystemShareMounter shareMounter_;

 public:
  // The parts are made in this order, and destroyed in the opposite one.
  const KivAgentConstants& constants;
  MainQueue& queue;
  KivServerDelegate& delegate;
  const LocalKeyCryptor cryptor;
  const SecretStore secrets;
  const ServiceSettings services;
  ComputerIdentity identity;
  AgentSettings settings;
  ServerDatabase database;
  ActivityTable activities;
  StorageLocationTable locations;
  PlanLastsStore lasts;
  BackupPlanTable plans;
  VolumeManager volumes;
  NetworkVolumes networkVolumes;
  SFTPServerFactory sftpServers;
  CloudClock cloudClock;
  CloudServices cloud;
  ItemIdCacheFactory itemIdCaches;
  ItemDBFactory itemDBs;
  ItemFSRegistry registry;
  const StorageServices storage;
  FileChangeListener fileChanges;
  BackupSetLocks locks;
  RecordsInUse recordsInUse;
  IndexFigures indexFigures;
  Kiv5CacheJobManager kiv5Indexes;
  Kiv5Backups kiv5Backups;
  Search search;
  ServicesForRuns servicesForRuns;
  Agent agent;
  std::optional<CacheCleanupJob> cacheCleanup;  // since finishInit()

 private:
  std::optional<NoBackupsAlerter> noBackupsAlerter_;
  std::jthread crashReports_;  // sends them
};

// What a client is told when its request can't be carried out.
inline std::unexpected<Error> failure(std::string text) {
  return fail(KivServer::errorDomain, -1, std::move(text));
}

}  // namespace kiv
