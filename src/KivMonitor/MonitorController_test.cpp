/*
 * Drives a MonitorController from the test's own thread, with a scripted agent behind it and a
 * clock that stands still between steps. Tests play the socket's part through `events` or give
 * commands to `controller`, then mostly call settle() or pass() so that both queues work off what
 * follows. What the controller does comes back through the callbacks, which keep the last state
 * shown and collect notifications, outcomes and attempts to connect. Between steps a test may
 * change what the agent answers and which password it accepts.
 */
#include "KivMonitor/MonitorController.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "KivMonitor/StartKivFlag.h"
#include "agentapi/TestAgent.h"

namespace kiv {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// The text must be valid JSON of the client form, since the results are dereferenced without a
// look at the error.
Activity activity(const char* text) {
  return Activity::fromJSON(*json::parse(text), Form::client);
}

BackupPlan plan(const char* text) {
  return BackupPlan::fromJSON(*json::parse(text), Form::client);
}

// A controller with a scripted agent, on a clock that only the test moves.
struct MonitorControllerTest : testing::Test {
  MonitorControllerTest() {
    // This already tries to connect, so each test begins with `connects` at 1.
    controller.start();
    settle();
  }
  ~MonitorControllerTest() override {
    // Lets run() return in the other thread. Without it, the join in the jthread's destructor
    // would wait for good.
    requests.stop();
    queue.stop();
  }

  // Runs both queues until nothing is left to do at this moment.
  void settle() {
    // Each round sends a marker through `requests`: once it has run, so has all that was posted
    // there before. Answers may come back to `queue` and their handlers may ask anew, so the
    // rounds go on until one finds nothing to run on `queue`.
    for (size_t count = 1; count;) {
      std::atomic<bool> answered = false;
      requests.post([&] { answered = true; });
      for (count = 0; !answered; std::this_thread::yield()) count += queue.context().poll();
      // Takes what arrived between the last poll and the marker.
      count += queue.context().poll();
    }
  }
  void pass(std::chrono::nanoseconds duration) {
    // Goes from timer to timer instead of straight to the end, so that each block sees the time at
    // which it was due, and timers it sets within the span run too. One due exactly at the end
    // still runs: for a timer of 3 s, pass(3s - 1ms) leaves it waiting and pass(1ms) runs it.
    for (const Date end = time + duration;;) {
      const auto next = timers.begin();
      if (next == timers.end() || next->first > end) {
        time = end;
        return;
      }
      time = next->first;
      const auto block = std::move(next->second);
      // Must leave the map, or the next round would find the same timer first again.
      timers.erase(next);
      block();
      settle();
    }
  }
  void connect() {
    events.agentSocketDidConnect();
    settle();
  }
  void tell(const char* text) {
    events.activityDidUpdate(activity(text));
    settle();
  }
  std::vector<std::string> titles() const {
    std::vector<std::string> titles;
    for (const auto& plan : state.plans) titles.push_back(plan.title);
    return titles;
  }
  size_t callsOf(Route route) const { return std::ranges::count(agent.calls, route, &APICall::route); }
  // Results of commands go into the same list as alerts, so a test can check their order as well.
  MonitorController::Done done() {
    return [this](const Result<>& result) { outcomes.push_back(result ? "done" : result.error().description()); };
  }

