#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "kivagent/run/AllowedNetworks.h"
#include "kivagent/run/PauseRules.h"
#include "kivagent/run/PreparedRun.h"
#include "kivagent/run/Run.h"

namespace kiv {

// One run of one backup plan, from its start to its end. The agent makes and owns it. Any thread may call; nothing here
// waits for the run but its destructor, which must not be called by a thread of the run.
class BackupRunner final {
 public:
  // What the environment refers to must outlive the run.
  BackupRunner(RunRequest request, const RunEnvironment& environment);

  bool start();                                     // false when the system allows no more threads
  void letClientsHearOfIt() { isHeardOf_ = true; }  // from now on, even if this run is a silent retry
  void stop(const std::string& reason) { run_.control.stop(reason); }
  void stopForGood(const std::string& reason) { run_.control.stopForGood(reason); }
  bool isStopping() const { return run_.control.stopRequested(); }
  void restart() { run_.control.restart(); }
  void setManualResumeDate(std::optional<Date> date);  // the user pauses backups until then
  // Stops the run if it writes to the volume, or if it has still to read it and the volume is not one user's. But
  // automounted volumes come back by themselves.
  void volumeWillOrDidUnmount(const Volume& volume);

  const BackupPlan& plan() const { return run_.request.plan; }
  Activity activity() const;

 private:
  void work();  // the whole thread
  void report(const std::stop_token& end);
  bool updatePause();  // whether the user or the plan wants a pause

  void runPlan();
  void doRunPlan();
  std::unique_ptr<BackupSetLocks::Lease> waitForStart();
  void checkFullDiskAccess();
  bool reachStorageLocation();
  Result<> checkSnapshots();                                 // from time to time, however often it is called
  bool runScriptOf(const std::optional<std::string>& path);  // also true when there is none
  void saveVersion();
  void writeHeader();
  void removeCorruptIndex();
  void removeSnapshots();
  void handBackChanges();

  Run run_;
  const PauseRules pauseRules_;
  AllowedNetworks networks_;
  std::unique_ptr<PreparedRun> prepared_;  // changed only by the run's thread, while no worker runs
  FileChangeListener::Records records_;    // only the run's thread: the newest complete record of each folder
  bool everyFolderIsComplete_ = false;
  std::atomic<std::chrono::steady_clock::time_point> nextSnapshotCheck_{};

  std::atomic<bool> waitsForOtherJob_ = false, preventsSleep_ = false;
  std::atomic<bool> isHeardOf_ =
      run_.request.occasion != RunRequest::kRetry;  // whether clients and reports tell of this run
  mutable std::mutex mutex_;                        // guards the next five
  std::optional<StorageLocation> storageLocation_;  // once it is open
  // Of the folders, once they are open and until they have been read.
  std::vector<std::weak_ptr<const std::string>> mountPoints_;
  std::optional<Date> manualResumeDate_, finishedDate_;
  bool manualResumeDateChanged_ = false;
  std::condition_variable_any wakeReporter_;
  std::jthread thread_;  // last: it uses all the others
};

}  // namespace kiv
