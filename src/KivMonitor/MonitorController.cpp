#include "KivMonitor/MonitorController.h"

#include <algorithm>
#include <charconv>

#include "KivMonitor/KivMonitorConstants.h"
#include "KivMonitor/StartKivFlag.h"
#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

using namespace std::chrono_literals;

constexpr double kRequestTimeout = 30, kInstallTimeout = 600;
constexpr std::chrono::seconds kPauseBetweenAttempts = 3s, kLongConnection = 300s,
                               kPauseBetweenRefusedNotifications = 8h;
constexpr std::string_view kBusyImages[] = {"MonitorBusy4", "MonitorBusy3", "MonitorBusy2", "MonitorBusy1",
                                            "Monitor",      "MonitorBusy1", "MonitorBusy2", "MonitorBusy3"};

std::string defaultPauseMinutesPath() {
  return KivMonitorConstants::shared().kivApplicationSupportDir + "/defaultPauseMinutes";
}

int64_t readDefaultPauseMinutes() {
  const Bytes text = contentsOfFile(defaultPauseMinutesPath()).value_or(Bytes());
  int64_t minutes = 0;
  std::from_chars(textOf(text).data(), textOf(text).data() + text.size(), minutes);
  return minutes < 1 ? 120 : minutes;
}

Result<> writeDefaultPauseMinutes(int64_t minutes) {
  TRY(ensureParentPathExists(defaultPauseMinutesPath()));
  return writeAtomically(defaultPauseMinutesPath(), bytesOf(std::to_string(minutes)), 0644);
}

// A value that a client can do without.
template <class T>
std::optional<T> optional(std::string_view what, Result<T> answer) {
  if (answer) return std::move(*answer);
  LOG_ERROR("error getting {}: {}", what, answer.error());
  return {};
}

std::string identifierOf(const BackupPlan& plan) {
  return fmt::format("{}:{}", plan.storageLocationDbId.value_or(0), plan.planUUID);
}

std::string titleOf(const BackupPlan& plan) {
  return "Kiv: " + plan.name.value_or("");
}

}  // namespace

MonitorController::MonitorController(MonitorDesktop desktop, Surroundings surroundings)
    : desktop_(std::move(desktop)),
      surroundings_(std::move(surroundings)),
      clientUUID_(stringWithRandomUUID()),
      defaultPauseMinutes_(readDefaultPauseMinutes()) {}

void MonitorController::start() {
  if (StartKivFlag::exists()) {
    if (const auto removed = StartKivFlag::remove())
      desktop_.openKiv();
    else
      LOG_ERROR("failed to delete start-kiv flag: {}", removed.error());
  }
  connectToAgent();
  // An agent that doesn't answer must not hide the icon for long.
  surroundings_.after(3s, [this] {
    if (!hidesIcon_) hidesIcon_ = false;
    update();
  });
}

// --- Requests ---

// Runs the request on the queue for requests, and then `answer` on the controller's own.
template <class Request, class Answer>
void MonitorController::ask(Request request, Answer answer) {
  surroundings_.requests.post([this, request = std::move(request), answer = std::move(answer)] {
    using Reply = decltype(request(*api_));
    Reply reply = api_ ? request(*api_) : Reply(fail(KivAgentAPI::errorDomain, -1, "no key for the agent"));
    surroundings_.queue.post([answer, reply = std::move(reply)] { answer(reply); });
  });
}

// Chooses the client for the present password. Each password's key is derived only once.
Result<APIAuthenticator> MonitorController::renewClient(bool ignoresKeychain) {
  std::string password(settings::kDefaultAppPassword);
  if (!ignoresKeychain) {
    const auto stored = enteredPassword_ ? Result<std::string>(*enteredPassword_) : desktop_.appPassword();
    const std::string problem = stored || stored.error().isNotFound() ? "" : stored.error().description();
    if (problem != std::exchange(keychainProblem_, problem) && !problem.empty())
      LOG_ERROR("error reading keychain: {}", stored.error());
    password = stored.value_or(password);
  }
  auto client = clients_.find(password);
  if (client == clients_.end()) {
    auto api = TRY(KivAgentAPI::create(clientUUID_, password, surroundings_.agent));
    api.setTimeout(kRequestTimeout);
    api.setDelegate(this, &surroundings_.queue);
    client = clients_.emplace(password, std::move(api)).first;
  }
  api_ = &client->second;
  return api_->authenticator();
}

