#include "agentapi/KivAgentAPI.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "agentapi/TestAgent.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::Pair;

KivAgentAPI client(const TestAgent& agent, std::string_view appPassword = settings::kDefaultAppPassword) {
  return *KivAgentAPI::create("CLIENT", appPassword, agent.constants());
}

AgentAPIConstants constantsOf(const TestHTTPServer& server) {
  return {.agentRequestPort = std::stoi(server.url("").substr(17))};
}

TEST(KivAgentAPITest, SpeaksWithTheAgent) {
  // Whatever the environment says, the shared secret must not go to a proxy.
  ::setenv("http_proxy", "http://127.0.0.1:1", 1);
  TestAgent agent([](const APICall& call) -> Result<std::string> {
    if (call.route == Route::allBackupPlans) return R"([{"id":3,"planUUID":"P"},{"id":1}])";
    if (call.route == Route::activityLog) return "caf\xe9";
    return "";
  });
  const KivAgentAPI api = client(agent);
  const auto plans = api.allBackupPlans();
  ASSERT_TRUE(plans) << plans.error().description();
  ASSERT_EQ(plans->size(), 2u);
  EXPECT_EQ(plans->at(0).planDbId, 3);
  EXPECT_EQ(plans->at(0).planUUID, "P");
  EXPECT_EQ(api.activityLogForUUID("A"), "caf\uFFFD");
  EXPECT_TRUE(api.stopBackupPlan(3));
  EXPECT_EQ(agent.calls.back().parameters, Json({{"backupPlanId", 3}}));
  ::unsetenv("http_proxy");
}

TEST(KivAgentAPITest, KnowsWhatTheMonitorAsks) {
  std::string reply;
  TestAgent agent([&](const APICall&) { return reply; });
  const KivAgentAPI api = client(agent);
  reply = R"({"logLevel":4,"resumeDate":60,"nextBackupTime":90,"hideMenubarIcon":true})";
  EXPECT_EQ(api.logLevel(), 4);
  EXPECT_EQ(api.resumeDate(), Date(std::chrono::seconds(60)));
  EXPECT_EQ(api.nextBackupTimeForBackupPlan({.planUUID = "P"}), Date(std::chrono::seconds(90)));
  EXPECT_EQ(json::text(agent.calls.back().parameters, "planUUID"), "P");
  EXPECT_EQ(api.hideMenubarIcon(), true);
  EXPECT_TRUE(api.sendWiFiSSID("Attic"));
  EXPECT_EQ(agent.calls.back().parameters, Json({{"wiFiSSID", "Attic"}}));
  reply = "{}";
  EXPECT_EQ(api.logLevel().error().description(), "missing logLevel in response");
  EXPECT_EQ(api.resumeDate(), std::nullopt);
  EXPECT_EQ(api.hideMenubarIcon(), std::nullopt);
  reply = "";
  EXPECT_TRUE(api.skipAppUpdateVersion("8.1"));
  EXPECT_EQ(agent.calls.back().parameters, Json({{"updateVersion", "8.1"}}));
}

TEST(KivAgentAPITest, HasTheIndexOfAnEarlierTreeFetched) {
  using enum Route;
  using Answer = std::pair<Route, Result<std::string>>;
  const auto no = [](int64_t code) { return fail("X", code, "no"); };
  const std::string directory = R"({"mode":5,"nodes":{},"missingNodes":{}})",
                    busy = R"({"finished":false,"message":"1 of 2"})", finished = R"({"finished":true})";
  const std::pair<std::vector<Answer>, int64_t> cases[] = {
      // the requests that the agent gets, with its answers; the code of the resulting error
      {{{kiv5Tree, directory}}, 0},
      {{{kiv5Tree, no(-1)}}, -1},
      {{{kiv5Tree, no(-2)}, {startCachingTreeIndexes, no(-5)}}, -5},
      {{{kiv5Tree, no(-2)}, {startCachingTreeIndexes, ""}, {treeIndexCachingStatus, no(-7)}}, -7},
      {{{kiv5Tree, no(-2)},
        {startCachingTreeIndexes, ""},
        {treeIndexCachingStatus, busy},
        {treeIndexCachingStatus, finished},
        {kiv5Tree, directory}},
       0},
      {{{kiv5Tree, no(-2)}, {startCachingTreeIndexes, ""}, {treeIndexCachingStatus, no(-2)}, {kiv5Tree, no(-2)}}, -2},
  };
  for (const auto& [answers, code] : cases) {
    TestAgent agent([&](const APICall& call) -> Result<std::string> {
      EXPECT_EQ(call.parameters.contains("encryptionPassword"), call.route != treeIndexCachingStatus);
      const auto& [route, answer] = answers.at(agent.calls.size() - 1);
      EXPECT_EQ(call.route, route);
      return answer;
    });
    const auto read = client(agent).kiv5TreeForBlobKey({}, "P", "B", 3, "secret", std::chrono::milliseconds(1));
    EXPECT_EQ(read ? 0 : read.error().code(), code);
    EXPECT_EQ(read ? read->mode : 5, 5);
    EXPECT_EQ(agent.calls.size(), answers.size());
  }
}

