#include "kivc/Kivc.h"

#include <gmock/gmock.h>

#include "agentapi/TestAgent.h"
#include "core/base/DateFormats.h"

namespace kiv {
namespace {

using testing::MatchesRegex;

struct Outcome {
  int status;
  std::string out, err;
  bool operator==(const Outcome&) const = default;
  friend void PrintTo(const Outcome& outcome, std::ostream* to) {
    *to << outcome.status << "\n--- out:\n" << outcome.out << "--- err:\n" << outcome.err;
  }
};

Outcome run(const AgentAPIConstants& constants, std::vector<std::string> args) {
  char* texts[2] = {};
  size_t lengths[2] = {};
  std::FILE* files[2] = {::open_memstream(&texts[0], &lengths[0]), ::open_memstream(&texts[1], &lengths[1])};
  Outcome outcome{.status = Kivc(std::move(args), constants, files[0], files[1]).run()};
  for (std::FILE* file : files) std::fclose(file);
  outcome.out.assign(texts[0], lengths[0]);
  outcome.err.assign(texts[1], lengths[1]);
  for (char* text : texts) std::free(text);
  return outcome;
}

class KivcTest : public testing::Test {
 protected:
  // The replies of each route: one for each call, and the last one for all later calls.
  std::map<Route, std::vector<std::string>> replies{
      {Route::allBackupPlans, {R"([{"id":1,"active":false,"planUUID":"OLD","name":"gone","storageLocationId":7},
            {"id":2,"active":true,"planUUID":"A","name":"Home","storageLocationId":7},
            {"id":3,"active":true,"planUUID":"B","storageLocationId":8}])"}},
      {Route::allStorageLocations, {R"([{"id":7,"name":"Disk","providerType":"folder"}])"}},
      {Route::latestBackupActivities,
       {R"([{"uuid":"X","backupSetUUID":"B","dataVersion":3,"createdTime":5.5,"message":"a/\u00e9"}])"}},
      {Route::activityLog, {"line 1\nline 2\n"}},
      {Route::stats, {R"({"b":1,"a":[]})"}},
      {Route::sendCacheUsageReport, {R"({"result":"queued"})"}},
      {Route::cacheUsageReportStatus, {R"({"state":"done","progress":"","report":{"b":1,"a":2}})"}},
  };
  TestAgent agent{[this](const APICall& call) -> Result<std::string> {
    auto& texts = replies[call.route];
    if (texts.empty()) return "";
    const std::string text = texts.front();
    if (texts.size() > 1) texts.erase(texts.begin());
    return text;
  }};

