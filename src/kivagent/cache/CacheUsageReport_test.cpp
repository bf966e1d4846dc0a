/*
 * Runs the report over small caches of real files beside a real SQLite index, and compares its
 * JSON with numbers worked out by hand. What a case needs has to be in place before report() is
 * called, which measures what it finds at that moment. The cases go from no cache at all, through
 * a full backup set and directories without an owner, to an index that can't be read.
 */
#include "kivagent/cache/CacheUsageReport.h"

#include <sqlite3.h>

#include "core/base/KivAgentConstants.h"
#include "kivagent/cache/TestCache.h"

namespace kiv {
namespace {

const std::string kUUID = "BBBBBBBB-0000-4000-8000-000000000002";

class CacheUsageReportTest : public TestCache {
 protected:
  // One object makes one report, so each call builds a new one from copies of the plans and
  // locations. The default stop token can never ask for a stop, the only cause of failure, so
  // value() has a result.
  Json report() {
    return CacheUsageReport(plans_, locations_, lasts_, {}, [this](std::string text) { progress_ = std::move(text); })
        .generate()
        .value();
  }
  // The sizes in blocks, without those that are 0.
  static Json blocks(const Json& bytes) {
    // file() writes 7 bytes, yet the report counts 4096 for it: it measures allocated blocks, so
    // the tests need a file system with blocks of that size.
    Json blocks = Json::object();
    for (const auto& [key, value] : bytes.items())
      if (value != 0) blocks[key] = value.get<int64_t>() / 4096;
    return blocks;
  }