TEST(KivAgentAPITest, GivesUpAfterItsTimeout) {
  std::atomic<bool> isOver = false;
  TestAgent agent([&](const APICall&) {
    while (!isOver) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return "";
  });
  KivAgentAPI api = client(agent);
  api.setTimeout(1);
  EXPECT_EQ(api.execute({Route::login}).error().code(), -1001);
  isOver = true;
}

TEST(KivAgentAPITest, SendsNothingButWhatIsAgreed) {
  TestHTTPServer server([](const TestHTTPRequest&) { return TestHTTPResponse{.status = 204, .headers = {}}; });
  const auto api = *KivAgentAPI::create("CLIENT", "secret", constantsOf(server));
  const auto key = *APIAuthenticator::withAppPassword("secret");

  EXPECT_EQ(api.execute({Route::resumeBackups}).error().description(), "agent error");
  EXPECT_FALSE(api.execute({Route::allActivities, {{"limit", 5}}}));
  const auto requests = server.requests();
  ASSERT_EQ(requests.size(), 2u);
  for (const auto& [method, path, query, headers, body, _] : requests) {
    const std::string date = headers.at("X-Kiv-Date-Seconds");
    EXPECT_NEAR(std::stod(date), secondsSince1970(now()), 60);
    HTTPHeaders expected{{"Accept", "*/*"},
                         {"Host", server.url("").substr(7)},
                         {"X-Kiv-ClientUUID", "CLIENT"},
                         {"X-Kiv-Date-Seconds", date},
                         {"X-Kiv-HMAC", key.base64HMAC(date, bytesOf(body))},
                         {"X-Kiv-Shared-Secret", std::string(settings::kApiSharedSecret)}};
    if (method == "POST") expected["Content-Length"] = "32";
    EXPECT_EQ(headers, expected);
  }
  EXPECT_EQ(textOf(*key.decrypt(bytesOf(requests[0].body))), "{}");
  EXPECT_EQ(requests[1].path + "?" + requests[1].query, "/api/v1/activities/all?limit=5");
}

TEST(KivAgentAPITest, TrustsNoReplyThatTheAgentDidNotSign) {
  const auto key = *APIAuthenticator::withAppPassword("secret");
  const std::string body = key.encrypt("{}");
  const std::string hmac = key.base64HMAC("5", bytesOf(body));
  const struct {
    TestHTTPResponse response;
    std::string description;  // empty: accepted
  } cases[] = {
      {{.body = body, .headers = {{"X-Kiv-Date-Seconds", "5"}, {"X-Kiv-HMAC", hmac}}}, ""},
      {{.body = body, .headers = {{"X-Kiv-Date-Seconds", "6"}, {"X-Kiv-HMAC", hmac}}},
       "HMAC of agent response doesn't match expected"},
      {{.body = body, .headers = {{"X-Kiv-Date-Seconds", "5"}}}, "HMAC of agent response doesn't match expected"},
      {{.body = body, .headers = {}}, "HMAC of agent response doesn't match expected"},
      {{.headers = {{"X-Kiv-Date-Seconds", "5"}, {"X-Kiv-HMAC", key.base64HMAC("5")}}},
       "decrypt request body: error -1"},
      {{.status = 500, .body = "<html>", .headers = {}}, "agent error"},
      {{.status = 302, .headers = {{"Location", "/elsewhere"}}}, "agent error"},
  };
  size_t index = 0;
  TestHTTPServer server([&](const TestHTTPRequest&) { return cases[index].response; });
  const auto api = *KivAgentAPI::create("CLIENT", "secret", constantsOf(server));
  for (; index < std::size(cases); ++index) {
    const auto reply = api.executeJSON({Route::stats});
    EXPECT_EQ(reply ? "" : reply.error().description(), cases[index].description) << index;
  }
  EXPECT_EQ(server.requests().size(), std::size(cases));  // no redirect was followed
}

