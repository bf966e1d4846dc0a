/*
 * Runs a real AgentSocket against a push server within the test. The socket lives on a queue with
 * a thread of its own, so the tests reach it through runAndWait(), while the listener collects
 * events under a mutex for the test's thread. Tests compare whole lists of events, so an event too
 * many fails them as well as a missing one.
 */
#include "agentapi/AgentSocket.h"

#include <gmock/gmock.h>

#include <condition_variable>

#include "agentapi/TestPushServer.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

using testing::ElementsAre;

// Writes down what it is told.
class Listener final : public AgentSocketListener {
 public:
  void agentSocketDidConnect() override { add("connected"); }
  void agentSocketConnectDidFail(const Error& error) override { add(fmt::format("failed {}", error.code())); }
  void agentSocketDidDisconnect(bool required) override { add(required ? "key changed" : "disconnected"); }
  void activityDidUpdate(const Activity& activity) override { add("activity " + activity.uuid); }
  void backupPlanWasAdded(const BackupPlan& plan) override { add("added " + plan.planUUID); }
  void noBackupsForDays(const BackupPlan& plan, uint64_t days) override {
    add(fmt::format("{} {} days", plan.planUUID, days));
  }
  void hideMenubarIconDidChange(bool hide) override { add(hide ? "hide" : "show"); }
  void kiv7UpdateAvailable(const Json& update, bool showImmediate) override {
    add(json::text(update, "updateVersion").value() + (showImmediate ? " now" : ""));
  }

  // Waits for the next so many events.
  std::vector<std::string> next(size_t count) {
    // Gives up after 20 seconds and returns what there is, so a missing event shows as a mismatch
    // and not as a hang. Events beyond the count are returned too, and the list starts afresh.
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, std::chrono::seconds(20), [&] { return events_.size() >= count; });
    return std::exchange(events_, {});
  }

 private:
  void add(std::string event) {
    const std::lock_guard lock(mutex_);
    events_.push_back(std::move(event));
    changed_.notify_all();
  }
  std::mutex mutex_;  // guards events_
  std::condition_variable changed_;
  std::vector<std::string> events_;
};

struct AgentSocketTest : testing::Test {
  ~AgentSocketTest() override {
    // The socket may be used on the queue only. Stopping the queue afterwards lets run() return,
    // without which the thread could not be joined.
    queue.runAndWait([&] { socket.disconnect(); });
    queue.stop();
  }
  void connect(int32_t port) {
    queue.runAndWait([&] { socket.connect(key, port); });
  }

  const APIAuthenticator key = *APIAuthenticator::withDerivedAppPassword(Bytes(64, 1));
  // The order of the members matters. The socket refers to the listener and the queue, so it comes
  // after them. The thread comes last: it starts when everything it uses exists, and it is joined
  // before any of that is destroyed.
  TestPushServer agent;
  Listener listener;
  MainQueue queue;
  AgentSocket socket{queue, listener};
  std::jthread thread{[this] { queue.run(); }};
};

TEST_F(AgentSocketTest, HandsOnWhatTheAgentTells) {
  connect(agent.port());
  connect(agent.port());  // does nothing: there is a connection
  EXPECT_THAT(listener.next(1), ElementsAre("connected"));

  const auto header = [request = agent.handshakes().at(0)](const char* name) { return std::string(request[name]); };
  EXPECT_EQ(header(apiheader::kClientUUID).size(), 36u);
  // Computed again from the date that was sent, as the agent would do it.
  EXPECT_EQ(header(apiheader::kHMAC), key.base64HMAC(header(apiheader::kDateSeconds)));
  EXPECT_EQ(header(apiheader::kSharedSecret), "");

  agent.push({{"command", "kivServerActivityDidUpdate"}, {"activity", {{"uuid", "A"}}}});
  agent.push({{"command", "kivServerBackupPlanWasAdded"}, {"backupPlan", {{"planUUID", "P"}}}}, false);
  // The flag is missing, which counts as false, hence "show" below.
  agent.push({{"command", "kivServerHideMenubarIconDidChange"}});
  agent.push({{"command", "kivServerFullDiskAccessWasRevoked"}});  // ignored, as are the next two
  agent.push("text");
  agent.push({{"command", 5}});
  // Is a known command, but this listener doesn't override its method, so no event follows.
  agent.push({{"command", "kivServerStorageLocationWasAdded"}});
  agent.push({{"command", "kivServerLogLevelDidChange"}, {"logLevel", 1}});
  agent.push({{"command", "kivServerBackupPlanNoBackupsForDays"}, {"backupPlan", {{"planUUID", "P"}}}, {"days", 5}});
  agent.push({{"command", "kivServerKiv7UpdateVersionAvailable"},
              {"updateJSON", {{"updateVersion", "8.1"}}},
              {"showImmediate", true}});
  // Ten messages make five events: three are ignored, one has no override and one sets the log
  // level.
  EXPECT_THAT(listener.next(5), ElementsAre("activity A", "added P", "show", "P 5 days", "8.1 now"));
  // Needs no waiting: messages are handled in order, and the events of two later ones have
  // arrived.
  EXPECT_EQ(ZoLog::shared().zoLogLevel(), 1);

  agent.close("authentication required");
  EXPECT_THAT(listener.next(1), ElementsAre("key changed"));
  // Works without disconnect(), because the socket forgot the connection before it told the
  // listener.
  connect(agent.port());
  EXPECT_THAT(listener.next(1), ElementsAre("connected"));
  agent.close("the agent is ending");
  EXPECT_THAT(listener.next(1), ElementsAre("disconnected"));
}

TEST_F(AgentSocketTest, SaysWhyThereIsNoConnection) {
  agent.refuses = true;
  connect(agent.port());
  EXPECT_THAT(listener.next(1), ElementsAre("failed -12"));
  // Nothing is expected to listen on port 1. That this second attempt happens at all shows that
  // the refused connection was forgotten.
  connect(1);
  EXPECT_THAT(listener.next(1), ElementsAre("failed 61"));
}

TEST_F(AgentSocketTest, ForgetsAConnectionAtOnce) {
  connect(agent.port());
  EXPECT_THAT(listener.next(1), ElementsAre("connected"));
  // The four calls are one task on the queue, so no connection gets to report between them. When
  // the coroutines go on, the last connection alone still has an owner.
  queue.runAndWait([&] {
    socket.disconnect();
    socket.connect(key, agent.port());
    socket.disconnect();
    socket.connect(key, agent.port());
  });
  // The listener hears nothing of the connections that were dropped.
  EXPECT_THAT(listener.next(1), ElementsAre("connected"));
  agent.push({{"command", "kivServerHideMenubarIconDidChange"}});
  // Also shows that no late "disconnected" of a dropped connection came in between.
  EXPECT_THAT(listener.next(1), ElementsAre("show"));
}

}  // namespace
}  // namespace kiv
