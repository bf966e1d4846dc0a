#pragma once

#include <chrono>

#include "KivMonitor/PlanEntry.h"
#include "agentapi/AgentSocket.h"
#include "agentapi/KivAgentAPI.h"

namespace kiv {

// All decisions of the monitor: messages of the agent and commands of the person go in, a MonitorState comes out. Lives
// on `queue` and never waits: requests and calls of the keychain run on `requests`, one after another.
class MonitorController final : public AgentSocketListener, private KivAgentAPIDelegate {
 public:
  struct Surroundings {
    MainQueue& queue;
    MainQueue& requests;  // runs on a thread of its own, and ends before the controller
    AgentAPIConstants agent;
    std::function<void(const APIAuthenticator&)> connect;  // the push channel
    std::function<void()> disconnect;
    std::function<Date()> now;
    std::function<void(std::chrono::nanoseconds, std::function<void()>)> after;
    std::function<std::optional<std::string>()> currentWiFiNetworkName;
  };
  using Done = std::function<void(const Result<>&)>;

  MonitorController(MonitorDesktop desktop, Surroundings surroundings);
  void start();

  // The person's commands, as Monitor.h describes them.
  void menuWillOpen();
  void startBackup(int64_t planDbId);
  void stopBackup(int64_t planDbId);
  void resumeBackups();
  void pauseBackups(int64_t minutes, Done done);
  void setAppPassword(const std::string& password, Done done);
  void skipUpdate(const std::string& version, Done done);
  void installUpdate(Done done);

 private:
  void agentSocketDidConnect() override;
  void agentSocketConnectDidFail(const Error& error) override;
  void agentSocketDidDisconnect(bool authenticationRequired) override;
  void activityDidUpdate(const Activity& activity) override;
  void backupPlanWasModified(const BackupPlan& plan) override;
  void backupPlanWasAdded(const BackupPlan& plan) override;
  void noBackupsForDays(const BackupPlan& plan, uint64_t days) override;
  void cacheUsageReportSendDidFail(const std::string& errorMessage) override;
  void hideMenubarIconDidChange(bool hide) override;
  void animateMenubarIconDidChange(bool animate) override;
  void suppressAllUserNotificationsDidChange(bool suppress) override;
  void kiv7UpdateAvailable(const Json& update, bool showImmediate) override;
  void kivServerDidRequestWiFiSSID() override { sendWiFiSSID(); }
  void kivAgentAPIAuthenticationDidFail(const Error& error) override;

  struct Snapshot;
  static Result<Snapshot> snapshot(const KivAgentAPI& api);

  template <class Request, class Answer>
  void ask(Request request, Answer answer);
  Result<APIAuthenticator> renewClient(bool ignoresKeychain);

  void connectToAgent();
  void connectLater();
  void load();
  void take(const Snapshot& snapshot);
  void whenLoaded(std::function<void()> change);
  void everyTenSeconds();
  void askResumeDate();
  void askNextBackup(const PlanEntry& entry);
  void sendWiFiSSID();
  void showNothingBut(std::string line, bool asksForAppPassword = false);
  void keyWasRefused();

  PlanEntry* entryOf(const BackupPlan& plan);
  void notifyOfEnd(const PlanEntry& entry);
  void notify(MonitorNotification notification);
  void update();
  std::string_view icon();

  const MonitorDesktop desktop_;
  const Surroundings surroundings_;
  const std::string clientUUID_;

  // Used only on the queue `requests`:
  std::map<std::string, KivAgentAPI> clients_;  // by app password
  KivAgentAPI* api_ = nullptr;                  // the one in use
  std::optional<std::string> enteredPassword_;  // accepted by the agent, whether or not the keychain took it
  std::string keychainProblem_;                 // logged once, not every three seconds

  std::vector<PlanEntry> entries_;
  std::string line_ = "Connecting to Kiv's agent…";  // shown while there are no entries
  bool lineAsksForAppPassword_ = false;
  std::optional<Date> resumeDate_;
  int64_t defaultPauseMinutes_;
  std::optional<bool> hidesIcon_;  // absent: not yet known
  bool animatesWhenBusy_ = false;
  bool suppressesNotifications_ = false;

  uint64_t attempt_ = 0;  // to connect; answers that belong to an earlier attempt are ignored
  Date attemptDate_, connectDate_;
  uint64_t connectFailureCount_ = 0;
  bool ignoresKeychain_ = false;  // at the next attempt to connect
  std::optional<Date> refusedNotificationDate_;
  bool isLoading_ = false, isLoaded_ = false;
  std::vector<std::function<void()>> changes_;  // messages that came before the agent's plans were loaded

  size_t frame_ = 0;  // of the moving icon
  bool frameIsDue_ = false;
  MonitorState shown_;
};

}  // namespace kiv