// --- Connection ---

void MonitorController::connectToAgent() {
  surroundings_.disconnect();
  isLoaded_ = false;
  attemptDate_ = surroundings_.now();
  surroundings_.requests.post([this, attempt = ++attempt_, ignoresKeychain = ignoresKeychain_] {
    const auto key = renewClient(ignoresKeychain);
    surroundings_.queue.post([this, attempt, key] {
      if (attempt != attempt_) return;
      if (key)
        surroundings_.connect(*key);
      else
        agentSocketConnectDidFail(key.error());
    });
  });
}

void MonitorController::connectLater() {
  surroundings_.after(kPauseBetweenAttempts, [this, attempt = ++attempt_] {
    if (attempt == attempt_) connectToAgent();
  });
}

void MonitorController::agentSocketDidConnect() {
  connectDate_ = surroundings_.now();
  isLoading_ = false;
  everyTenSeconds();
}

void MonitorController::agentSocketConnectDidFail(const Error& error) {
  ++connectFailureCount_;
  if (error.isErrorWithDomain(AgentSocket::errorDomain, code::kRefused))
    keyWasRefused();
  else
    showNothingBut("Kiv's agent is not running");

  const Date now = surroundings_.now();
  if (connectFailureCount_ > 10 && error.isErrorWithDomain(kPosixErrorDomain, posix::kECONNREFUSED) &&
      (!refusedNotificationDate_ || *refusedNotificationDate_ < now - kPauseBetweenRefusedNotifications)) {
    refusedNotificationDate_ = now;
    std::string body = "Cannot connect to Kiv Agent.";
    if (!settings::kSupportAddress.empty())
      body += fmt::format(" Please write to {} if you need assistance.", settings::kSupportAddress);
    notify({.identifier = "ECONNREFUSED", .title = "Kiv Agent", .body = body, .icon = "MonitorWarning"});
  }
  connectLater();
}

void MonitorController::agentSocketDidDisconnect(bool) {
  isLoaded_ = false;
  if (surroundings_.now() - connectDate_ > kLongConnection)
    connectToAgent();
  else
    connectLater();
  update();
}

// Pauses between attempts: otherwise the monitor would connect again and again while the push channel accepts a key
// that the requests don't.
void MonitorController::kivAgentAPIAuthenticationDidFail(const Error&) {
  surroundings_.disconnect();
  isLoaded_ = false;
  keyWasRefused();
  if (surroundings_.now() - attemptDate_ >= kPauseBetweenAttempts)
    connectToAgent();
  else
    connectLater();
}

void MonitorController::keyWasRefused() {
  ignoresKeychain_ = !ignoresKeychain_;  // the agent may no longer use the password in the keychain
  if (surroundings_.agent.clientKeyExistsButIsUnreadable())
    showNothingBut("Only administrators can see backups until an app password is set");
  else
    showNothingBut("Enter App Password…", true);
}

void MonitorController::showNothingBut(std::string line, bool asksForAppPassword) {
  entries_.clear();
  line_ = std::move(line);
  lineAsksForAppPassword_ = asksForAppPassword;
  if (!hidesIcon_) hidesIcon_ = false;
  update();
}

// Repeats itself as long as the connection lasts.
void MonitorController::everyTenSeconds() {
  if (isLoaded_)
    askResumeDate();
  else if (!isLoading_)
    load();
  sendWiFiSSID();
  // The ten seconds begin after the last answer: else requests would queue up at a busy agent, and commands wait behind
  // them.
  surroundings_.requests.post([this, attempt = attempt_] {
    surroundings_.queue.post([this, attempt] {
      surroundings_.after(10s, [this, attempt] {
        if (attempt == attempt_) everyTenSeconds();
      });
    });
  });
}

// --- What the agent knows ---

struct MonitorController::Snapshot {
  std::vector<BackupPlan> plans;
  std::vector<Activity> activities;
  std::optional<int32_t> logLevel;
  std::optional<std::optional<Date>> resumeDate;
  std::optional<std::optional<bool>> hidesIcon, animatesWhenBusy, suppressesNotifications;
};