  Outcome kivc(std::vector<std::string> args) { return run(agent.constants(), std::move(args)); }
};

TEST_F(KivcTest, PrintsAndAnswersAsItsManualSays) {
  const std::string usage = "usage: kivc <command> [options]\n"
                            "\tkivc setAppPassword\n"
                            "\tkivc listBackupPlans\n"
                            "\tkivc stats\n"
                            "\tkivc cacheUsage [--json] [--send=<emailAddress>]\n"
                            "\tkivc latestBackupActivityLog <backupPlanUUID>\n"
                            "\tkivc latestBackupActivityJSON <backupPlanUUID>\n"
                            "\tkivc startBackupPlan  <backupPlanUUID>\n"
                            "\tkivc stopBackupPlan  <backupPlanUUID>\n"
                            "\tkivc pauseBackups <minutes>\n"
                            "\tkivc resumeBackups\n"
                            "\tkivc setGroup --credentials=<path-to-kivpro-script-key.json>\n";
  const struct {
    std::vector<std::string> args;
    Outcome outcome;
  } cases[] = {
      {{}, {1, usage, "no command given\n"}},
      {{"bogus"}, {1, "", "unknown command: bogus\n"}},
      {{"stats\xff"}, {1, "", "an argument is not valid UTF-8\n"}},
      {{"startBackupPlan"}, {1, "", "missing backupPlanUUID argument\n"}},
      {{"latestBackupActivityLog"}, {1, "", "missing backupPlanUUID argument\n"}},
      {{"pauseBackups"}, {1, "", "missing pause-minutes argument\n"}},
      {{"setGroup"}, {1, "", "missing --credentials=<path> argument\n"}},
      {{"setAppPassword"}, {1, "", "Provide new app password in NEW_KIV_PASSWORD environment variable.\n"}},
      {{"listBackupPlans"},
       {0,
        "UUID=A\tname=\"Home\"\tstorage location=\"Disk\"\n"
        "UUID=B\tname=\"\"\tstorage location=\"(not found)\"\n"
        "total backup plans: 2\n",
        ""}},
      {{"stats", "extra"}, {0, "{\n  \"a\": [],\n  \"b\": 1\n}\n", "ignoring extra arguments\n"}},
      {{"startBackupPlan", "A", "extra"}, {0, "", ""}},
      {{"startBackupPlan", "OLD"}, {1, "", "backup plan not found: OLD; kivc listBackupPlans shows the UUIDs\n"}},
      {{"stopBackupPlan", "a"}, {1, "", "backup plan not found: a; kivc listBackupPlans shows the UUIDs\n"}},
      {{"latestBackupActivityLog", "B"}, {0, "line 1\nline 2\n\n", ""}},
      {{"latestBackupActivityLog", "A"}, {1, "", "no activity found for backup plan A\n"}},
      {{"resumeBackups"}, {0, "backup activity resumed\n", ""}},
      {{"cacheUsage", "--json", "--send=a", "-x", "--send=b@c.d"},
       {0, "{\n  \"a\": 2,\n  \"b\": 1\n}\n", "ignoring argument -x\nsend to Kiv Support: queued\n"}},
  };
  for (const auto& [args, outcome] : cases) EXPECT_EQ(kivc(args), outcome) << testing::PrintToString(args);

  const auto help = kivc({"--help"});
  EXPECT_EQ(help.status, 0);
  EXPECT_THAT(help.out, testing::StartsWith(usage));

  const auto json = json::parse(kivc({"latestBackupActivityJSON", "B"}).out);
  EXPECT_EQ((*json)["createdTime"], 5);
  EXPECT_EQ((*json)["message"], "a/é");
}

TEST_F(KivcTest, AsksTheAgentForTheRightThings) {
  kivc({"startBackupPlan", "A"});
  EXPECT_EQ(agent.calls.back().route, Route::startBackupPlan);
  EXPECT_EQ(
      agent.calls.back().parameters,
      Json({{"backupPlanId", 2}, {"validate", false}, {"applyRetentionRulesOnly", false}, {"cleanupOnly", false}}));
  kivc({"cacheUsage", "--send=a", "--send=b"});
  EXPECT_EQ(agent.calls.at(agent.calls.size() - 2).parameters, Json({{"emailAddress", "b"}}));
}

TEST_F(KivcTest, PausesForMinutes) {
  const std::pair<std::string, double> cases[] = {{"90", 5400}, {" +2x", 120}, {"abc", 0}, {"-1", -60}};
  for (const auto& [text, seconds] : cases) {
    const auto [status, out, err] = kivc({"pauseBackups", text});
    const auto resumeDate = json::date(agent.calls.back().parameters, "resumeDate");
    EXPECT_NEAR(secondsSince1970(*resumeDate) - secondsSince1970(now()), seconds, 30) << text;
    EXPECT_EQ(out, "backup activity paused until " + textFromDate(*resumeDate, "yyyy-MM-dd HH:mm:ss") + " +0000\n");
  }
  EXPECT_THAT(kivc({"pauseBackups", "99999999999999999999"}).out, MatchesRegex(".* until 22[0-9-]+ [0-9:]+ .0000\n"));
}

TEST_F(KivcTest, FollowsACacheUsageReport) {
  const std::string running = R"({"state":"running","progress":"half"})", report = R"({"state":"done","report":{}})";
  replies[Route::cacheUsageReportStatus] = {R"({"state":"running","progress":""})", running, running, report};
  const auto outcome = kivc({"cacheUsage"});
  EXPECT_EQ(outcome.status, 0);
  EXPECT_EQ(outcome.err, "half\n");
  EXPECT_FALSE(outcome.out.empty());

  replies[Route::cacheUsageReportStatus] = {R"({"state":"cancelled"})"};
  EXPECT_EQ(kivc({"cacheUsage"}), (Outcome{1, "", "cache usage report was cancelled\n"}));
  replies[Route::cacheUsageReportStatus] = {R"({"state":"failed","error":"no space"})"};
  EXPECT_EQ(kivc({"cacheUsage"}), (Outcome{1, "", "cache usage report failed: no space\n"}));
}

TEST_F(KivcTest, AssignsTheComputerToAGroup) {
  const std::string path = kTestRoot.directory + "/credentials";
  EXPECT_EQ(kivc({"setGroup", path}), (Outcome{1, "", path + " not found\n"}));
  ASSERT_TRUE(writeAtomically(path, bytesOf(R"({"scriptKeyId":"K","privateKeyPEM":""})"), 0600));
  EXPECT_EQ(kivc({"setGroup", path}), (Outcome{1, "", "credentials file is missing scriptKeyId or privateKeyPEM\n"}));
  ASSERT_TRUE(writeAtomically(path, bytesOf(R"({"scriptKeyId":"K","privateKeyPEM":"P","groupUUID":"G"})"), 0600));
  EXPECT_EQ(kivc({"setGroup", "--credentials=" + path}),
            (Outcome{0, "computer assigned to group; it will take effect at the next sync\n", ""}));
  EXPECT_EQ(agent.calls.back().parameters, Json({{"scriptKeyId", "K"}, {"privateKeyPEM", "P"}, {"groupUUID", "G"}}));
}

TEST_F(KivcTest, SaysWhyItIsNotLetIn) {
  const Outcome invalid{1, "", "Invalid app password. Set KIV_PASSWORD environment variable.\n"};
  ::setenv("KIV_PASSWORD", "wrong", 1);
  EXPECT_EQ(kivc({"stats"}), invalid);
  ::setenv("KIV_PASSWORD", "", 1);  // even an empty password counts: the key file is not read
  EXPECT_EQ(kivc({"stats"}), invalid);
  ::unsetenv("KIV_PASSWORD");
  EXPECT_EQ(kivc({"stats"}).status, 0);

  auto constants = agent.constants();
  constants.clientKeyPath = kTestRoot.directory;  // is there, and can't be read
  EXPECT_THAT(run(constants, {"stats"}).err, MatchesRegex("No app password is set in Kiv, so only administrators .*"));
  constants.clientKeyPath += "/none";
  EXPECT_EQ(run(constants, {"stats"}), invalid);

  constants.agentRequestPort = 1;
  EXPECT_EQ(run(constants, {"stats"}),
            (Outcome{1, "", "Could not connect to the server: 127.0.0.1. Is KivAgent running on port 1?\n"}));
}

TEST_F(KivcTest, FailsWhenItsOutputIsLost) {
  std::FILE* full = std::fopen("/dev/full", "w");
  std::setvbuf(full, nullptr, _IONBF, 0);  // as standard error is
  EXPECT_EQ(Kivc({"listBackupPlans"}, agent.constants(), full, full).run(), 1);
  EXPECT_EQ(Kivc({"stats", "extra"}, agent.constants(), stdout, full).run(), 0);  // only a note is lost
  std::fclose(full);
}

}  // namespace
}  // namespace kiv