  // 1,000,000 s after the start of 1970 is January 12, 13:46:40 UTC, the day that PausesBackups
  // expects in its text.
  Date time{1'000'000s};
  // Sorted by the time they are due; timers due at the same time keep the order in which they were
  // set.
  std::multimap<Date, std::function<void()>> timers;
  // Routes without an entry are answered with "{}". Plan B is not active, so the tests expect only
  // "Home" in the menu.
  std::map<Route, std::string> replies{
      {Route::allBackupPlans, R"([{"id":1,"planUUID":"A","storageLocationId":9,"name":"Home","active":true,
                                   "notifyOnError":true,"notifyOnSuccess":true},
                                  {"id":2,"planUUID":"B","storageLocationId":9,"name":"Old","active":false}])"},
      {Route::latestBackupActivities, R"([{"type":"backup","backupPlanDbId":1,"finishedTime":5}])"},
      {Route::backupTimesForBackupPlan, "{}"},
      {Route::logLevel, R"({"logLevel":3})"},
      {Route::animateMenubarIcon, R"({"animateMenubarIcon":true})"}};
  // Goes before `replies` for the same route: a test breaks a route with an entry here and mends
  // it with clear().
  std::map<Route, Error> errors;

  MonitorState state;
  size_t connects = 0, disconnects = 0;
  bool kivWasOpened = false;
  std::vector<std::string> notifications, updates, outcomes;
  // While this is empty, reading fails with -2, as for a keychain without the item.
  std::string storedPassword;
  bool hasKeychain = true;

  TestAgent agent{[this](const APICall& call) -> Result<std::string> {
    if (const auto error = errors.find(call.route); error != errors.end()) return fail(error->second);
    const auto reply = replies.find(call.route);
    return reply == replies.end() ? "{}" : reply->second;
  }};
  MainQueue queue, requests;
  MonitorController controller{
      {.show = [this](const MonitorState& next) { state = next; },
       .notify = [this](const MonitorNotification& it) { notifications.push_back(it.title + "/" + it.body); },
       .alert = [this](const Error& error) { outcomes.push_back("alert " + error.description()); },
       .showUpdate = [this](const std::string& version) { updates.push_back(version); },
       .openKiv = [this] { kivWasOpened = true; },
       .quit = [] {},
       .appPassword = [this]() -> Result<std::string> {
         if (storedPassword.empty()) return fail("KeychainItemErrorDomain", -2, "none");
         return storedPassword;
       },
       .setAppPassword = [this](const std::string& password) -> Result<> {
         if (!hasKeychain) return fail("KeychainErrorDomain", -1, "none");
         storedPassword = password;
         return {};
       }},
      {.queue = queue,
       .requests = requests,
       .agent = agent.constants(),
       .connect = [this](const APIAuthenticator&) { ++connects; },
       .disconnect = [this] { ++disconnects; },
       .now = [this] { return time; },
       .after = [this](auto delay, auto block) { timers.emplace(time + delay, std::move(block)); },
       .currentWiFiNetworkName = [] { return std::optional<std::string>("Attic"); }}};
  AgentSocketListener& events = controller;
  // Declared last, so that it is destroyed and joined first, while the queue it runs still exists.
  std::jthread thread{[this] { requests.run(); }};
};

const Error kRefused(kPosixErrorDomain, posix::kECONNREFUSED, "refused");
// Makes the controller ask for the app password, unless the client key can't be read.
const Error kAccessDenied(AgentSocket::errorDomain, -12, "Access denied");

TEST_F(MonitorControllerTest, ShowsWhatTheAgentHas) {
  EXPECT_EQ(connects, 1);
  // One day after the start of 1970. Depending on the time zone that is January 1 or 2, so the
  // test compares no more than "1/".
  replies[Route::backupTimesForBackupPlan] = R"({"nextBackupTime":86400})";
  connect();
  EXPECT_TRUE(state.iconIsShown);
  EXPECT_EQ(state.line, "");
  EXPECT_THAT(titles(), ElementsAre("Home"));
  EXPECT_THAT(*state.plans[0].secondLine, testing::StartsWith("Next backup: 1/"));

  // Same UUID but another storage location: this is a different plan and must not rename "Home".
  events.backupPlanWasModified(plan(R"({"planUUID":"A","storageLocationId":8,"name":"Elsewhere"})"));
  events.backupPlanWasModified(plan(R"({"planUUID":"A","storageLocationId":9,"id":1,"name":"House","active":true})"));
  EXPECT_THAT(titles(), ElementsAre("House"));
  // Without "active" the modified plan leaves the menu, and the line takes the place of the empty
  // list.
  events.backupPlanWasModified(plan(R"({"planUUID":"A","storageLocationId":9,"id":1,"name":"House"})"));
  EXPECT_THAT(titles(), IsEmpty());
  EXPECT_EQ(state.line, "No backup plans yet");
}

TEST_F(MonitorControllerTest, HasAPlanOnceThatIsAddedMeanwhile) {
  // No settle() yet, so the events below come before the agent's answers are handled. Those
  // answers know plan A as "Home" and no plan C: the newer name must win, A must not appear twice,
  // and C must stay along with its error.
  events.agentSocketDidConnect();
  events.backupPlanWasAdded(plan(R"({"planUUID":"A","storageLocationId":9,"id":1,"name":"House"})"));
  events.backupPlanWasAdded(plan(R"({"planUUID":"C","storageLocationId":9,"id":3,"name":"New"})"));
  events.activityDidUpdate(activity(R"({"type":"backup","backupPlanDbId":3,"errorCount":1})"));
  settle();
  EXPECT_THAT(titles(), ElementsAre("House", "New (1 error)"));
}

