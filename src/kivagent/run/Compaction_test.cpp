#include "kivagent/run/Compaction.h"

#include <gmock/gmock.h>

#include "kivagent/run/TestRun.h"

namespace kiv {
namespace {

using testing::HasSubstr;

TEST(Compaction, IsDoneWhereItPays) {
  using enum Compaction;
  for (const auto& [pages, expected] :
       std::vector<std::pair<PageStatistics, Compaction>>{{{1000, 0, 0, 0}, none},
                                                          {{1000, 10'000'000, 900'000, 0}, none},
                                                          {{1000, 10'000'000, 1'000'000, 0}, full},
                                                          {{1000, 100'000'000, 999'999, 0}, none},
                                                          {{1000, 100, 10, 0}, full},
                                                          {{1000, 100, 50, 1}, none},
                                                          {{1000, 100, 0, 2}, none},
                                                          {{1000, 100'000, 1, 2}, incremental}})
    EXPECT_EQ(compactionFor(pages), expected) << pages.pageCount << " " << pages.freePageCount;
}

TEST(Compaction, NeedsRoom) {
  const std::string& here = kTestRoot.directory;
  constexpr uint64_t kTooMuch = 1'000'000'000'000'000'000;
  EXPECT_THAT(shortfallForFullVacuum(here, here, kTooMuch).value(),
              HasSubstr("disk space on the volume of " + here + ", "));
  EXPECT_THAT(shortfallForFullVacuum(here, "/no such directory", 0).value(), HasSubstr("error reading volume of"));
}

using CompactionOfRun = TestRun;

TEST_F(CompactionOfRun, GivesSpaceBack) {
  auto& run = this->run();
  prepared.index = BackupSetDB::open(kTestRoot.directory + "/compaction", "folder").value();
  const auto pages = [&] {
    return prepared.index->inDatabase([](Connection& db) { return pageStatistics(db); }).value();
  };
  const auto fillAndEmpty = [&] {
    const auto done = prepared.index->inDatabase([](Connection& db) -> Result<> {
      TRY(db.execute("CREATE TABLE filling AS SELECT zeroblob(4000000) AS bytes"));
      TRY(db.execute("DROP TABLE filling"));
      return {};
    });
    ASSERT_TRUE(done) << done.error().description();
    ASSERT_GT(pages().freePageCount, 100u);
  };
  run.progress.phase = RunPhase::cleaningUp;
  for (int i = 0; i < 2; ++i) {
    fillAndEmpty();
    compactBackupSetDB(run, prepared);
    if (logText().contains("Not compacting")) GTEST_SKIP() << logText();
    EXPECT_EQ(pages().freePageCount, 0u);
    EXPECT_EQ(pages().autoVacuum, 2);
    EXPECT_EQ(run.progress.phase, RunPhase::cleaningUp);
  }
  fillAndEmpty();
  run.control.stop("enough");
  compactBackupSetDB(run, prepared);
  EXPECT_GT(pages().freePageCount, 100u);
}

}  // namespace
}  // namespace kiv