Result<MonitorController::Snapshot> MonitorController::snapshot(const KivAgentAPI& api) {
  Snapshot snapshot;
  snapshot.plans = TRY(api.allBackupPlans());
  snapshot.activities = TRY(api.latestBackupActivities());
  snapshot.logLevel = optional("log level", api.logLevel());
  snapshot.resumeDate = optional("resume date", api.resumeDate());
  snapshot.hidesIcon = optional("hideMenubarIcon", api.hideMenubarIcon());
  snapshot.animatesWhenBusy = optional("animateMenubarIcon", api.animateMenubarIcon());
  snapshot.suppressesNotifications = optional("suppressAllUserNotifications", api.suppressAllUserNotifications());
  return snapshot;
}

void MonitorController::load() {
  isLoading_ = true;
  changes_.clear();  // the answer will include them
  ask(snapshot, [this, attempt = attempt_](const Result<Snapshot>& snapshot) {
    if (attempt != attempt_) return;
    isLoading_ = false;
    if (snapshot) return take(*snapshot);
    LOG_ERROR("error getting backup plans: {}", snapshot.error());
    showNothingBut(snapshot.error().description());
  });
}

void MonitorController::take(const Snapshot& snapshot) {
  connectFailureCount_ = 0;  // not before: an agent that fails to start takes connections, too, but soon ends
  entries_.clear();
  for (const BackupPlan& plan : snapshot.plans)
    if (plan.active) entries_.push_back({.plan = plan});
  for (const Activity& activity : snapshot.activities) {
    const auto planDbId = [](const PlanEntry& entry) { return entry.plan.planDbId; };
    const auto entry = std::ranges::find(entries_, activity.backupPlanDbId, planDbId);
    if (entry != entries_.end()) entry->activity = activity;
  }
  for (const PlanEntry& entry : entries_) askNextBackup(entry);
  if (snapshot.logLevel) ZoLog::shared().setZoLogLevel(*snapshot.logLevel);
  if (snapshot.resumeDate) resumeDate_ = *snapshot.resumeDate;
  hidesIcon_ = snapshot.hidesIcon.value_or(false).value_or(false);
  animatesWhenBusy_ = snapshot.animatesWhenBusy.value_or(false).value_or(false);
  if (snapshot.suppressesNotifications) suppressesNotifications_ = snapshot.suppressesNotifications->value_or(false);
  line_ = "No backup plans yet";
  lineAsksForAppPassword_ = false;
  isLoaded_ = true;
  for (const auto& change : std::exchange(changes_, {})) change();
  update();
}

// Messages that come while the plans are being loaded may be older or newer than the plans. Applied afterwards in their
// order, the last one leaves everything right.
void MonitorController::whenLoaded(std::function<void()> change) {
  if (!isLoaded_) return changes_.push_back(std::move(change));
  change();
  update();
}

void MonitorController::activityDidUpdate(const Activity& activity) {
  if (activity.type != "backup") return;
  whenLoaded([this, activity] {
    for (PlanEntry& entry : entries_) {
      if (entry.plan.planDbId != activity.backupPlanDbId) continue;
      entry.activity = activity;
      if (!activity.finishedDate) continue;
      notifyOfEnd(entry);
      askNextBackup(entry);
    }
  });
}

void MonitorController::backupPlanWasModified(const BackupPlan& plan) {
  whenLoaded([this, plan] {
    PlanEntry* const entry = entryOf(plan);
    if (!entry) return;
    entry->plan = plan;
    if (plan.active)
      askNextBackup(*entry);
    else
      entries_.erase(entries_.begin() + (entry - entries_.data()));
  });
}

void MonitorController::backupPlanWasAdded(const BackupPlan& plan) {
  whenLoaded([this, plan] {
    if (PlanEntry* const entry = entryOf(plan))
      entry->plan = plan;
    else
      entries_.push_back({.plan = plan});
  });
}

PlanEntry* MonitorController::entryOf(const BackupPlan& plan) {
  const auto entry = std::ranges::find_if(entries_, [&](const PlanEntry& entry) {
    return entry.plan.planUUID == plan.planUUID && entry.plan.storageLocationDbId == plan.storageLocationDbId;
  });
  return entry == entries_.end() ? nullptr : &*entry;
}

void MonitorController::askNextBackup(const PlanEntry& entry) {
  if (!entry.activity || !entry.activity->finishedDate) return;  // only shown after a backup
  ask([plan = entry.plan](const KivAgentAPI& api) { return api.nextBackupTimeForBackupPlan(plan); },
      [this, plan = entry.plan](const Result<std::optional<Date>>& date) {
        PlanEntry* const entry = entryOf(plan);
        if (!date) LOG_ERROR("error getting backup times: {}", date.error());
        if (!date || !entry) return;
        entry->nextBackup = "Next backup: " + (*date ? localText(**date) : "none scheduled");
        update();
      });
}

