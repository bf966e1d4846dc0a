/*
 * Runs the cleaner on real files in a test cache and checks what is left on disk and in the record
 * of runs. The fixture is also the cleaner's host: tests change its plans, its locations and the
 * number of questions until a backup begins, and the cleaner sees that through *this. Files get
 * their ages in hours, so each test can put them on either side of the 48 and 24 hour limits.
 */
#include "kivagent/cache/CacheCleaner.h"

#include "core/crypto/Random.h"
#include "kivagent/cache/TestCache.h"

namespace kiv {
namespace {

using std::filesystem::exists;
using testing::UnorderedElementsAre;

class CacheCleanerTest : public TestCache {
 protected:
  // The empty stop token never asks for a stop, so the whole run is made.
  void run() { CacheCleaner(*this, {}).run(set_); }
  // The default of 72 hours is beyond both age limits, so a pack with default ages is never kept
  // for being recent.
  std::string treepack(const std::string& name, int hoursSinceWritten = 72, int hoursSinceRead = 72) const {
    return file(inSet("treepacks/AB/" + name + ".pack"), hoursSinceWritten, hoursSinceRead);
  }
  std::vector<std::string> treepacks() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(set_.filesDir() + "/treepacks/AB"))
      names.push_back(entry.path().stem());
    return names;
  }
  Json lastRun() const { return CacheCleaner::lastRunsByKey()[set_.key()]; }
};

TEST_F(CacheCleanerTest, KeepsWhatTheNextBackupNeeds) {
  makeIndex();
  for (const auto* name : {"newest", "complete", "below", "old", "open", "unknown"}) treepack(name);
  // One recent time is enough to keep a pack: here the read lies within 48 hours, and in the next
  // line the write.
  treepack("read", 72, 24);
  treepack("written", 24, 72);
  const auto config = file(inSet("backupconfig.json"), 1000);
  file(inSet("blobpacks/AB/x.pack"));
  file(inSet("backupfolders/F/largeblobpacks/AB/x.pack"));
  run();
  EXPECT_THAT(treepacks(), UnorderedElementsAre("newest", "complete", "below", "open", "read", "written"));
  EXPECT_TRUE(exists(config));
  EXPECT_FALSE(exists(set_.filesDir() + "/blobpacks"));
  // Only the pack directory inside the folder goes; the folder's own directory stays.
  EXPECT_TRUE(std::filesystem::is_empty(set_.filesDir() + "/backupfolders/F"));
  EXPECT_EQ(lastRun()["active"], true);
  EXPECT_EQ(lastRun()["unneededTreepacksDeletedCount"], 2);
  // The two deleted packs, "old" and "unknown", take up 4096 bytes each.
  EXPECT_EQ(lastRun()["unneededTreepacksDeletedBytes"], 8192);
}

TEST_F(CacheCleanerTest, KeepsTreePacksWhileItCannotTell) {
  treepack("old");
  run();  // no index
  makeIndex(false);
  run();  // one that is being loaded
  // The very first question is answered with a running backup, so the pass ends before it opens
  // the index.
  questionsUntilBackup_ = 0;
  run();
  EXPECT_THAT(treepacks(), UnorderedElementsAre("old"));
  // The key is missing, not 0, as none of the three runs got as far as looking at files.
  EXPECT_FALSE(lastRun().contains("unneededTreepacksDeletedCount"));
}

// The address sanitizer would also tell if memory were lost.
TEST_F(CacheCleanerTest, DeletesNothingAfterAStop) {
  const std::string pack = treepack("a");
  std::stop_source source;
  source.request_stop();
  uint64_t errorCount = 0;
  deleteDirectory(set_.filesDir(), source.get_token(), errorCount);
  EXPECT_TRUE(exists(pack));
}

TEST_F(CacheCleanerTest, StopsWhenABackupBegins) {
  makeIndex();
  for (const auto* name : {"a", "b", "c"}) treepack(name);
  // The third question comes before the second deletion and reports a backup. One pack is gone by
  // then and two are left.
  questionsUntilBackup_ = 2;  // before it starts, and before the first is deleted
  run();
  EXPECT_EQ(treepacks().size(), 2);
  EXPECT_EQ(lastRun()["unneededTreepacksDeletedCount"], 1);
}

