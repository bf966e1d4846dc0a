#include "kivagent/server/ClientJSON.h"

#include "kivagent/server/TestServer.h"

namespace kiv {
namespace {

using ClientJSONTest = TestServer;

TEST_F(ClientJSONTest, TellsWhatAPlanHasStored) {
  EXPECT_TRUE(statsJSON(*server_).value()["lastBackedUp"].is_null());
  write("source/file", std::string(1000, 'x'));
  const auto plan = addPlan();
  EXPECT_EQ(storedSizeJSONForBackupPlan(*server_, plan), Json::object());
  EXPECT_TRUE(statsJSON(*server_).value()["lastBackedUp"].is_null());

  ASSERT_FALSE(backUp(plan).aborted);
  const auto saved = server_->plans.backupPlanWithDbId(*plan.planDbId).value();
  const Json document = backupPlanJSONWithStoredSize(*server_, saved);
  const auto stored = json::integer(document, "totalStoredBytes").value_or(0);
  EXPECT_GT(stored, 0);
  EXPECT_EQ(document["hasBeenRun"], true);
  EXPECT_EQ(document["planUUID"], plan.planUUID);

  const Json stats = statsJSON(*server_).value();
  EXPECT_EQ(stats["totalStoredBytes"], stored);
  EXPECT_EQ(stats["lastBackedUp"].get<std::string>().size(), std::size("2026-12-25T03:00:00.000Z") - 1);
  const Json entry = stats["backupPlans"].at(0);
  EXPECT_EQ(entry["destination"], (Json{{"name", "Location"}, {"type", "folder"}}));
  EXPECT_EQ(entry["backupRecordCount"], 1);
  EXPECT_EQ(entry["containedFilesCount"], 1);
  EXPECT_EQ(entry["latestActivity"]["maxErrorSeverity"], "None");

  write("source/other", std::string(100000, 'y'));
  ASSERT_FALSE(backUp(plan).aborted);
  EXPECT_GT(statsJSON(*server_).value()["totalStoredBytes"], stored);
}

TEST_F(ClientJSONTest, SaysWhatEachBackupSetOfALocationIs) {
  const std::string_view propertyList = R"(<?xml version="1.0" encoding="UTF-8"?><plist version="1.0"><dict>
      <key>userName</key><string>a &amp; b</string></dict></plist>)";
  struct {
    std::map<std::string, std::string_view> files;
    Json summary;
  } const cases[] = {
      {{{"backupconfig.json", R"({"a": 1})"}, {"backupfolders.json", "{}"}}, {{"a", 1}, {"backupSetVersion", "7"}}},
      {{{"backupconfig.json", R"({"a": 1})"}}, {{"a", 1}, {"backupSetVersion", "6"}}},
      {{{"backupconfig.json", "no"}, {"backupfolders.json", "no"}}, {{"backupSetVersion", "6"}}},
      {{{"backupconfig.json", "{}"}, {"backupfolders.json", "no"}}, {{"backupSetVersion", "7"}}},
      {{{"backupfolders.json", "no"}}, {{"backupSetVersion", "7"}}},
      {{{"backupfolders.json", "{}"}}, {{"backupSetVersion", "unknown"}}},
      {{{"computerinfo", "no"}}, {{"backupSetVersion", "5"}}},
      {{{"computerinfo", propertyList}},
       {{"backupSetVersion", "5"}, {"userName", "a & b"}, {"computerName", "unknown"}, {"isEncrypted", true}}},
  };
  const auto location = addLocation();
  Json expected = Json::object();
  for (const auto& [files, summary] : cases) {
    const auto uuid = stringWithRandomUUID() + (expected.empty() ? "-glacier" : "");
    for (const auto& [name, content] : files) write(fmt::format("location/{}/{}", uuid, name), content);
    expected[uuid] = summary;
  }
  write("location/" + stringWithRandomUUID(), "a file");
  write("location/notes/backupconfig.json", "{}");

  Json summaries = backupSummariesByBackupSetUUID(*server_, location).value();
  for (auto& summary : summaries) {
    if (!summary.contains("error")) continue;
    EXPECT_NE(json::text(summary["error"], "message").value_or(""), "");
    summary.erase("error");
  }
  EXPECT_EQ(summaries, expected);
}

}  // namespace
}  // namespace kiv