void MonitorController::askResumeDate() {
  ask(std::mem_fn(&KivAgentAPI::resumeDate), [this](const Result<std::optional<Date>>& date) {
    if (!date) LOG_ERROR("error getting resume date: {}", date.error());
    resumeDate_ = date.value_or(resumeDate_);
    update();
  });
}

void MonitorController::hideMenubarIconDidChange(bool hide) {
  whenLoaded([this, hide] { hidesIcon_ = hide; });
}

void MonitorController::animateMenubarIconDidChange(bool animate) {
  whenLoaded([this, animate] { animatesWhenBusy_ = animate; });
}

void MonitorController::suppressAllUserNotificationsDidChange(bool suppress) {
  whenLoaded([this, suppress] { suppressesNotifications_ = suppress; });
}

void MonitorController::sendWiFiSSID() {
  surroundings_.requests.post([this] {
    const auto name = surroundings_.currentWiFiNetworkName();
    if (!name) LOG_DEBUG("can't read current WiFi SSID");
    const auto sent = name ? api_->sendWiFiSSID(name) : Result<>();
    if (!sent) LOG_ERROR("error sending WiFi SSID: {}", sent.error());
  });
}

// --- Notifications ---

void MonitorController::notifyOfEnd(const PlanEntry& entry) {
  const auto& [plan, activity, _] = entry;
  std::string body;
  if (plan.notifyOnError && activity->errorCount)
    body = fmt::format("Backup {} with {} error{}", activity->aborted ? "aborted" : "finished", activity->errorCount,
                       plural(activity->errorCount));
  else if (!plan.notifyOnSuccess || activity->errorCount)
    return;
  else if (!activity->aborted)
    body = "Backup finished successfully";
  else
    body = activity->abortReason.value_or("").empty() ? "Backup aborted" : *activity->abortReason;
  notify({.identifier = identifierOf(plan),
          .title = titleOf(plan),
          .body = body,
          .icon = activity->errorCount ? "MonitorWarning" : "Monitor"});
}

void MonitorController::noBackupsForDays(const BackupPlan& plan, uint64_t days) {
  whenLoaded([this, plan, days] {
    notify({.identifier = "noBackups " + identifierOf(plan),  // must not be replaced when a backup ends with errors
            .title = titleOf(plan),
            .body = fmt::format("No completed backups for {} day{}", days, plural(days)),
            .icon = "MonitorWarning"});
  });
}

void MonitorController::cacheUsageReportSendDidFail(const std::string& errorMessage) {
  whenLoaded([this, errorMessage] {
    notify({.identifier = "cacheUsageReportSendDidFail",
            .title = "Kiv",
            .body = "Your cache statistics couldn't be sent to Kiv Support." +
                    (errorMessage.empty() ? "" : " " + errorMessage)});
  });
}

void MonitorController::kiv7UpdateAvailable(const Json& update, bool showImmediate) {
  const std::string version = json::text(update, "updateVersion").value_or("");
  if (showImmediate) return desktop_.showUpdate(version);
  whenLoaded([this, version] {
    notify({.identifier = "appUpdateAvailable",
            .title = "Kiv update available",
            .body = fmt::format("Kiv version {} is available", version),
            .updateVersion = version});
  });
}

void MonitorController::notify(MonitorNotification notification) {
  LOG_DEBUG("{} notification: identifier={} title={} body={}", suppressesNotifications_ ? "suppressing" : "delivering",
            notification.identifier, notification.title, notification.body);
  if (!suppressesNotifications_) desktop_.notify(notification);
}

// --- Commands ---

void MonitorController::menuWillOpen() {
  if (isLoaded_) askResumeDate();
  update();  // a pause may have passed
}

void MonitorController::startBackup(int64_t planDbId) {
  ask([planDbId](const KivAgentAPI& api) { return api.startBackupPlan(planDbId); },
      [this](const Result<>& result) {
        if (!result) desktop_.alert(result.error());
      });
}

void MonitorController::stopBackup(int64_t planDbId) {
  ask([planDbId](const KivAgentAPI& api) { return api.stopBackupPlan(planDbId); },
      [this](const Result<>& result) {
        if (!result) desktop_.alert(result.error());
      });
}

