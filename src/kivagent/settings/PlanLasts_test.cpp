#include "kivagent/settings/PlanLasts.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "core/io/Files.h"

namespace kiv {
namespace {

class PlanLastsTest : public testing::Test {
 protected:
  ~PlanLastsTest() override { std::filesystem::remove_all(directory_); }

  void write(const std::string& text) {
    ASSERT_TRUE(ensureParentPathExists(store_.pathForId(3)));
    std::ofstream(store_.pathForId(3)) << text;
  }
  Json written() const { return json::parse(contentsOfFile(store_.pathForId(3)).value()).value(); }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/lasts-XXXXXX").value();
  PlanLastsStore store_{directory_};
};

TEST_F(PlanLastsTest, KeepsWhatWasSet) {
  EXPECT_FALSE(store_.load(3).value().lastSessionStartDate);
  store_.setPendingDBRebuildReason("corruptDB", 3);
  EXPECT_EQ(written(), Json::parse(R"({"pendingDBRebuildReason": "corruptDB", "lastCompleteSnapshotTotalBytes": 0,
      "lastCompleteSnapshotTotalFiles": 0, "lastDBRebuildSucceeded": false, "lastDBRebuildDBFileExisted": false,
      "lastDBRebuildSeconds": 0.0, "lastDBRebuildPackDownloadBytes": 0, "dbRebuildCount": 0})"));

  const auto set = [](PlanLasts& lasts) { lasts.lastSessionStartDate = dateFromSeconds(1700000000.75); };
  ASSERT_TRUE(store_.change(3, set));
  EXPECT_EQ(written()["lastSessionStartDate"], 1700000000);
  EXPECT_EQ(store_.load(3).value().pendingDBRebuildReason, "corruptDB");

  ASSERT_TRUE(store_.deleteForId(3));
  ASSERT_TRUE(store_.deleteForId(3));
  EXPECT_FALSE(std::filesystem::exists(store_.pathForId(3)));
}

TEST_F(PlanLastsTest, LosesNoChangeToAnother) {
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
        for (int j = 0; j < 10; ++j) ASSERT_TRUE(store_.change(3, [](PlanLasts& lasts) { ++lasts.dbRebuildCount; }));
      });
  }
  EXPECT_EQ(store_.load(3).value().dbRebuildCount, 40u);
}

TEST_F(PlanLastsTest, DistrustsDatesInTheFuture) {
  const Date before = now();
  write(R"({"lastSessionStartDate": 1700000000, "lastSessionEndDate": 9000000000,
            "lastBackUpAndValidateSessionStartDate": 9000000000})");
  PlanLasts lasts = store_.load(3).value();
  EXPECT_GE(lasts.lastSessionStartDate, before);
  EXPECT_EQ(lasts.lastSessionStartDate, lasts.lastSessionEndDate);
  EXPECT_FALSE(lasts.lastCompleteSnapshotCreationDate);  // was never set
  EXPECT_EQ(lasts.lastBackUpAndValidateSessionStartDate, dateFromSeconds(9000000000));
  // A schedule counts from this one, so it must not move on with the clock.
  EXPECT_EQ(written()["lastSessionEndDate"], wholeSecondsSince1970(*lasts.lastSessionEndDate));

  write(R"({"lastSessionStartDate": 9000000000, "lastSessionEndDate": 1700000000})");
  lasts = store_.load(3).value();
  EXPECT_LE(lasts.lastSessionStartDate, now());
  EXPECT_EQ(lasts.lastSessionEndDate, dateFromSeconds(1700000000)) << "the backup is still due";

  // This date in the file stands for "none", and says nothing about the clock.
  write(R"({"lastSessionEndDate": 1700000000, "lastCompleteSnapshotCreationDate": 64092211200})");
  lasts = store_.load(3).value();
  EXPECT_EQ(lasts.lastSessionEndDate, dateFromSeconds(1700000000));
  EXPECT_FALSE(lasts.lastCompleteSnapshotCreationDate);
}

TEST_F(PlanLastsTest, SetsADamagedFileAside) {
  for (const char* text : {"", "{\"dbRebuildCount\": 5", "[]"}) {
    write(text);
    EXPECT_EQ(store_.load(3).value().dbRebuildCount, 0u);
    ASSERT_TRUE(store_.change(3, [](PlanLasts& lasts) { ++lasts.dbRebuildCount; }));
    EXPECT_EQ(store_.load(3).value().dbRebuildCount, 1u);
    EXPECT_EQ(textOf(contentsOfFile(store_.pathForId(3) + ".damaged").value()), text);
  }
}

}  // namespace
}  // namespace kiv
