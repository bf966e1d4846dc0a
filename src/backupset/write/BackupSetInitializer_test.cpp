/*
 * Runs the initializer against an in-memory storage location and compares its error text, the
 * files it wrote and the saved plan. The fixture itself serves as the plan store, so a plan saved
 * by one run is the input of the next, and a second call to initialize() tests an existing set.
 * Passwords are set through a real secret store between runs.
 */
#include "backupset/write/BackupSetInitializer.h"

#include "backupset/format/BackupConfig.h"
#include "backupset/index/TestIndex.h"
#include "backupset/read/TestLocation.h"
#include "backupset/write/TestBackupRecordCreator.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;

class BackupSetInitializerTest : public TestLocation, public TestIndex, public PlanStore, public VolumeLookup {
 protected:
  BackupSetInitializerTest() {
    fs_->beforeChange = [this](auto, const std::string& path) -> Result<> {
      // Cuts off the set's directory, so that "/<set>/backupconfig.json" is noted as
      // "backupconfig.json". The empty result lets the change go on.
      written_.push_back(path.substr(at("").size()));
      return {};
    };
    // Secrets outlive a test, so that each has a plan of its own.
    plan_.planDbId = dbId_;
    plan_.planUUID = uuid_;
    plan_.name = "my plan";
    plan_.isEncrypted = true;
    plan_.backupFolderPlansByUUID = {{"A", {.backupFolderUUID = "A"}}, {"B", {.backupFolderUUID = "B"}}};
  }
  Result<BackupPlan> saveBackupPlan(const BackupPlan& plan) override {
    ++saves_;
    // Keeping the saved plan is what turns the set into an existing one for later runs.
    return plan_ = plan;
  }
  Result<Volume> volumeForDiskIdentifier(const std::string&) override { return Volume(); }
  Result<Volume> volumeForMountPoint(const std::string&) override {
    return Volume{.diskIdentifier = "ROOT", .mountPoint = "/"};
  }
  Result<Volume> volumeForPath(const std::string&) override { return Volume(); }

  // Returns what is wrong, or an empty text.
  std::string initialize() {
    // Leaves only the changes of the run that follows.
    written_.clear();
    const auto plan = BackupSetInitializer(plan_, slfs_, secrets_, {}).initializeBackupSet(*this, nullptr);
    return plan ? "" : plan.error().description();
  }
  void setPassword(const std::string& password) {
    ASSERT_TRUE(secrets_.save(Secret::encryptionPasswordForBackupPlanDbId(dbId_), password));
  }

  // Declared before secrets_, which is built with it.
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  BackupPlan plan_;
  int saves_ = 0;
  std::vector<std::string> written_;
};

TEST_F(BackupSetInitializerTest, MakesTheFilesOfANewSetOnly) {
  EXPECT_EQ(initialize(), "Backup plan has no encryption key");
  // The missing key was noticed before any file was written.
  EXPECT_THAT(fs_->files, IsEmpty());
  setPassword("password");
  EXPECT_EQ(initialize(), "");
  const auto copy = MatchesRegex("keyset_history/encryptedkeyset_[0-9]+.dat");
  EXPECT_THAT(written_, ElementsAre("encryptedkeyset.dat", copy, "backupfolders.json", "backupconfig.json"));
  const std::string copyOfKeys = at(written_[1]);
  EXPECT_TRUE(plan_.backupSetIsInitialized);
  EXPECT_EQ(saves_, 1);
  const auto config = BackupConfig::fromData(fs_->files[at("backupconfig.json")]).value();
  EXPECT_EQ(config.backupName, "my plan");
  EXPECT_TRUE(config.isEncrypted);

  EXPECT_EQ(initialize(), "");
  EXPECT_THAT(written_, IsEmpty());
  EXPECT_EQ(saves_, 1);

  // With a copy left, the lost key-set file would be restored from it instead of reported.
  fs_->files.erase(copyOfKeys);
  // The key-set file has to come first. In the next round it is back without a copy, so the
  // initializer writes both again before it notices the missing JSON file.
  for (const auto& [file, error] : std::vector<std::pair<std::string, std::string>>{
           {"encryptedkeyset.dat", "Backup set encryption data file " + at("encryptedkeyset.dat") + " is missing"},
           {"backupfolders.json", "Backup configuration file 'backupfolders.json' is missing"},
           {"backupconfig.json", "Backup configuration file 'backupconfig.json' is missing"}}) {
    const Bytes content = std::exchange(fs_->files[at(file)], {});
    fs_->files.erase(at(file));
    EXPECT_EQ(initialize(), error);
    // Put back, so that each round lacks just one file.
    fs_->files[at(file)] = content;
  }
  fs_->files.clear();
  // An emptied directory is reported as a whole, before the single files are looked at.
  EXPECT_EQ(initialize(), "Backup set directory " + uuid_ + " is missing or empty");
  EXPECT_THAT(fs_->files, IsEmpty());
}

TEST_F(BackupSetInitializerTest, ChangesTheKeySetToTheStoredPassword) {
  setPassword("first");
  ASSERT_EQ(initialize(), "");
  const Bytes before = fs_->files[at("encryptedkeyset.dat")];
  setPassword("second");
  ASSERT_EQ(initialize(), "");
  const Bytes after = fs_->files[at("encryptedkeyset.dat")];
  EXPECT_FALSE(KeySet::openWithPassword(after, "first"));
  // Only the wrapping changes with the password. The key inside stays the same, so data stored
  // earlier can still be read.
  EXPECT_EQ(KeySet::openWithPassword(after, "second").value().encryptionKey(),
            KeySet::openWithPassword(before, "first").value().encryptionKey());
  EXPECT_THAT(written_, ElementsAre("encryptedkeyset.dat", testing::_));
  // The stored password now matches the key set and the copy equals the file, so there is nothing
  // to write.
  ASSERT_EQ(initialize(), "");
  EXPECT_THAT(written_, IsEmpty());
}

TEST_F(BackupSetInitializerTest, TestRecordsFillASet) {
  setPassword("password");
  ASSERT_EQ(initialize(), "");
  ASSERT_TRUE(TestBackupRecordCreator::createTestBackupRecords(plan_, slfs_, secrets_, *this, *db_));
  // Each folder has 263 different dates, and the first and last lie 15465602 seconds apart, which
  // is 179 days (179 * 86400 = 15465600) and 2 seconds.
  EXPECT_THAT(rows("SELECT backup_folder_uuid, COUNT(DISTINCT date_created), MAX(date_created) - MIN(date_created) "
                   "FROM backup_records GROUP BY backup_folder_uuid"),
              ElementsAre("A|263|15465602", "B|263|15465602"));
}

}  // namespace
}  // namespace kiv
