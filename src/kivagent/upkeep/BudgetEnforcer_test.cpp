#include "kivagent/upkeep/BudgetEnforcer.h"

#include "backupset/index/BlobIndex.h"
#include "backupset/index/ObjectLocks.h"
#include "backupset/index/Removal.h"
#include "backupset/read/CachedFile.h"
#include "kivagent/upkeep/TestRecords.h"

namespace kiv {
namespace {

using std::chrono::days;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

class BudgetEnforcerTest : public TestRecords {
 protected:
  Result<> enforce() {
    lines_.clear();
    return BudgetEnforcer(plan_, {"A", "B", "unknown"}, location_, environment()).enforceBudget(nullptr);
  }
  // Sets the budget to the data of that many records, all of which are about as large.
  void leaveRoomFor(double recordCount) {
    const auto stored = static_cast<double>(db_->totalStoredBytes().value());
    plan_.budgetGB = stored / static_cast<double>(packFiles()) * recordCount / 1e9;
  }

  StorageLocation location_{.providerType = "s3", .regionName = "us-east-1"};
};

TEST_F(BudgetEnforcerTest, DeletesTheOldestUntilTheRestFits) {
  const auto newestOfA = putRecord("A", days(1)), laterOfA = putRecord("A", days(3));
  putRecord("A", days(5));
  const auto newestOfB = putRecord("B", days(2)), laterOfB = putRecord("B", days(4));
  putRecord("B", days(6));
  const auto onlyOne = putRecord("unknown", days(9));
  ASSERT_TRUE(writer_.putBlob(bytesOf("in no record"), "", "A", buffers_, {}));
  plan_.budgetGB = static_cast<double>(db_->totalStoredBytes().value()) / 1e9;
  ASSERT_TRUE(enforce());
  EXPECT_EQ(deleted_, "");
  EXPECT_THAT(lines_, AllOf(Contains(HasSubstr("size before budget")), Contains(HasSubstr("size after budget")),
                            Contains(HasSubstr("is less than or equal to the budget maximum 0 GB"))));

  leaveRoomFor(5.5);
  ASSERT_TRUE(enforce());
  EXPECT_EQ(deleted_, "BA") << "the older one first";
  EXPECT_EQ(packFiles(), 5);
  EXPECT_THAT(lines_, Contains(HasSubstr("is now less than or equal")));

  leaveRoomFor(2.5);
  ASSERT_TRUE(enforce());
  EXPECT_EQ(deleted_, "BA") << "three must stay";
  EXPECT_THAT(lines_, Contains(HasSubstr("can't reach the budget: the data that must stay take")));
  leaveRoomFor(3.5);
  ASSERT_TRUE(enforce());
  EXPECT_EQ(deleted_, "BABA");
  EXPECT_THAT(records("A"), ElementsAre(newestOfA));
  EXPECT_THAT(records("B"), ElementsAre(newestOfB));
  EXPECT_THAT(records("unknown"), ElementsAre(onlyOne));
  leaveRoomFor(2.5);
  ASSERT_TRUE(enforce());
  EXPECT_THAT(lines_, Contains(HasSubstr("No backup records available to delete")));
}

TEST_F(BudgetEnforcerTest, SparesWhatMustStay) {
  const auto newest = putRecord("A", days(1)), complete = putRecord("A", days(2), {.isComplete = true});
  const auto archived = putRecord("A", days(3), {.isComplete = true, .archived = true});
  const auto locked = putRecord("A", days(4), {.backupPlanJSON = {{"objectLockDays", 5}}});
  const auto used = putRecord("A", days(5)), refused = putRecord("A", days(6));
  putRecord("A", days(7));
  for (int i = 1; i < 4; ++i) putRecord("B", days(i));
  plan_.backupFolderPlansByUUID["B"].skipDuringBackup = true;
  const RecordsInUse::Use use(inUse_, {dbId_, uuid_, used});
  fs_->beforeChange = [&](std::string_view, const std::string& path) -> Result<> {
    if (path != refused) return {};
    return fail(Error("S3ServiceErrorDomain", -51002, {{"HTTPStatusCode", int64_t{403}}}));
  };
  plan_.objectLockDays = 1;
  BackupSetCleaner cleaner(slfs_, plan_, nullptr, *db_);
  leaveRoomFor(8.5);  // of 10
  auto environment = this->environment();
  ASSERT_TRUE(BudgetEnforcer(plan_, {"A", "B"}, location_,
                             {environment.reader, cleaner, environment.index, inUse_, dbId_, environment.writeLine,
                              environment.recordWasDeleted})
                  .enforceBudget(nullptr));
  EXPECT_THAT(records("A"), ElementsAre(newest, complete, archived, locked, used, refused));
  EXPECT_THAT(records("B"), SizeIs(3));
  EXPECT_EQ(deleted_, "A");
  EXPECT_THAT(lines_, Contains(HasSubstr("No more backup records available to delete")));
}

TEST_F(BudgetEnforcerTest, DeletesNothingInVain) {
  for (int i = 1; i < 4; ++i) putRecord("A", days(i));
  leaveRoomFor(1.5);
  const std::string oldest = records("A").back();
  execute("UPDATE pack_files SET locked_until = unixepoch() + 60");
  ASSERT_TRUE(enforce());
  EXPECT_THAT(records("A"), SizeIs(3)) << "their data are locked";
  execute("UPDATE pack_files SET locked_until = NULL");

  execute("UPDATE backup_records SET unreadable = 1 WHERE relative_path = '" + oldest + "'");
  EXPECT_FALSE(enforce()) << "the budget is exceeded";
  EXPECT_THAT(records("A"), SizeIs(3)) << "nobody knows what the unreadable one needs";
  EXPECT_THAT(lines_, Contains(HasSubstr("Not enforcing the budget")));
  execute("UPDATE backup_records SET unreadable = 0");

  CachedFile(slfs_, uuid_, oldest).removeCachedFile();
  fs_->files[oldest] = Bytes(200, 1);
  EXPECT_FALSE(enforce());
  EXPECT_THAT(records("A"), SizeIs(3));
}

// Packs that no record needs are left when a run was killed, and then the index was lost.
TEST_F(BudgetEnforcerTest, DeletesNoRecordForWhatNoRecordNeeds) {
  for (int i = 1; i < 4; ++i) putRecord("A", days(i));
  leaveRoomFor(3.5);
  const std::string removable = at("blobpacks/AB/1.pack"), locked = at("blobpacks/AB/2.pack");
  ASSERT_TRUE(db_->inTransaction([&](Connection& db) -> Result<> {
    for (const auto& path : {removable, locked})
      TRY(insertCommittedPackFileWithRelativePath(db, path, false, "STANDARD", 1'000'000, {}, {}, {}));
    TRY(markUnreferencedPackFilesAsUnknown(db));
    return updateLockedUntilForPackFileWithRelativePath(db, locked, now() + days(1));
  }));
  for (const auto& path : {removable, locked}) fs_->files[path];
  ASSERT_TRUE(enforce());
  EXPECT_THAT(records("A"), SizeIs(3));
  EXPECT_FALSE(fs_->files.contains(removable));
  EXPECT_TRUE(fs_->files.contains(locked));
}

TEST_F(BudgetEnforcerTest, KeepsTheNewestWhenAClockWasAhead) {
  putRecord("A", -days(300));
  const auto newest = putRecord("A", days(1));
  putRecord("A", days(2));
  leaveRoomFor(1.5);
  ASSERT_TRUE(enforce());
  EXPECT_THAT(records("A"), ElementsAre(newest));
}

TEST_F(BudgetEnforcerTest, CountsDollars) {
  for (int i = 1; i < 4; ++i) putRecord("A", days(i));
  EXPECT_EQ(enforce().error().description(), "no budget configured");
  execute("UPDATE pack_files SET length = 1000000000000");
  plan_.budgetDollars = 69;
  ASSERT_TRUE(enforce());
  EXPECT_THAT(lines_, Contains("Storage cost $69.00 is less than or equal to the budget maximum $69.00"));
  plan_.budgetDollars = 46.5;
  ASSERT_TRUE(enforce());
  EXPECT_THAT(lines_, Contains("Storage cost $46.00 is now less than or equal to the budget maximum $46.50"));
  EXPECT_THAT(records("A"), SizeIs(2));

  location_.regionName = "moon-1";
  EXPECT_EQ(enforce().error().description(), "unknown AWS region: moon-1");
  location_.providerType = "wasabi";
  EXPECT_EQ(enforce().error().description(), "invalid storage location type for dollar-based budget: wasabi");
}

}  // namespace
}  // namespace kiv