TEST_F(MonitorControllerTest, DropsAnswersThatBelongToAnEarlierConnection) {
  events.agentSocketDidConnect();
  // The connection ends before the answers to its questions are handled, so they must not fill the
  // menu any more.
  events.agentSocketDidDisconnect(false);
  settle();
  EXPECT_THAT(titles(), IsEmpty());
  pass(3s);
  connect();
  EXPECT_THAT(titles(), ElementsAre("Home"));
  // Counts over one period of 10 s. If the timer of the first connection were still alive, there
  // would be two more calls instead of one.
  const auto count = callsOf(Route::sendWiFiSSID);
  pass(10s);
  EXPECT_EQ(callsOf(Route::sendWiFiSSID), count + 1);  // only one timer is left
}

TEST_F(MonitorControllerTest, SaysWhyThereIsNothingToShow) {
  events.agentSocketConnectDidFail(kRefused);
  EXPECT_EQ(state.line, "Kiv's agent is not running");

  events.agentSocketConnectDidFail(kAccessDenied);
  EXPECT_EQ(state.line, "Enter App Password…");
  EXPECT_TRUE(state.lineAsksForAppPassword);

  const std::string key = agent.constants().clientKeyPath;
  // The same error now gives another line, since without a readable client key a password isn't
  // what is missing.
  ASSERT_TRUE(writeAtomically(key, bytesOf("unreadable"), 0600));
  events.agentSocketConnectDidFail(kAccessDenied);
  EXPECT_EQ(state.line, "Only administrators can see backups until an app password is set");
  EXPECT_FALSE(state.lineAsksForAppPassword);
}

TEST_F(MonitorControllerTest, AsksAgainWhenTheAgentAnswersWithAnError) {
  errors.emplace(Route::allBackupPlans, Error("X", -1, "The database is damaged"));
  connect();
  EXPECT_EQ(state.line, "The database is damaged");
  errors.clear();
  // The connection stays up all the while, so the plans can only come from a repeated question.
  pass(10s);
  EXPECT_THAT(titles(), ElementsAre("Home"));
}

TEST_F(MonitorControllerTest, ConnectsAgain) {
  // How long the connection lasted, and the pause before the next attempt. After 299 s the
  // controller waits 3 s, after 301 s it connects at once.
  const std::pair<std::chrono::seconds, std::chrono::seconds> cases[] = {{299s, 3s}, {301s, 0s}};
  for (const auto& [duration, pause] : cases) {
    connect();
    pass(duration);
    const size_t before = connects;
    events.agentSocketDidDisconnect(false);
    settle();
    if (pause > 0s) {
      // Stops 1 ms short of the pause to show that the attempt doesn't come too early.
      pass(pause - 1ms);
      EXPECT_EQ(connects, before);
      pass(1ms);
    }
    EXPECT_EQ(connects, before + 1);
  }
}

TEST_F(MonitorControllerTest, TellsNowAndThenThatTheAgentCannotBeReached) {
  // Neither many refusals at one moment nor a denied access is worth a notification.
  for (int i = 0; i < 10; ++i) events.agentSocketConnectDidFail(kRefused);
  events.agentSocketConnectDidFail(kAccessDenied);
  EXPECT_THAT(notifications, IsEmpty());
  events.agentSocketConnectDidFail(kRefused);
  // Moves the clock without pass(), so no timers run and the controller sees just the failures
  // that the test sends.
  time += 8h;
  events.agentSocketConnectDidFail(kRefused);
  EXPECT_THAT(notifications, ElementsAre("Kiv Agent/Cannot connect to Kiv Agent."));
  time += 1s;
  events.agentSocketConnectDidFail(kRefused);
  EXPECT_EQ(notifications.size(), 2u);
}

TEST_F(MonitorControllerTest, PausesWhenOnlyTheRequestsAreRefused) {
  connect();
  pass(60s);
  const size_t before = connects;
  // The socket is connected, but from here on the question that an opened menu asks is refused.
  errors.emplace(Route::resumeDate, Error(APICall::errorDomain, -46, "Authentication failed"));
  controller.menuWillOpen();
  settle();
  EXPECT_EQ(connects, before + 1);
  EXPECT_TRUE(state.lineAsksForAppPassword);
  // The new connection is accepted and its request refused again. This time the next attempt has
  // to wait 3 s; otherwise the two would go round without a pause.
  connect();
  EXPECT_EQ(connects, before + 1);
  pass(3s);
  EXPECT_EQ(connects, before + 2);
}

