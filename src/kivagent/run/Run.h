#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "core/base/ServiceSettings.h"
#include "core/http/ConnectionSleeper.h"
#include "kivagent/activity/ActivityLogger.h"
#include "kivagent/activity/BackupSetLocks.h"
#include "kivagent/activity/KivServerDelegate.h"
#include "kivagent/activity/RecordsInUse.h"
#include "kivagent/run/ChangedDirSet.h"
#include "kivagent/run/DatalessFileEvictor.h"
#include "kivagent/run/FileChangeListener.h"
#include "kivagent/run/RunControl.h"
#include "kivagent/run/RunErrors.h"
#include "kivagent/run/RunHost.h"
#include "kivagent/run/RunProgress.h"
#include "kivagent/settings/PlanLasts.h"
#include "kivagent/source/KivReaderExecutor.h"
#include "kivagent/source/Source.h"
#include "kivagent/volumes/VolumeManager.h"
#include "platform/NameCache.h"
#include "storage/ItemFSRegistry.h"

// How a run is put together:
//
//   BackupRunner         its thread, and what the agent sees of it
//   Run                  what all its parts share: control, progress, errors, log
//   PreparedRun          what prepareRun() opens and reads: storage location, keys, index, writer, folders
//   backUp()             the workers, which walk the folders, in windows with a checkpoint at the end of each
//     makeRoom()           at first, if the storage location is nearly full: removes what the plan doesn't keep
//     TreeBackupItem       a directory: taken over from the last complete backup if FileChangeListener knows of no
//                          change in it or further down, else listed
//     NodeBackupItem       a file: taken over if its times, size and inode are the same, else read and stored
//     finishFolder()       the record of a folder that is done
//   thinAndCleanUp()     removes what the plan doesn't keep
//
// What happens when something goes away meanwhile:
//
//   the disk of a folder, or of the backup set   BackupRunner::volumeWillOrDidUnmount() breaks the run off
//   a disk that is mounted inside a folder       its files stay as they were in the last backup (TreeBackupItem)
//   the network, or the server                   after some tries, treatmentOfError() decides whether the run is broken
//                                                off, or goes on without the file in hand
//
// After a backup was broken off, the agent tries it again each hour while the schedule says that it is due. It goes on
// from the last checkpoint.
namespace kiv {

// What the agent lends to every run.
struct RunEnvironment {
  StorageServices storage;
  VolumeManager& volumes;
  FileChangeListener& fileChanges;
  PlanLastsStore& lasts;
  BackupSetLocks& locks;
  const RecordsInUse& recordsInUse;
  Kiv5CacheJobManager& kiv5Indexes;
  ActivityErrorStore& activityErrors;
  RunServices& services;
  KivServerDelegate& delegate;
  RunHost& host;
  ServiceSettings serviceSettings = {};
  // Opens the source for a local folder. Absent: the file system is read.
  std::function<std::unique_ptr<Source>(const std::string& path)> openSource = {};
  std::string readerProgram = KivReaderExecutor::standardProgram();
  std::string evicterProgram = DatalessHelperLauncher::standardProgram();
};

struct RunRequest {
  enum Mode {
    kBackup,
    kValidate,       // a backup that also reads every file and looks whether all data are at the storage location
    kRetentionOnly,  // thins old backups and enforces the budget
    kCleanupOnly     // removes data that no backup needs
  };
  enum Occasion {
    kFirstTry,
    kRestart,  // the plan was changed during the last run: everything counts as changed
    kRetry     // the last run was broken off; nobody hears of this one until the storage location is back
  };

  BackupPlan plan;
  StorageLocation storageLocation;
  Activity activity;  // as the agent has stored it
  Mode mode = kBackup;
  Occasion occasion = kFirstTry;
  bool isReported = false;      // errors broke off an earlier try today, and one e-mail a day tells enough
  double cpuUsageFactor = 0.9;  // the agent's setting
  std::chrono::nanoseconds firstCheckpoint = std::chrono::seconds(60);

  bool backsUp() const { return mode == kBackup || mode == kValidate; }
};

struct Run {
  Run(RunRequest request, const RunEnvironment& environment)
      : request(std::move(request)),
        environment(environment),
        log(ActivityLogger::kBackup, this->request.plan.planUUID, this->request.activity.createdDate.value_or(now()),
            this->request.activity.uuid),
        errors(*this) {}

  bool validates() const { return progress.validating; }  // known after chooseValidation()
  int64_t planDbId() const { return request.plan.planDbId.value_or(0); }
  int64_t storageLocationDbId() const { return request.storageLocation.dbId.value_or(0); }

  const RunRequest request;
  const RunEnvironment environment;
  const Date startDate = now();  // before anything is read, and before snapshots are taken
  RunControl control;
  RunProgress progress;
  ActivityLogger log;
  RunErrors errors;
  ConnectionSleeper sleeper;          // of all uploads, which share the plan's limit
  bool isFirstSessionOfPlan = false;  // on this computer
  bool lastSessionWasBrokenOff = false;
  bool isAfterAYear = false;  // since the last session here, or the clock is ahead; only set if this run backs up
  ChangedDirSet changes;      // since the plan's last run; complete before the workers start
  NameCache names;
  DatalessFileEvictor evictor{environment.evicterProgram};
};

}  // namespace kiv
