#include "kivagent/upkeep/BackupRecordThinner.h"

#include "backupset/index/TestIndex.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/TestLocation.h"
#include "backupset/write/BackupSetWriter.h"

namespace kiv {
namespace {

using std::chrono::days;
using std::chrono::hours;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class BackupRecordThinnerTest : public TestLocation, public TestIndex {
 protected:
  BackupRecordThinnerTest() {
    for (const std::string uuid : {"A", "B"})
      plan_.backupFolderPlansByUUID[uuid] = {.backupFolderUUID = uuid, .name = uuid, .blobStorageClass = "STANDARD"};
  }

  // With a file that nobody else has.
  std::string putRecord(const std::string& folder, std::chrono::nanoseconds age, BackupRecord record = {}) {
    const auto text = fmt::format("{} {}", folder, age.count());
    const auto file = writer_.putBlob(bytesOf(text), "file", folder, buffers_, {}).value();
    record.backupFolderUUID = folder;
    record.backupPlanUUID = uuid_;
    record.creationDate = now_ - age;
    record.storageClass = "STANDARD";
    record.node = std::make_shared<const Node>(Node{.dataBlobLocs = {file.blobLoc}});
    EXPECT_TRUE(writer_.putBackupRecord(record, {}));
    return record.relativePath();
  }
  Result<> thin(OpDelegate* opDelegate = nullptr) {
    BackupRecordThinner thinner(plan_, {"A", "B", "unknown"},
                                {.reader = reader_,
                                 .cleaner = cleaner_,
                                 .index = *db_,
                                 .recordsInUse = inUse_,
                                 .storageLocationDbId = dbId_,
                                 .writeLine = [&](const std::string& line) { lines_.push_back(line); },
                                 .recordWasDeleted = [&](auto& folder, auto) { deleted_ += folder; }});
    return thinner.thinBackupRecords(opDelegate);
  }
  size_t packFiles() const { return rows("SELECT 1 FROM pack_files").size(); }
  std::vector<std::string> records(const std::string& folder) {
    return reader_.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder, nullptr).value();
  }

  const Date now_ = now();
  BackupPlan plan_{.planUUID = uuid_, .cpuUsage = 100};
  BufferSet buffers_{"test"};
  BackupSetWriter writer_{slfs_, plan(), nullptr, nullptr, 2, *db_, false};
  BackupSetCleaner cleaner_{slfs_, plan(), nullptr, *db_};
  const BackupRecordReader reader_{slfs_, uuid_, nullptr};
  RecordsInUse inUse_;
  std::vector<std::string> lines_;
  std::string deleted_;

 private:
  BackupPlan plan() const {
    BackupPlan plan{.planUUID = uuid_};
    for (const std::string uuid : {"A", "B", "unknown"})
      plan.backupFolderPlansByUUID[uuid] = {.backupFolderUUID = uuid, .blobStorageClass = "STANDARD"};
    return plan;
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

TEST_F(BackupRecordThinnerTest, ARecordWithoutItsDataStandsForNoOther) {
  const auto newest = putRecord("A", hours(1), {.isComplete = true}), newestWhole = putRecord("A", hours(2));
  const auto lost = putRecord("A", days(1), {.isComplete = true}), good = putRecord("A", days(2), {.isComplete = true});
  putRecord("A", days(3), {.isComplete = true});
  for (const auto& path : {newest, lost})
    execute(fmt::format("UPDATE backup_records SET unreadable = 1 WHERE relative_path = '{}'", path));
  ASSERT_TRUE(thin());
  EXPECT_THAT(records("A"), ElementsAre(newest, newestWhole, good));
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

  // One that is damaged or gone doesn't count, but keeps nothing else from going.
  fs_->beforeRead = nullptr;
  lines_.clear();
  ASSERT_TRUE(thin());
  EXPECT_EQ(records("A").size(), 2);
  EXPECT_THAT(lines_, testing::Contains(HasSubstr(damaged)));
  fs_->files.erase(damaged);
  ASSERT_TRUE(thin());
  EXPECT_EQ(records("A").size(), 1);
}

TEST_F(BackupRecordThinnerTest, KeepsAllWhenTheClockIsBehind) {
  putRecord("A", -hours(25));
  for (int i = 0; i < 3; ++i) putRecord("A", hours(i));
  ASSERT_TRUE(thin());
  EXPECT_EQ(records("A").size(), 4);
  EXPECT_THAT(lines_, ElementsAre(HasSubstr("Skipped")));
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
