#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <vector>

#include "core/base/KivAgentConstants.h"
#include "core/base/MainQueue.h"
#include "kivagent/activity/BackupSetLocks.h"
#include "kivagent/activity/NoBackupsAlerter.h"
#include "kivagent/activity/RecordsInUse.h"
#include "kivagent/server/Agent.h"
#include "kivagent/server/AgentSettings.h"
#include "kivagent/store/ActivityTable.h"
#include "kivagent/store/BackupPlanTable.h"
#include "kivagent/store/ServerDatabase.h"
#include "kivagent/store/StorageLocationTable.h"
#include "kivagent/volumes/VolumeManager.h"
#include "storage/ItemFSRegistry.h"

namespace kiv {

// The whole agent but for its network: every part, made once and in order. What clients can ask for stands in the
// headers beside this one, as functions over it. One per process; any thread may use it, as its parts allow.
class KivServer final : private BackupPlanListener, private NoBackupsAlerterHost {
 public:
  static constexpr std::string_view errorDomain = "KivServerErrorDomain";

  // Fails without a directory or a key for the agent's own files. Other failures become initialization errors.
  static Result<std::unique_ptr<KivServer>> create(const KivAgentConstants& constants, MainQueue& queue,
                                                   KivServerDelegate& delegate);
  ~KivServer() override;  // after the main queue stopped

  void finishInit();  // on the main queue
  void stop();        // asks everything to end

  // While there is one, the local API refuses everything but the removal of the system, and no schedule is checked.
  std::vector<Error> initializationErrors() const;

  // Work that a client waits for ends with the agent: this says no once the agent is to end.
  OpDelegate& opDelegate();

  const KivAgentConstants& constants;
  MainQueue& queue;
  KivServerDelegate& delegate;
  const LocalKeyCryptor cryptor;
  const SecretStore secrets;
  AgentSettings settings;
  ServerDatabase database;
  ActivityTable activities;
  StorageLocationTable locations;
  PlanLastsStore lasts;
  PowerEvents powerEvents;
  BackupPlanTable plans;
  VolumeManager volumes;
  ItemFSRegistry registry;
  const StorageServices storage;
  BackupSetLocks locks;
  RecordsInUse recordsInUse;
  Agent agent;
};

}  // namespace kiv