void MonitorController::resumeBackups() {
  ask(std::mem_fn(&KivAgentAPI::resumeBackups), [this](const Result<>& result) {
    if (!result) return desktop_.alert(result.error());
    resumeDate_.reset();
    update();
  });
}

void MonitorController::pauseBackups(int64_t minutes, Done done) {
  const Date until = surroundings_.now() + std::chrono::minutes(minutes);
  ask([until](const KivAgentAPI& api) { return api.pauseBackups(until); },
      [this, until, minutes, done = std::move(done)](const Result<>& result) {
        if (result) {
          resumeDate_ = until;
          defaultPauseMinutes_ = minutes;
          if (const auto written = writeDefaultPauseMinutes(minutes); !written)
            LOG_ERROR("error storing the length of the pause: {}", written.error());
          update();
        }
        done(result);
      });
}

// A wrong password is not stored. A right one that the keychain doesn't take is good until the monitor ends.
void MonitorController::setAppPassword(const std::string& password, Done done) {
  surroundings_.requests.post([this, password, done = std::move(done)] {
    const auto accepted = [&]() -> Result<> {
      auto api = TRY(KivAgentAPI::create(clientUUID_, password, surroundings_.agent));
      api.setTimeout(kRequestTimeout);
      const auto login = api.execute({Route::login});
      if (login) return {};
      const bool isWrong = login.error().isErrorWithDomain(APICall::errorDomain, code::kWrongPassword);
      return fail(isWrong ? login.error().errorWithModifiedDescription("Wrong app password") : login.error());
    }();
    if (accepted) enteredPassword_ = password;
    surroundings_.queue.post([accepted, done] { done(accepted); });  // the dialog would hide a question of the keyring
    if (!accepted) return;
    const bool isStored = desktop_.setAppPassword(password).has_value();
    surroundings_.queue.post([this, isStored] {
      ignoresKeychain_ = false;
      connectToAgent();
      if (!isStored)
        desktop_.alert(Error(KivAgentAPI::errorDomain, -1,
                             "The app password is right, but your keyring didn't store it. Enter it again after the "
                             "next login."));
    });
  });
}

void MonitorController::skipUpdate(const std::string& version, Done done) {
  ask([version](const KivAgentAPI& api) { return api.skipAppUpdateVersion(version); }, std::move(done));
}

void MonitorController::installUpdate(Done done) {
  ask(
      [](KivAgentAPI& api) {
        if (const auto created = StartKivFlag::create(); !created)
          LOG_ERROR("failed to create start-kiv flag: {}", created.error());
        api.setTimeout(kInstallTimeout);
        const auto installed = api.installAppUpdate();
        api.setTimeout(kRequestTimeout);
        if (installed) return installed;
        LOG_ERROR("{}", installed.error());
        if (const auto removed = StartKivFlag::remove(); !removed)
          LOG_ERROR("failed to delete start-kiv flag: {}", removed.error());
        return installed;
      },
      std::move(done));
}

// --- Display ---

std::string_view MonitorController::icon() {
  if (!isLoaded_) return "Monitor";
  if (std::ranges::any_of(entries_, &PlanEntry::errorCount)) return "MonitorWarning";
  if (!animatesWhenBusy_ || std::ranges::none_of(entries_, &PlanEntry::isBusy)) return "Monitor";
  if (!std::exchange(frameIsDue_, true))
    surroundings_.after(700ms, [this] {
      frameIsDue_ = false;
      frame_ = (frame_ + 1) % std::size(kBusyImages);
      update();
    });
  return kBusyImages[frame_];
}

void MonitorController::update() {
  MonitorState state{.iconIsShown = hidesIcon_ == false,
                     .icon = icon(),
                     .canPause = isLoaded_,
                     .defaultPauseMinutes = defaultPauseMinutes_,
                     .line = entries_.empty() ? line_ : "",
                     .lineAsksForAppPassword = entries_.empty() && lineAsksForAppPassword_};
  if (resumeDate_ && *resumeDate_ > surroundings_.now())
    state.paused = "Backup activity paused until " + localText(*resumeDate_);
  for (const PlanEntry& entry : entries_) state.plans.push_back(entry.menuItem());
  if (state == shown_) return;
  shown_ = std::move(state);
  desktop_.show(shown_);
}

}  // namespace kiv
