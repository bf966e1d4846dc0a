#include "kivagent/vumsuite/VumBackupPlan.h"

#include <gtest/gtest.h>

namespace kiv {
namespace {

const Json kPlan = json::parse(R"({
  "uuid": "P", "name": "N", "pauseOnBattery": true, "preventSleep": true, "retentionMonths": 12, "thinCommits": true,
  "excludedNetworkInterfaces": [{"bsdName": "en0", "displayName": "Wi-Fi", "interfaceType": "IEEE80211"}],
  "excludedWiFiNetworkNames": ["a", "b"], "throttleEnabled": true, "throttleKBPS": 700, "includeNewVolumes": true,
  "backupPlanVolumesByDiskIdentifier": {"/": {"name": "Disk", "mountPoint": "/", "included": true}},
  "networkSharesByDiskIdentifier": {"S": {"path": "\\\\host\\share", "username": "u", "password": "p"}},
  "slashedIgnoredRelativePathArraysByDiskIdentifier": {"/": ["/a/", "/b/c/"]},
  "exclusions": [{"type": 2, "text": "cache"}, {"type": 7, "text": "x"}], "exclusionsAreDefaults": true,
  "parallelism": 5})")
                       .value();

TEST(VumBackupPlan, KeepsEveryKey) {
  EXPECT_EQ(VumBackupPlan::fromJSON(kPlan).toJSON(), kPlan);
  const Json schedule = {{"backupPlanUUID", "P"}, {"scheduleJSON", {{"scheduleType", 3}, {"hourOfDay", 7}}}};
  EXPECT_EQ(VumBackupPlanSchedule::fromJSON(schedule).toJSON(), schedule);
  EXPECT_EQ(VumAgentConfig::load("/nowhere")->toJSON(), Json({{"logLevel", 3}}));
}

TEST(VumBackupPlan, LimitsItsThreads) {
  auto plan = VumBackupPlan::fromJSON(kPlan);
  EXPECT_EQ(plan.threadCount(), 7);
  plan.throttleKBPS = 50;
  EXPECT_EQ(plan.threadCount(), 1);
  plan.throttleEnabled = false;
  EXPECT_EQ(plan.threadCount(), 15);
  EXPECT_EQ(VumBackupPlan::fromJSON(Json::object()).threadCount(), 1);
}

TEST(VumBackupPlan, IgnoresPathsAndWhatIsBelow) {
  using enum VumBackupPlan::State;
  auto plan = VumBackupPlan::fromJSON(kPlan);
  const auto& paths = plan.slashedIgnoredRelativePathSetsByDiskIdentifier["/"];
  plan.ignoreRelativePath("/a/below", "/");
  EXPECT_EQ(paths, (std::set<std::string>{"/a/", "/b/c/"}));
  plan.ignoreRelativePath("/b", "/");
  EXPECT_EQ(paths, (std::set<std::string>{"/a/", "/b/"}));
  for (const auto& [path, state] : std::map<std::string, VumBackupPlan::State>{
           {"/", partlyIncluded}, {"/a", excluded}, {"/a/b", excluded}, {"/ab", included}, {"/my cache", excluded}})
    EXPECT_EQ(plan.stateForRelativePath(path, "/"), state) << path;
  plan.updateRootDiskIdentifier("/", "ROOT");
  EXPECT_EQ(plan.backupPlanVolumesByDiskIdentifier.at("ROOT").diskIdentifier, "ROOT");
  EXPECT_EQ(plan.stateForRelativePath("/a", "ROOT"), excluded);
  plan.unignoreRelativePath("/a", "ROOT");
  EXPECT_EQ(plan.stateForRelativePath("/a", "ROOT"), included);
  plan.deleteBackupPlanVolume("ROOT");
  EXPECT_EQ(plan.stateForRelativePath("/b", "ROOT"), included);
}

TEST(VumExclusion, MatchesByItsType) {
  const std::tuple<uint32_t, const char*, bool, const char*> cases[] = {
      {1, "a.tmp", true, "File/folder name is a.tmp"},
      {1, "a", false, "File/folder name is a"},
      {2, ".t", true, "File/folder name contains .t"},
      {3, "a.", true, "File/folder name starts with a."},
      {4, ".tmp", true, "File/folder name ends with .tmp"},
      {5, "x/a.tmp", true, "File/folder path ends with x/a.tmp"},
      {4, "x/a.tmp", false, "File/folder name ends with x/a.tmp"},
      {7, "a.tmp", false, "Unknown"}};
  for (const auto& [type, text, matches, description] : cases) {
    const VumExclusion exclusion{type, text};
    EXPECT_EQ(exclusion.matches("a.tmp", "/x/a.tmp"), matches) << description;
    EXPECT_EQ(exclusion.displayDescription(), description);
  }
}

}  // namespace
}  // namespace kiv