  PlanLastsStore lasts_{KivAgentConstants::shared().applicationSupportDir};
  std::string progress_;
};

TEST_F(CacheUsageReportTest, IsCompleteWithoutACache) {
  const auto report = this->report();
  EXPECT_EQ(report["categories"].size(), 9);
  EXPECT_EQ(report["buckets"].size(), 5);
  EXPECT_EQ(report["totalBytes"], 0);
  EXPECT_EQ(report["partial"], false);
  for (const auto* list : {"storageLocations", "backupSets", "orphanDirs", "otherTopLevel"})
    EXPECT_EQ(report[list], Json::array()) << list;
}

TEST_F(CacheUsageReportTest, TellsWhatIsNeeded) {
  makeIndex();
  for (const auto* path :
       {"treepacks/AB/newest.pack", "treepacks/AB/old.pack", "treepacks/AB/OLD.pack", "treepacks/AB/unknown.pack",
        "blobpacks/AB/x.pack", "backupfolders/F/largeblobpacks/AB/x.pack", "standardobjects/AB/x", "backupconfig.json",
        "backupfolders/F/backupfolder.json", "backupfolders/F/backuprecords/00000/0000001.backuprecord"})
    file(inSet(path));
  file(inSet("blobpacks" + kUUID + "/AB/x.pack"));
  ASSERT_TRUE(lasts_.change(7, [](PlanLasts& lasts) { lasts.lastRetentionDate = dateFromSeconds(0); }));
  plans_[0].planDbId = 7;

  const auto report = this->report();
  const auto& set = report["backupSets"][0];
  EXPECT_EQ(report["partial"], false);
  EXPECT_EQ(set["files"]["blobpacks"], Json({{"bytes", 8192}, {"count", 2}}));
  auto buckets = blocks(set["buckets"]);
  // The index's own files count as needed, and their size is up to SQLite, so it is taken from the
  // report. The eleven files made above split into 5, 1 and 5.
  EXPECT_EQ(buckets["neededForNextBackup"], blocks(report["categories"])["backupSetDBs"].get<int64_t>() + 5);
  buckets.erase("neededForNextBackup");
  EXPECT_EQ(buckets, Json({{"keptForOlderBackups", 1}, {"notNeeded", 5}}));
  EXPECT_EQ(set["renamedDirBytes"], 4096);
  EXPECT_EQ(set["lastRetention"], Json({{"date", "1970-01-01T00:00:00Z"}, {"outcome", ""}}));
  EXPECT_FALSE(set.contains("lastDBRebuild"));

  const auto& treepacks = set["treepacks"];
  EXPECT_EQ(treepacks["cachedFileCount"], 4);
  // These are unknown.pack and OLD.pack, whose name differs from a live one in case only. A file
  // system that ignores case would have one file less.
  EXPECT_EQ(treepacks["orphanFileCount"], 2);
  EXPECT_EQ(treepacks["orphanNameMatchesLiveCount"], 1);
  // Five packs in the index less the two cached ones; open.pack counts although it is not
  // committed.
  EXPECT_EQ(treepacks["missingFileCount"], 3);
  // The committed packs are 100 bytes long each, with 9, 10, 50 and 100 bytes of trees. A limit
  // belongs to the upper class: 10% is no longer lt10.
  EXPECT_EQ(treepacks["liveRatioHistogram"], Json({{"lt10", 100}, {"lt50", 100}, {"gte50", 200}}));
  // Trees 1 and 2, and tree 3 by way of tree 2: 9 + 10 + 50 = 69 bytes.
  EXPECT_EQ(treepacks["neededByLatestRecords"],
            Json({{"packCount", 3}, {"packBytes", 300}, {"treeCount", 3}, {"treeBytes", 69}}));
  EXPECT_EQ(
      treepacks["byBackupFolder"][1],
      Json(
          {{"backupFolderUUID", "unused"}, {"treeCount", 2}, {"treeBytes", 19}, {"packCount", 2}, {"packBytes", 200}}));
  EXPECT_EQ(treepacks["treeRows"], 4);
  EXPECT_EQ(treepacks["distinctTrees"], 3);
  // Created at 800 to 2000 seconds: the unreadable record counts here, though it doesn't make tree
  // 4 needed.
  EXPECT_EQ(set["backupRecords"], Json::array({{{"backupFolderUUID", "F"},
                                                {"count", 4},
                                                {"oldest", "1970-01-01T00:13:20Z"},
                                                {"newest", "1970-01-01T00:33:20Z"}}}));
  EXPECT_EQ(set["db"]["rowCounts"], Json({{"pack_files", 5}, {"packed_blobs", 0}, {"unpacked_blobs", 0}}));
  int64_t objectBytes = 0;
  for (const auto& object : set["db"]["objects"]) objectBytes += object["bytes"].get<int64_t>();
  EXPECT_NEAR(static_cast<double>(objectBytes), set["db"]["bytes"].get<double>(), 3 * 4096);
}

TEST_F(CacheUsageReportTest, FindsWhatBelongsToNothing) {
  const std::string inactive = "backups/3/" + kUUID, legacy = "backups/" + kUUID, renamed = "backups/3" + kUUID;
  plans_.push_back({.storageLocationDbId = 3, .planUUID = kUUID});
  for (const auto& path :
       {inactive + "/files/x", legacy + "/files/x", renamed + "/x", std::string("backups/3/notauuid/x"),
        std::string("storageLocations/7/x.db"), std::string("storageLocations/3/kiv5/packsets/x.db"),
        std::string("storageLocations/3/item.db-wal"), std::string("kiv5import/x.db")})
    file(path);
  const auto report = this->report();
  // Each of the eight files counts once by category, 5 + 2 + 1, and once by bucket, 4 + 2 + 1 + 1.
  EXPECT_EQ(blocks(report["categories"]), Json({{"other", 5}, {"storageLocationDBs", 2}, {"kiv5Packsets", 1}}));
  EXPECT_EQ(blocks(report["buckets"]),
            Json({{"notNeeded", 4}, {"other", 2}, {"neededForNextBackup", 1}, {"keptForOlderBackups", 1}}));
  std::map<std::string, std::string> reasons;
  for (const auto& dir : report["orphanDirs"]) reasons[dir["path"]] = dir["reason"];
  EXPECT_EQ(reasons, (std::map<std::string, std::string>{{"/" + inactive, "noActivePlan"},
                                                         {"/" + legacy, "legacyKiv6"},
                                                         {"/" + renamed, "renamedNotDeleted"},
                                                         {"/storageLocations/7", "noActiveStorageLocation"}}));
  EXPECT_EQ(report["otherTopLevel"], Json::array({{{"name", "kiv5import"}, {"bytes", 4096}}}));
  EXPECT_EQ(report["storageLocations"][0]["type"], "folder");
}

TEST_F(CacheUsageReportTest, GoesOnWithoutAnIndex) {
  makeIndex(false);
  file(inSet("treepacks/AB/old.pack"));
  auto loading = report();
  EXPECT_EQ(loading["backupSets"][0]["dbNotInitialized"], true);
  EXPECT_EQ(blocks(loading["backupSets"][0]["buckets"])["unknown"], 1);
  EXPECT_EQ(loading["partial"], false);

  sqlite3* writer = nullptr;
  sqlite3_open(BackupSetDB::dbPath(set_.cacheDir()).c_str(), &writer);
  // In this locking mode the connection keeps its lock after the commit, until it is closed, so
  // the report can't read the index.
  sqlite3_exec(writer, "PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE; DELETE FROM names; COMMIT", nullptr, nullptr,
               nullptr);
  const auto busy = report();
  EXPECT_EQ(busy["backupSets"][0]["dbBusy"], true);
  EXPECT_EQ(busy["partial"], true);
  sqlite3_close(writer);

  const std::string index = BackupSetDB::dbPath(set_.cacheDir());
  std::ofstream(index) << std::string(10'000, 'x');
  const auto damaged = report();
  EXPECT_TRUE(damaged["backupSets"][0].contains("dbError"));
  EXPECT_EQ(damaged["partial"], true);

  std::filesystem::remove(index);
  // A link to itself exists but can't be resolved, which must not pass for a missing index.
  std::filesystem::create_symlink(index, index);
  EXPECT_TRUE(report()["backupSets"][0].contains("dbError")) << "can't even be looked at";
}

}  // namespace
}  // namespace kiv
