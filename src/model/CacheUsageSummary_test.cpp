#include "model/CacheUsageSummary.h"

#include <gtest/gtest.h>

#include "core/base/Json.h"
#include "model/TestTimeZone.h"

namespace kiv {
namespace {

std::string textFor(std::string_view report) {
  auto text = CacheUsageSummary::textForReport(json::parse(report).value());
  for (size_t at; (at = text.find("\u202F")) != text.npos;) text.replace(at, 3, " ");  // the narrow space in times
  return text;
}

TEST(CacheUsageSummary, TellsAllThatAReportHolds) {
  const TestTimeZone zone("UTC");
  EXPECT_EQ(textFor(R"({
    "schemaVersion": 8, "totalBytes": 10000, "durationSeconds": 12.3, "partial": true,
    "categories": {"backupSetDBs": 2500, "treepacks": 7500, "other": 0},
    "buckets": {"neededForNextBackup": 5000, "keptForOlderBackups": 1, "notNeeded": 0, "unknown": 4999, "other": 0},
    "backupSets": [
      {"storageLocationDbId": 3, "backupSetUUID": "GONE", "active": false, "bytes": 1500},
      {"storageLocationDbId": 3, "backupSetUUID": "OLD", "active": false, "bytes": 2000, "planName": "Old",
       "planCreationDate": "2023-11-14T22:13:20Z", "retainAll": true, "dbBusy": true, "dbNotInitialized": true,
       "lastRetention": {"date": "D", "outcome": "keepAll"}, "db": {"objectsError": "no dbstat", "autoVacuum": 7}},
      {"storageLocationDbId": 4, "backupSetUUID": "LIVE", "active": true, "bytes": 6500, "planName": "Home",
       "planCreationDate": "2023-11-14T22:13:20Z", "retainAll": false,
       "retention": {"hours": 24, "days": 30, "weeks": 52, "months": 60},
       "lastRetention": {"date": "2024-05-06T07:08:09Z", "outcome": "failed", "error": "disk on fire",
                         "appliedDate": "2024-05-01T00:00:00Z"},
       "cacheCleanupLastRun": {"date": "2024-05-07T00:00:00Z"}, "dbError": "open: no",
       "buckets": {"neededForNextBackup": 5000, "keptForOlderBackups": 1, "notNeeded": 0, "unknown": 1499},
       "treepacks": {"cachedBytes": 7500, "cachedFileCount": 9, "orphanBytes": 20, "orphanFileCount": 2,
         "missingFileCount": 3, "orphanNameMatchesLiveCount": 1,
         "orphanBytesByMonth": {"unknown": 1, "2024-01": 4, "2023-12": 15},
         "dbPackBytes": 8000, "dbPackCount": 10, "liveTreeBytes": 4000, "treeRows": 11, "distinctTrees": 8,
         "liveRatioHistogram": {"lt10": 1000, "lt50": 2000, "gte50": 5000},
         "neededByLatestRecords": {"packCount": 4, "packBytes": 3000, "treeCount": 5, "treeBytes": 2500},
         "byBackupFolder": [
           {"backupFolderUUID": "", "treeCount": 1, "treeBytes": 100, "packCount": 1, "packBytes": 200},
           {"backupFolderUUID": "F", "treeCount": 2, "treeBytes": 300, "packCount": 2, "packBytes": 400},
           {"backupFolderUUID": "unused", "treeCount": 8, "treeBytes": 500, "packCount": 3, "packBytes": 600}]},
       "backupRecords": [{"count": 5}, {"count": 7}],
       "db": {"bytes": 4096, "walBytes": 512, "pageCount": 8, "freelistCount": 2, "autoVacuum": 2, "objects": [
         {"name": "a", "bytes": 6}, {"name": "b", "bytes": 5}, {"name": "c", "bytes": 4}, {"name": "d", "bytes": 3},
         {"name": "e", "bytes": 2}, {"name": "f", "bytes": 1}]}}],
    "storageLocations": [
      {"storageLocationDbId": 4, "name": "NAS", "type": "s3", "active": true, "bytes": 900, "dbBytes": 800,
       "kiv5PacksetsBytes": 50},
      {"storageLocationDbId": 7, "name": "", "type": "", "active": false, "bytes": 1}]})"),
            R"_(Kiv's cache: 10 KB

  Needed for your next backup                5 KB
    Kiv reads this during every backup to work out what has changed since the last one.

  Kept so older backups open quickly       1 byte
    Lists of the files and folders in your older backups. Kiv uses these when you browse or restore an older backup.

  Not needed                                    0
    Left over from restores, from backup plans or storage locations you've removed, or from older versions of Kiv.

  Couldn't be checked                        5 KB
    Kiv couldn't read this backup set's database, either because a backup was using it or because Kiv hasn't finished rebuilding it, so it couldn't tell which of this data is needed. Try again after the next backup finishes.

Kiv manages this cache. Please don't delete files from it yourself.

Backup plans:

  "Home": 6.5 KB
    Created Nov 14, 2023.
    Needed for next backup: 5 KB. Older backups: 1 byte. Not needed: 0. Couldn't be checked: 1.5 KB.
    Removes older backups by its retention settings, but that failed at the last backup (May 6, 2024, 7:08 AM): disk on fire. It last ran May 1, 2024, 12:00 AM.

No longer used by any backup plan: 3.5 KB
  "Old" (removed; created Nov 14, 2023): 2 KB
  Backup set GONE: 1.5 KB

Details
-------
Cache: 10 KB (measured in 12.3s; partial: some data couldn't be read)

By category:
  treepacks                7.5 KB   75%
  backupSetDBs             2.5 KB   25%

Backup sets:
  "Home" (storage location 4, backup set LIVE): 6.5 KB
    Plan created: 2023-11-14T22:13:20Z
    Treepacks: 7.5 KB in 9 files
      Orphaned (no pack_files row): 20 bytes in 2 files; 3 pack_files rows have no cached file
      Orphans last modified 2023-12 to unknown; 1 share a filename with a treepack in the database
      Live trees: 4 KB of 8 KB in 10 treepacks in the database
      Pack bytes by live share: <10%: 1000 bytes, 10-50%: 2 KB, >=50%: 5 KB
      Tree rows: 11 (8 distinct)
      Needed by each folder's latest backup record: 3 KB in 4 treepacks (5 trees, 2.5 KB)
      Trees with no backup folder: 100 bytes of trees (1) in 1 treepacks totaling 200 bytes
      Trees loaded during DB rebuild (backup folder F): 300 bytes of trees (2) in 2 treepacks totaling 400 bytes
      Trees added by backups: 500 bytes of trees (8) in 3 treepacks totaling 600 bytes
    Retention: 24 hours, 30 days, 52 weeks, 60 months
    Retention at end of last backup (2024-05-06T07:08:09Z): FAILED: disk on fire; last applied 2024-05-01T00:00:00Z
    Cache cleanup last ran: 2024-05-07T00:00:00Z
    Backup records: 12 in 2 folders
    backupset.db: 4.1 KB (25% free pages), WAL 512 bytes
    backupset.db auto_vacuum: incremental
    backupset.db largest: a 6 bytes, b 5 bytes, c 4 bytes, d 3 bytes, e 2 bytes
    backupset.db error: open: no
  "Old" (storage location 3, backup set OLD) NOT ACTIVE: 2 KB
    Plan created: 2023-11-14T22:13:20Z
    Treepacks: 0 in 0 files
    Retention: keep all
    Retention at end of last backup (D): not run (keep all)
    Backup records: 0 in 0 folders
    backupset.db: 0 (0% free pages), WAL 0
    backupset.db auto_vacuum: 7
    backupset.db per-table sizes unavailable: no dbstat
    backupset.db was busy; database figures skipped
    backupset.db isn't loaded yet (no 'initialized' row); database figures skipped, treepacks not classified
  "(no backup plan)" (storage location 3, backup set GONE) NOT ACTIVE: 1.5 KB
    Treepacks: 0 in 0 files
    Backup records: 0 in 0 folders
    backupset.db: 0 (0% free pages), WAL 0

Storage locations:
  "NAS" (4, s3): 900 bytes (DBs 800 bytes, Kiv 5 packsets 50 bytes)
  "" (7, ) NOT ACTIVE: 1 byte (DBs 0, Kiv 5 packsets 0)
)_");
}

TEST(CacheUsageSummary, LeavesOutWhatAReportLacks) {
  const auto text = textFor(R"({"categories": {"other": 0}, "buckets": {"other": 1}, "backupSets": []})");
  EXPECT_NE(text.find("\n  Other  "), text.npos);
  EXPECT_EQ(text.find("Couldn't be checked"), text.npos);
  EXPECT_TRUE(text.ends_with("yourself.\n\nDetails\n-------\nCache: 0 (measured in 0s)\n\nBy category:\n")) << text;
  EXPECT_EQ(textFor("null"), textFor("{}"));
}

}  // namespace
}  // namespace kiv