TEST_F(MonitorControllerTest, TellsHowABackupEnded) {
  // notifyOnError, notifyOnSuccess, the end of the activity's JSON and the expected text, where ""
  // means no notification. With errors the first flag decides, even if the backup was aborted;
  // without errors the second one does, for an aborted backup too. A given reason takes the place
  // of "Backup aborted".
  const std::tuple<bool, bool, const char*, const char*> cases[] = {
      {true, true, R"("errorCount":1)", "Backup finished with 1 error"},
      {true, false, R"("errorCount":3,"aborted":true)", "Backup aborted with 3 errors"},
      {false, true, R"("errorCount":3)", ""},
      {true, false, R"("errorCount":0)", ""},
      {false, true, R"("errorCount":0)", "Backup finished successfully"},
      {false, true, R"("aborted":true,"abortReason":"")", "Backup aborted"},
      {false, true, R"("aborted":true,"abortReason":"Disk full")", "Disk full"},
  };
  connect();
  for (const auto& [onError, onSuccess, end, body] : cases) {
    BackupPlan changed = plan(R"({"planUUID":"A","storageLocationId":9,"id":1,"name":"Home","active":true})");
    changed.notifyOnError = onError;
    changed.notifyOnSuccess = onSuccess;
    events.backupPlanWasModified(changed);
    // Doubled braces come out as single ones, so the first case sends
    // {"type":"backup","backupPlanDbId":1,"finishedTime":7,"errorCount":1}.
    tell(fmt::format(R"({{"type":"backup","backupPlanDbId":1,"finishedTime":7,{}}})", end).c_str());
    const auto expected = *body ? std::vector{std::string("Kiv: Home/") + body} : std::vector<std::string>();
    // Empties the list as well, so that each case sees only its own notification.
    EXPECT_EQ(std::exchange(notifications, {}), expected) << end;
  }

  events.noBackupsForDays(plan(R"({"name":"Home"})"), 1);
  // Holds back the notification for 2 days below, so only the one for 1 day remains.
  events.suppressAllUserNotificationsDidChange(true);
  events.noBackupsForDays(plan(R"({"name":"Home"})"), 2);
  EXPECT_THAT(notifications, ElementsAre("Kiv: Home/No completed backups for 1 day"));
}

TEST_F(MonitorControllerTest, MovesTheIconWhileABackupRuns) {
  connect();
  EXPECT_EQ(state.icon, "Monitor");
  tell(R"({"type":"backup","backupPlanDbId":1})");
  std::string steps;
  // substr(7) cuts off "Monitor": "MonitorBusy4" gives "Busy4" and the plain icon gives "", hence
  // the two commas in a row. One step takes 700 ms, and after eight steps the icon is back where
  // it began.
  for (int i = 0; i < 9; ++i, pass(700ms)) steps += std::string(state.icon.substr(7)) + ",";
  EXPECT_EQ(steps, "Busy4,Busy3,Busy2,Busy1,,Busy1,Busy2,Busy3,Busy4,");

  events.animateMenubarIconDidChange(false);
  EXPECT_EQ(state.icon, "Monitor");
  // Errors of a restore don't change the icon, those of a backup do, even while it is still
  // running.
  tell(R"({"type":"restore","backupPlanDbId":1,"errorCount":1})");
  EXPECT_EQ(state.icon, "Monitor");
  tell(R"({"type":"backup","backupPlanDbId":1,"errorCount":1})");
  EXPECT_EQ(state.icon, "MonitorWarning");

  events.hideMenubarIconDidChange(true);
  EXPECT_FALSE(state.iconIsShown);
  events.hideMenubarIconDidChange(false);  // shows the present state at once
  EXPECT_TRUE(state.iconIsShown);
  EXPECT_EQ(state.icon, "MonitorWarning");
  // Without a connection the warning goes, too.
  events.agentSocketDidDisconnect(false);
  EXPECT_EQ(state.icon, "Monitor");
}