TEST(KivAgentAPITest, TellsItsOwnerOnTheMainQueueThatTheKeyIsRefused) {
  struct Owner final : KivAgentAPIDelegate {
    MainQueue mainQueue;
    std::vector<std::pair<int64_t, bool>> calls;
    void kivAgentAPIAuthenticationDidFail(const Error& error) override {
      calls.emplace_back(error.code(), mainQueue.isCurrent());
    }
  } owner;
  TestAgent agent([](const APICall&) { return fail("KivServerAPIErrorDomain", -46, "another -46"); });
  KivAgentAPI api = client(agent);
  api.setDelegate(&owner, &owner.mainQueue);
  std::jthread worker([&] {
    EXPECT_EQ(api.execute({Route::login}).error().description(), "another -46");
    agent.authenticator = *APIAuthenticator::withDerivedAppPassword(Bytes(64));
    EXPECT_EQ(api.execute({Route::login}).error().description(), "Authentication failed");
    owner.mainQueue.stop();
  });
  owner.mainQueue.run();
  EXPECT_THAT(owner.calls, ElementsAre(Pair(-46, true)));
}

TEST(KivAgentAPITest, GoesOnWithANewPassword) {
  TestAgent agent([&](const APICall& call) -> Result<std::string> {
    if (const auto password = json::text(call.parameters, "newPassword"))
      agent.authenticator = *APIAuthenticator::withAppPassword(*password);
    return "";
  });
  KivAgentAPI api = client(agent);
  ASSERT_TRUE(api.setAppPassword("new"));
  EXPECT_TRUE(api.execute({Route::login}));
  EXPECT_FALSE(client(agent).execute({Route::login}));
}

TEST(KivAgentAPITest, SendsNoSecretsUnderAKeyThatEverybodyKnows) {
  TestAgent agent([](const APICall&) { return ""; });
  std::filesystem::remove(agent.constants().clientKeyPath);
  for (const std::string_view password : {settings::kDefaultAppPassword, std::string_view()}) {
    agent.authenticator = *APIAuthenticator::withAppPassword(password);
    KivAgentAPI api = client(agent, password);
    EXPECT_EQ(api.setAppPassword("new").error().code(), -46);
    EXPECT_EQ(api.setProGroup("id", "pem", {}).error().code(), -46);
  }
  for (const APICall& call : agent.calls) EXPECT_EQ(call.route, Route::login);
}

TEST(KivAgentAPITest, FindsTheKeyOfAnAgentThatStartsForTheFirstTime) {
  TestAgent agent([](const APICall&) { return ""; });
  const std::string path = agent.constants().clientKeyPath, later = path + ".later";
  std::filesystem::rename(path, later);
  const KivAgentAPI api = client(agent);
  EXPECT_EQ(api.requireSecretKey().error().code(), code::kWrongPassword);
  const auto nobody = KivAgentAPI::create("CLIENT", settings::kDefaultAppPassword, {.agentRequestPort = 1});
  EXPECT_EQ(nobody->requireSecretKey().error().code(), url::kCannotConnect);
  std::filesystem::rename(later, path);
  EXPECT_TRUE(api.requireSecretKey());
  EXPECT_TRUE(api.execute({Route::login}));
}

TEST(AgentAPIConstantsTest, ReadsTheAdministratorsKey) {
  const AgentAPIConstants constants{.clientKeyPath = kTestRoot.directory + "/key"};
  EXPECT_FALSE(constants.clientKeyExistsButIsUnreadable());

  const std::string key = encodeBase64(Bytes(64, 7));
  const std::pair<std::string, bool> cases[] = {
      {key, true},        {" \n" + key + "\r\n", true},     {key.substr(0, 40) + "\n" + key.substr(40), false},
      {key + "!", false}, {encodeBase64(Bytes(63)), false}, {encodeBase64(Bytes(65)), false},
      {"", false},
  };
  for (const auto& [text, isKey] : cases) {
    ASSERT_TRUE(writeAtomically(constants.clientKeyPath, bytesOf(text), 0600));
    EXPECT_EQ(constants.readClientKey().has_value(), isKey) << text;
    EXPECT_EQ(constants.clientKeyExistsButIsUnreadable(), !isKey) << text;
  }
}

}  // namespace
}  // namespace kiv