TEST_F(CacheCleanerTest, DeletesAllPacksOfAnInactiveSet) {
  // With its only active plan switched off, the set loses even a pack written and read just now,
  // although the index is there.
  plans_[0].active = false;
  makeIndex();
  treepack("newest", 0, 0);
  file(inSet("backupfolders/F/treepacks/AB/x.pack"));
  // Lies beside the pack directories of the folder, and shows that nothing else in there is
  // touched.
  const auto record = file(inSet("backupfolders/F/backuprecords/00000/0000001.backuprecord"));
  run();
  EXPECT_FALSE(exists(set_.filesDir() + "/treepacks"));
  EXPECT_FALSE(exists(set_.filesDir() + "/backupfolders/F/treepacks"));
  EXPECT_TRUE(exists(record));
  EXPECT_EQ(lastRun()["active"], false);
}

TEST_F(CacheCleanerTest, DeletesTreePacksThatTheIndexDoesNotKnow) {
  makeIndex();
  // Here only the time of writing matters, with a limit of 24 hours: 48 is old enough to delete,
  // and 1 in the next case is not.
  treepack("unknown", 48);
  treepack("new", 1);
  treepack("OLD", 48);  // the index has it in lower case
  CacheCleaner(*this, {}).removeOrphanedTreepacks(set_);
  EXPECT_THAT(treepacks(), UnorderedElementsAre("new", "OLD"));
}

TEST_F(CacheCleanerTest, ForgetsRunsOfSetsThatAreGone) {
  // Creates the set's files directory, without which run() returns early and records nothing.
  file(inSet("backupconfig.json"));
  run();
  std::filesystem::remove_all(set_.cacheDir());
  const CachedBackupSet other{3, stringWithRandomUUID()};
  // The second set needs the directory for the same reason. Its run rewrites the record, and drops
  // the first set because its cache is gone.
  std::filesystem::create_directories(other.filesDir());
  CacheCleaner(*this, {}).run(other);
  const auto runs = CacheCleaner::lastRunsByKey();
  EXPECT_EQ(runs.size(), 1);
  EXPECT_TRUE(runs.contains(other.key()));
}

TEST_F(CacheCleanerTest, DeletesCachesOfRemovedStorageLocations) {
  locations_.push_back({.active = false, .dbId = 4});
  const auto isKept = [](const std::string& path) { return exists(cacheRoot() + "/" + path); };
  // Location 4 is inactive, 12 has no location at all, and "4a" isn't an id. The last path lies
  // outside the two directories that are swept.
  for (const auto* path : {"backups/3/x", "backups/4/x", "backups/12/x", "backups/4a/x", "storageLocations/3/x",
                           "storageLocations/4/x", "kiv5import/x"})
    file(path);

  auto locations = std::exchange(locations_, {});  // the database fails
  CacheCleaner(*this, {}).removeCachesForInactiveStorageLocations();
  // A failed reading must delete nothing, not even the caches that the second call removes.
  EXPECT_TRUE(isKept("backups/12") && isKept("storageLocations/4"));

  locations_ = std::move(locations);
  CacheCleaner(*this, {}).removeCachesForInactiveStorageLocations();
  EXPECT_TRUE(isKept("backups/3/x") && isKept("backups/4a/x") && !isKept("backups/4") && !isKept("backups/12"));
  EXPECT_TRUE(isKept("storageLocations/3/x") && !isKept("storageLocations/4") && isKept("kiv5import/x"));
}

TEST_F(CacheCleanerTest, FinishesDeletionsThatWereCutShort) {
  const auto uuid = stringWithRandomUUID();
  // A name followed by a UUID marks a directory as renamed. There is one at each level where that
  // happens: location, set, pack directory of the set, and pack directory of a folder.
  const std::string renamed[] = {"backups/4" + uuid, "backups/" + set_.key() + uuid, inSet("blobpacks" + uuid),
                                 inSet("backupfolders/F/treepacks" + uuid), "storageLocations/4" + uuid};
  // These must survive: a UUID with no name before it, and plain names without a UUID.
  // "storageLocations/4" stays although its location isn't active, since this call doesn't look at
  // locations.
  const std::string others[] = {"backups/" + uuid, inSet("treepacks"), "storageLocations/4"};
  for (const auto& path : renamed) file(path + "/AB/x");
  for (const auto& path : others) file(path + "/AB/x");
  CacheCleaner(*this, {}).removeRenamedDirs();
  for (const auto& path : renamed) EXPECT_FALSE(exists(cacheRoot() + "/" + path)) << path;
  for (const auto& path : others) EXPECT_TRUE(exists(cacheRoot() + "/" + path + "/AB/x")) << path;
}

}  // namespace
}  // namespace kiv
