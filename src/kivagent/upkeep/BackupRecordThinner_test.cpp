#include "kivagent/upkeep/BackupRecordThinner.h"

#include "backupset/read/CachedFile.h"
#include "kivagent/upkeep/TestRecords.h"

namespace kiv {
namespace {

using std::chrono::days;
using std::chrono::hours;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class BackupRecordThinnerTest : public TestRecords {
 protected:
  Result<> thin(OpDelegate* opDelegate = nullptr) {
    return BackupRecordThinner(plan_, {"A", "B", "unknown"}, environment()).thinBackupRecords(opDelegate);
  }
};

TEST_F(BackupRecordThinnerTest, DeletesWhatNobodyKeeps) {
  const auto newest = putRecord("A", hours(2));
  const auto complete = putRecord("A", days(1), {.isComplete = true});
  const auto locked = putRecord("A", days(2), {.isComplete = true, .backupPlanJSON = {{"objectLockDays", 3}}});
  const auto archived = putRecord("A", days(3), {.isComplete = true, .archived = true});
  const auto used = putRecord("A", days(4), {.isComplete = true});
  putRecord("A", days(5), {.isComplete = true, .backupPlanJSON = {{"objectLockDays", 3}}});
  putRecord("A", days(6));
  putRecord("unknown", days(1));
  putRecord("unknown", days(2));
  const size_t packs = packFiles();
  {
    const RecordsInUse::Use use(inUse_, {dbId_, uuid_, used});
    ASSERT_TRUE(thin());
  }
  EXPECT_THAT(records("A"), ElementsAre(newest, complete, locked, archived, used));
  EXPECT_EQ(records("unknown").size(), 2);
  EXPECT_EQ(deleted_, "AA");
  EXPECT_EQ(packFiles(), packs - 2);
  EXPECT_THAT(lines_, Contains("Retention: A: Condensed backup record list from 5 to 3 backup record(s)"));

  lines_.clear();
  ASSERT_TRUE(thin());
  EXPECT_THAT(records("A"), ElementsAre(newest, complete, locked, archived)) << "the restore has ended";
  lines_.clear();
  ASSERT_TRUE(thin());
  EXPECT_THAT(lines_, ElementsAre("Retention: A: Did not modify backup record list."));
  plan_.backupFolderPlansByUUID["A"].skipDuringBackup = true;
  lines_.clear();
  ASSERT_TRUE(thin());
  EXPECT_THAT(lines_, IsEmpty());
}

TEST_F(BackupRecordThinnerTest, ARecordThatIsGoneOrLacksDataStandsForNoOther) {
  const auto missing = putRecord("A", hours(0), {.isComplete = true});
  const auto newest = putRecord("A", hours(1), {.isComplete = true}), newestWhole = putRecord("A", hours(2));
  const auto lost = putRecord("A", days(1), {.isComplete = true}), good = putRecord("A", days(2), {.isComplete = true});
  putRecord("A", days(3), {.isComplete = true});
  execute(fmt::format("UPDATE backup_records SET unreadable = 1 WHERE relative_path = '{}'", newest));
  execute(fmt::format("INSERT INTO absent_trees (backup_record_id, path) "
                      "SELECT id, 'treepacks' FROM backup_records WHERE relative_path = '{}'",
                      lost));
  execute(fmt::format("UPDATE backup_records SET missing_since = 1 WHERE relative_path = '{}'", missing));
  fs_->files.erase(missing);  // the copy on this computer stays
  ASSERT_TRUE(thin());
  EXPECT_EQ(records("A").size(), 5) << "the newest record may need anything, so that no data could be removed";
  execute(fmt::format("INSERT INTO given_up VALUES ('{}')", newest));
  ASSERT_TRUE(thin());
  EXPECT_THAT(records("A"), ElementsAre(newest, newestWhole, good));
}

TEST_F(BackupRecordThinnerTest, TestRecordsStandForNoOther) {
  const std::string test(BackupRecord::kTestMark);
  const auto newest = putRecord("A", hours(1), {.isComplete = true, .agentMark = test});
  const auto real = putRecord("A", hours(2), {.isComplete = true});
  putRecord("A", hours(3), {.isComplete = true});
  ASSERT_TRUE(thin());
  EXPECT_THAT(records("A"), ElementsAre(newest, real));
}

TEST_F(BackupRecordThinnerTest, AFailureStaysInItsFolder) {
  for (const std::string folder : {"A", "B"})
    for (int i = 1; i < 4; ++i) putRecord(folder, days(i));
  const std::string damaged = records("A").back();
  CachedFile(slfs_, uuid_, damaged).removeCachedFile();
  fs_->files[damaged] = Bytes(200, 1);
  fs_->beforeRead = [&](std::string_view, const std::string& path) -> Result<> {
    return path == damaged ? Result<>(fail("Test", 1, "no answer")) : Result<>();
  };
  const size_t packs = packFiles();

  const auto thinned = thin();
  ASSERT_FALSE(thinned);
  EXPECT_EQ(records("A").size(), 3);
  EXPECT_EQ(records("B").size(), 1);
  EXPECT_EQ(packFiles(), packs - 2) << "their space is free";

  // A record that is damaged or gone doesn't count, and the others are thinned without it.
  fs_->beforeRead = nullptr;
  lines_.clear();
  ASSERT_TRUE(thin());
  EXPECT_EQ(records("A").size(), 2);
  EXPECT_THAT(lines_, testing::Contains(HasSubstr(damaged)));
  fs_->files.erase(damaged);
  ASSERT_TRUE(thin());
  EXPECT_EQ(records("A").size(), 1);
}

TEST_F(BackupRecordThinnerTest, RecordsOfTheFutureWaitForTheirTime) {
  const auto later = putRecord("A", -hours(2), {.isComplete = true}), latest = putRecord("A", -days(300));
  for (int i = 3; i > 0; --i) putRecord("A", days(i), {.isComplete = true});
  const auto newest = records("A").front();
  ASSERT_TRUE(thin());
  EXPECT_THAT(records("A"), ElementsAre(newest, latest, later));
}

TEST_F(BackupRecordThinnerTest, WaitsADayAfterYearsWithoutABackup) {
  for (const auto age : {days(3001), days(3000)}) putRecord("A", age, {.isComplete = true});
  putRecord("A", hours(1), {.isComplete = true});
  ASSERT_TRUE(thin());
  EXPECT_EQ(records("A").size(), 3) << "the clock may be ahead";
  putRecord("A", days(2), {.isComplete = true});
  ASSERT_TRUE(thin());
  EXPECT_EQ(records("A").size(), 1);
}

TEST_F(BackupRecordThinnerTest, AStopEndsIt) {
  struct Stop final : OpDelegate {
    Result<> opShouldContinue() override { return fail("Test", -7, "abort requested"); }
  } stop;
  for (const std::string folder : {"A", "B"})
    for (int i = 1; i < 4; ++i) putRecord(folder, days(i));
  const auto thinned = thin(&stop);
  ASSERT_FALSE(thinned);
  EXPECT_EQ(thinned.error().code(), -7);
  EXPECT_EQ(records("B").size(), 3);
}

}  // namespace
}  // namespace kiv