TEST_F(MonitorControllerTest, PausesBackups) {
  connect();
  EXPECT_EQ(state.defaultPauseMinutes, 120);
  // A refused pause must not be shown as if it had begun.
  errors.emplace(Route::pauseBackups, Error("X", -1, "no"));
  controller.pauseBackups(45, done());
  settle();
  EXPECT_EQ(state.paused, std::nullopt);
  errors.clear();
  controller.pauseBackups(45, done());
  settle();
  EXPECT_THAT(outcomes, ElementsAre("no", "done"));
  // The clock hasn't moved, so this is 1,000,000 + 45 * 60 = 1,002,700.
  EXPECT_EQ(agent.calls.back().parameters, Json({{"resumeDate", wholeSecondsSince1970(time + 45min)}}));
  EXPECT_THAT(state.paused.value_or(""), testing::StartsWith("Backup activity paused until 1/12/70"));
  // A second controller that never had the 45 minutes passed to it. It can offer them only if the
  // first one stored the choice outside itself.
  MonitorController later({.show = [this](const MonitorState& next) { state = next; }},
                          {.queue = queue, .requests = requests, .now = [this] { return time; }});
  later.menuWillOpen();
  EXPECT_EQ(state.defaultPauseMinutes, 45);

  controller.resumeBackups();
  settle();
  EXPECT_EQ(state.paused, std::nullopt);

  // Other clients pause backups, too.
  replies[Route::resumeDate] = fmt::format(R"({{"resumeDate":{}}})", wholeSecondsSince1970(time + 60s));
  controller.menuWillOpen();
  settle();
  EXPECT_TRUE(state.paused);
  pass(61s);
  // The resume date is now 1 s in the past. There is no settle() after this, so the menu is right
  // at once, without the agent's answer to this opening.
  controller.menuWillOpen();
  EXPECT_EQ(state.paused, std::nullopt);
}

TEST_F(MonitorControllerTest, TakesANewAppPassword) {
  const auto withoutPassword = agent.authenticator;
  agent.authenticator = *APIAuthenticator::withAppPassword("right");
  // The password is tried with the agent before it is stored: the wrong one leaves the keychain as
  // it was.
  controller.setAppPassword("wrong", done());
  settle();
  EXPECT_EQ(storedPassword, "");
  controller.setAppPassword("right", done());
  settle();
  EXPECT_THAT(outcomes, ElementsAre("Wrong app password", "done"));
  EXPECT_EQ(storedPassword, "right");
  // One attempt from start() and one for the right password; the wrong one caused none.
  EXPECT_EQ(connects, 2);
  connect();
  EXPECT_THAT(titles(), ElementsAre("Home"));

  // When the agent has no password any more, the old one must not stand in the way.
  agent.authenticator = withoutPassword;
  // The keychain was last given "right", which the agent no longer accepts. The denial has to make
  // the next attempt, 3 s later, do without it.
  events.agentSocketConnectDidFail(kAccessDenied);
  pass(3s);
  connect();
  EXPECT_THAT(titles(), ElementsAre("Home"));
}

TEST_F(MonitorControllerTest, UsesAnAppPasswordThatTheKeychainDoesNotTake) {
  agent.authenticator = *APIAuthenticator::withAppPassword("right");
  hasKeychain = false;
  // Stays in the keychain, as the new password can't replace it there.
  storedPassword = "old";
  controller.setAppPassword("right", done());
  settle();
  // The command itself succeeds, and an alert then says that the password won't last.
  EXPECT_THAT(outcomes, ElementsAre("done", testing::HasSubstr("Enter it again after the next login")));
  // Twice, because the entered password must also serve later connections and not give way to
  // "old".
  for (int times = 0; times < 2; times++) {
    EXPECT_FALSE(state.canPause);
    connect();
    EXPECT_TRUE(state.canPause);
    EXPECT_THAT(titles(), ElementsAre("Home"));
    events.agentSocketDidDisconnect(false);
    pass(3s);
  }
}

TEST_F(MonitorControllerTest, OffersUpdates) {
  connect();
  // The flag decides between a notification (false) and the update window at once (true).
  events.kiv7UpdateAvailable({{"updateVersion", "8.1"}}, false);
  EXPECT_THAT(notifications, ElementsAre("Kiv update available/Kiv version 8.1 is available"));
  events.kiv7UpdateAvailable({{"updateVersion", "8.1"}}, true);
  EXPECT_THAT(updates, ElementsAre("8.1"));

  errors.emplace(Route::installAppUpdate, Error("X", -1, "no"));
  controller.installUpdate(done());
  settle();
  // A failed installation must leave no flag behind, or the next start would open Kiv for no
  // reason.
  EXPECT_FALSE(StartKivFlag::exists());
  errors.clear();
  controller.installUpdate(done());
  settle();
  EXPECT_TRUE(StartKivFlag::exists());
  EXPECT_THAT(outcomes, ElementsAre("no", "done"));

  // Finds the flag, opens Kiv and removes the flag, so that a further start doesn't open it again.
  controller.start();  // as the new program does
  EXPECT_TRUE(kivWasOpened);
  EXPECT_FALSE(StartKivFlag::exists());
}

}  // namespace
}  // namespace kiv
