#include "kivagent/run/BackupSetFiles.h"

#include "kivagent/run/TestRun.h"

namespace kiv {
namespace {

class StoredPlan : public TestRun {
 protected:
  std::string stored() { return std::string(textOf(fs->files[at("backupplan.json")])); }
  void store(std::string_view text) {
    fs->files[at("backupplan.json")] = Bytes(text.begin(), text.end());
    CachedFile(*prepared.slfs, prepared.plan.planUUID, at("backupplan.json")).removeCachedFile();
  }
  bool isCurrent() { return BackupPlan::fromJSON(json::parse(stored()).value()).name == prepared.plan.name; }
};

TEST_F(StoredPlan, FollowsThePlan) {
  auto& run = this->run();
  prepared.plan.name = "first";
  ASSERT_TRUE(storeBackupPlan(run, prepared));
  EXPECT_TRUE(isCurrent());
  fs->beforeChange = [](auto...) -> Result<> { return fail("Test", 1, "must not be written"); };
  EXPECT_TRUE(storeBackupPlan(run, prepared));
  fs->beforeChange = nullptr;

  prepared.plan.name = "second";
  ASSERT_TRUE(storeBackupPlan(run, prepared));
  EXPECT_TRUE(isCurrent());
  for (const char* damaged : {"", "{\"name\":", "[]"}) {
    store(damaged);
    ASSERT_TRUE(storeBackupPlan(run, prepared)) << damaged;
    EXPECT_TRUE(isCurrent()) << damaged;
  }

  // An encrypted plan in a set that is not encrypted may be somebody else's.
  store("KIVO and more");
  EXPECT_EQ(storeBackupPlan(run, prepared).error().code(), -46);
  EXPECT_EQ(stored(), "KIVO and more");
  const auto keySet = std::make_shared<const KeySet>(KeySet::withRandomKeys({}));
  prepared.decryptor = Decryptor::create(keySet).value();
  EXPECT_TRUE(storeBackupPlan(run, prepared)) << "ours, damaged";
  EXPECT_TRUE(isCurrent());
  prepared.decryptor = nullptr;
  store("{}");
  fs->beforeRead = [](auto...) -> Result<> { return fail("Test", 1, "unreachable"); };
  EXPECT_EQ(storeBackupPlan(run, prepared).error().description(), "unreachable");
}

TEST_F(StoredPlan, IsLeftAloneByRunsThatBackUpNothing) {
  request.mode = RunRequest::kRetentionOnly;
  ASSERT_TRUE(storeBackupPlan(run(), prepared));
  EXPECT_TRUE(fs->files.empty());
}

}  // namespace
}  // namespace kiv
