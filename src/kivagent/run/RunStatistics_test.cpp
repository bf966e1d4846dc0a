#include "kivagent/run/RunStatistics.h"

#include <gmock/gmock.h>

#include "kivagent/run/TestRun.h"

namespace kiv {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using Records = std::vector<std::shared_ptr<const BackupRecord>>;

class RunStatistics : public TestRun {
 protected:
  void prepare() {
    auto& run = this->run();
    prepared.index = BackupSetDB::open(fmt::format("{}/stats{}", kTestRoot.directory, run.planDbId()), "aws").value();
    prepared.writer = std::make_unique<BackupSetWriter>(*prepared.slfs, prepared.expandedPlan, nullptr, nullptr, 2,
                                                        *prepared.index, false);
  }
  void putRecord(const std::string& folderUUID, const std::string& storageClass, bool isComplete, uint64_t files) {
    const BackupRecord record{
        .isComplete = isComplete,
        .version = BackupRecord::kCurrentVersion,
        .backupFolderUUID = folderUUID,
        .backupPlanUUID = prepared.plan.planUUID,
        .creationDate = now(),
        .storageClass = storageClass,
        .node = std::make_shared<const Node>(Node{.itemSize = files * 100, .containedFilesCount = files})};
    const auto put = prepared.writer->putBackupRecord(record, {});
    ASSERT_TRUE(put) << put.error().description();
  }

  bool isCentrallyManaged() override { return isManaged_; }
  Result<> saveBackupPlanStats(Json stats, OpDelegate&) override {
    stats_ = std::move(stats);
    return managementAnswer_;
  }
  Result<> uploadKivPremiumStats(const BackupPlan&, uint64_t, const Records& records, OpDelegate&) override {
    premiumRecords_ = records;
    return premiumAnswer_;
  }
  void push(std::string_view command, Json) override {
    if (command == "kivServerComputerRemovedFromSubscription") wasRemoved_ = true;
  }

  bool isManaged_ = true, wasRemoved_ = false;
  Json stats_;
  Records premiumRecords_;
  Result<> premiumAnswer_, managementAnswer_;
};

TEST_F(RunStatistics, SumUpTheNewestRecords) {
  for (const char* uuid : {"A", "B", "C"}) request.plan.backupFolderPlansByUUID[uuid].backupFolderUUID = uuid;
  prepare();
  putRecord("A", "GLACIER", true, 1);
  putRecord("B", "GLACIER_IR", true, 2);
  uploadStats(run(), prepared);
  EXPECT_EQ(stats_["isComplete"], false);  // C has no record
  putRecord("C", "GLACIER", true, 4);
  uploadStats(run(), prepared);
  EXPECT_EQ(stats_["isComplete"], true);
  EXPECT_EQ(stats_["glacierFiles"], 5);
  EXPECT_EQ(stats_["glacierBytes"], 500);
  EXPECT_EQ(stats_["standardFiles"], 2);
  EXPECT_EQ(stats_["standardIAFiles"], 0);
  EXPECT_EQ(stats_.size(), 14u);

  isManaged_ = false;
  stats_ = {};
  uploadStats(run(), prepared);
  EXPECT_TRUE(stats_.is_null());
}

TEST_F(RunStatistics, EndTheRunOfARemovedComputer) {
  request.storageLocation.providerType = "kivpremium";
  for (const char* uuid : {"A", "B"}) request.plan.backupFolderPlansByUUID[uuid].backupFolderUUID = uuid;
  prepare();
  putRecord("A", "STANDARD", false, 1);
  premiumAnswer_ = fail("Test", 401, "who are you?");
  uploadStats(run(), prepared);
  EXPECT_EQ(premiumRecords_.size(), 1u);
  EXPECT_TRUE(wasRemoved_);
  EXPECT_TRUE(stats_.is_null());
  EXPECT_EQ(run().control.stopReason(), "who are you?");
}

TEST_F(RunStatistics, MayFailToArrive) {
  request.storageLocation.providerType = "kivpremium";
  prepare();
  premiumAnswer_ = fail(ServiceSettings::errorDomain, -1, "not configured");
  uploadStats(run(), prepared);
  EXPECT_EQ(logText(), "");
  premiumAnswer_ = fail("Test", 500, "premium is down");
  managementAnswer_ = fail("Test", 500, "management is down");
  uploadStats(run(), prepared);
  EXPECT_THAT(logText(), AllOf(HasSubstr("premium is down"), HasSubstr("management is down")));
  EXPECT_EQ(run().errors.count(), 0u);
}

TEST_F(RunStatistics, GoWithTheActivityLog) {
  prepare();
  run().log.writeLine("a line");
  saveActivityLogForManagement(run(), prepared);
  EXPECT_THAT(logText(), HasSubstr("Saved activity log to storage location"));
  EXPECT_EQ(fs->files.size(), 1u);
}

}  // namespace
}  // namespace kiv
