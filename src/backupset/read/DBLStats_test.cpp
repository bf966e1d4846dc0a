#include "backupset/read/DBLStats.h"

#include <gmock/gmock.h>

namespace kiv {

using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;

TEST(DBLStats, SummaryTellsWhereTheTimeWent) {
  DBLStats stats;
  stats.endStageWithItemsProcessed(1);  // none is open
  stats.beginStage("pack files", 100);
  stats.endStageWithItemsProcessed(142);
  stats.beginStage("backup records", 142);

  for (int i = 0; i < 10; ++i) {
    auto start = DBLStats::start();
    start.nanos -= 5'000'000'000;
    stats.recordBucket(DBLStats::kTransaction, start);
  }
  stats.recordBucket(DBLStats::kNameLookup, DBLStats::start(), true);
  stats.recordBucket(DBLStats::kNameLookup, DBLStats::start(), false);
  stats.recordBucket(DBLStats::kNameLookup, DBLStats::start(), false);
  stats.addBytes(1000, DBLStats::kPackDownload);
  stats.addBytes(234, DBLStats::kPackDownload);
  EXPECT_EQ(stats.bytesInBucket(DBLStats::kPackDownload), 1234U);

  const auto summary = stats.summary();
  EXPECT_THAT(summary, MatchesRegex("BackupSetDBLoader stats: total 0.0s \\(0.0s cpu on this thread\\)\n"
                                    "  stage pack files: 0.0s, 42 items\n"
                                    "  stage backup records: 0.0s \\(unfinished\\)\n(.|\n)*"));
  EXPECT_THAT(summary, HasSubstr("\n  directory listing: 0.0s (0.0s cpu), 0 calls, 0.000ms avg\n"));
  EXPECT_THAT(summary, HasSubstr("\n  transaction: 50.0s (0.0s cpu), 10 calls, 5000."));
  EXPECT_THAT(summary, HasSubstr("ms avg, 1 hits, 2 misses\n"));
  EXPECT_THAT(summary, HasSubstr(", 1234 bytes\n"));
  EXPECT_THAT(summary, EndsWith("\n  relative dir lookup: 0.0s (0.0s cpu), 0 calls, 0.000ms avg\n"));
}

}  // namespace kiv
