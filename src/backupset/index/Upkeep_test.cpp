/*
 * Tests the upkeep on a real index file, by its page counters and by the sizes of the file and its
 * log on disk. fillAndEmpty() makes the free pages that the vacuum tests then give back.
 */
#include "backupset/index/Upkeep.h"

#include "backupset/index/TestIndex.h"

namespace kiv {
namespace {

class UpkeepTest : public TestIndex {
 protected:
  void fillAndEmpty() const {
    // 100 random bytes become 200 hex digits, so 20000 names take about 4 MB, whose pages are free
    // after the DELETE.
    execute("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000) "
            "INSERT INTO names (name) SELECT hex(randomblob(100)) FROM n; DELETE FROM names");
  }
  PageStatistics pages() { return db_->inDatabase(pageStatistics).value(); }
  size_t sizeOf(const std::string& suffix) const { return std::filesystem::file_size(db_->path() + suffix); }
};

TEST_F(UpkeepTest, GivesFreePagesBackInChunks) {
  fillAndEmpty();
  const auto before = pages();
  EXPECT_EQ(before.autoVacuum, 2);
  ASSERT_GT(before.freePageCount, 1000);

  ASSERT_TRUE(incrementalVacuumInChunksOfPages(*db_, 1000, [] { return true; }));
  EXPECT_EQ(pages().freePageCount, before.freePageCount);

  uint64_t asked = 0;
  // ++asked is not 0 here, so this check just counts. It is asked once for each chunk: 2500 free
  // pages would make 3.
  ASSERT_TRUE(incrementalVacuumInChunksOfPages(*db_, 1000, [&] { return ++asked == 0; }));
  EXPECT_EQ(asked, (before.freePageCount + 999) / 1000);
  EXPECT_EQ(pages().freePageCount, 0);
  EXPECT_EQ(sizeOf(""), pages().pageCount * pages().pageSize);
  EXPECT_EQ(sizeOf("-wal"), 0);
}

TEST_F(UpkeepTest, AFullVacuumBringsIncrementalAutoVacuum) {
  fillAndEmpty();
  // The change to NONE takes effect with VACUUM, which also removes the free pages, so the file
  // has to be filled again.
  execute("PRAGMA auto_vacuum = NONE; VACUUM");
  fillAndEmpty();
  ASSERT_EQ(pages().autoVacuum, 0);
  // An incremental vacuum leaves such a file its free pages.
  const auto free = pages().freePageCount;
  ASSERT_TRUE(incrementalVacuumInChunksOfPages(*db_, 1000, nullptr));
  EXPECT_EQ(pages().freePageCount, free);

  ASSERT_TRUE(vacuumAndEnableIncrementalAutoVacuum(*db_, [] { return false; }));
  EXPECT_EQ(pages().autoVacuum, 2);
  EXPECT_EQ(pages().freePageCount, 0);
  EXPECT_EQ(sizeOf("-wal"), 0);
}

TEST_F(UpkeepTest, KeepsTheCacheSizeAndSeesForeignChanges) {
  const auto run = [&](auto function, auto... args) {
    return db_->inDatabase([&](Connection& db) { return function(db, args...); }).value();
  };
  run(setCacheSize, -262144);
  EXPECT_EQ(run(cacheSize), -262144);

  const auto version = run(dataVersion);
  // A write through db_ itself leaves the version alone, while the one by execute() below counts
  // as foreign.
  ASSERT_TRUE(db_->setInitialized());
  EXPECT_EQ(run(dataVersion), version);
  execute("INSERT INTO names VALUES (1, 'a')");
  EXPECT_NE(run(dataVersion), version);
}

}  // namespace
}  // namespace kiv
