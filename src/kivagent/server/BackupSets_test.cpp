#include "kivagent/server/BackupSets.h"

#include <gmock/gmock.h>

#include "kivagent/server/BackupSetJobs.h"
#include "kivagent/server/TestServer.h"

namespace kiv {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

class BackupSetsTest : public TestServer {
 protected:
  BackupRecordsRequest request(const BackupPlan& plan, const std::optional<std::string>& password = {}) const {
    return {*plan.storageLocationDbId, plan.planUUID, plan.backupFolderPlansByUUID.begin()->first, password};
  }
  Json records(const BackupPlan& plan, const std::optional<std::string>& password = {}) {
    return valueOf(backupRecordsJSON(*server_, request(plan, password), {}, {}))["backupRecords"];
  }
  Activity restore(const Json& params) {
    const auto started = startRestoreJob(*server_, params);
    EXPECT_TRUE(started) << started.error().description();
    return started ? waitForEnd(started->uuid) : Activity();
  }
};

TEST_F(BackupSetsTest, EncryptedSetIsReadAndRestoredWithItsPassword) {
  const BackupPlan plan = addPlan("password");
  write("source/folder/a", "first");
  write("source/b", "other");
  EXPECT_EQ(backUp(plan).errorCount, 0);
  valueOf(deleteBackupPlan(*server_, *plan.planDbId));  // and with it the key

  const int64_t location = *plan.storageLocationDbId;
  EXPECT_EQ(snapshotJSON(*server_, location, plan.planUUID, "wrong").error().code(), -46);
  const Json folders = valueOf(snapshotJSON(*server_, location, plan.planUUID, "password"))["backupFolderInfos"];
  ASSERT_EQ(folders.size(), 1);
  EXPECT_EQ(folders[0]["name"], "source");

  const Json record = records(plan, "password").at(0);
  EXPECT_EQ(valueOf(backupRecordJSON(*server_, request(plan, "password"), {}, false)), record) << "the newest";
  const auto blobLoc = BlobLoc::fromJSON(record["node"]["treeBlobLoc"]).value();
  const auto tree = valueOf(treeWithBlobLoc(*server_, blobLoc, location, plan.planUUID, "password"));
  EXPECT_TRUE(tree.childNodeWithName("folder"));

  Json params{{"storageLocationId", location},
              {"planUUID", plan.planUUID},
              {"backupRecordRelativePath", record["relativePath"]},
              {"selectedRelativePath", "/folder/a"},
              {"destinationParams", {{"path", at("restored")}, {"restoreOption", "folder"}}}};
  EXPECT_EQ(startRestoreJob(*server_, params).error().code(), -46);
  params["encryptionPassword"] = "password";
  const Activity restored = restore(params);
  EXPECT_EQ(restored.errorCount, 0);
  EXPECT_EQ(restored.restoreDestination, at("restored"));
  EXPECT_EQ(read(at("restored")), "first");

  params.erase("selectedRelativePath");
  EXPECT_THAT(startRestoreJob(*server_, params).error().description(), HasSubstr("no selectedRelativePath"));
}

TEST_F(BackupSetsTest, SearchResultIsRestored) {
  const BackupPlan plan = addPlan("password");
  write("source/folder/a", "first");
  backUp(plan);
  const Json params{{"storageLocationDbId", *plan.storageLocationDbId},
                    {"planUUID", plan.planUUID},
                    {"backupRecordRelativePath", records(plan)[0]["relativePath"]},
                    {"selectedRelativePath", "/folder/a"},
                    {"destinationParams", {{"path", at("restored")}}}};
  const auto started = valueOf(restoreFromSearchResult(*server_, params));
  EXPECT_THAT(started.selectedKeys, testing::ElementsAre(at("source/folder/a")));
  EXPECT_EQ(waitForEnd(started.uuid).errorCount, 0);
  EXPECT_EQ(read(at("restored")), "first");
}

TEST_F(BackupSetsTest, DeletingTheNewestRecordMakesTheNextBackupReadEverything) {
  const BackupPlan plan = addPlan();
  write("source/a", "first");
  backUp(plan);
  write("source/a", "second");
  backUp(plan);
  const Json before = records(plan);
  ASSERT_EQ(before.size(), 2);

  const auto& [location, set, folder, password] = request(plan);
  const Date newest = json::date(before[0], "creationDate").value();
  {
    const RecordsInUse::Use use(server_->recordsInUse, {location, set, before[0]["relativePath"]});
    EXPECT_THAT(deleteBackupRecord(*server_, location, set, folder, newest).error().description(), HasSubstr("in use"));
  }
  EXPECT_TRUE(deleteBackupRecord(*server_, location, set, folder, newest));
  EXPECT_TRUE(deleteBackupRecord(*server_, location, set, folder, newest)) << "may be repeated";
  EXPECT_EQ(records(plan), Json::array({before[1]}));
  EXPECT_GE(pushCount("kivServerBackupRecordWasDeleted"), 1);

  EXPECT_EQ(backUp(plan).errorCount, 0);
  const Json after = records(plan);
  ASSERT_EQ(after.size(), 2);
  EXPECT_EQ(restore({{"storageLocationId", location},
                     {"planUUID", set},
                     {"backupRecordRelativePath", after[0]["relativePath"]},
                     {"selectedRelativePaths", {"/a"}},
                     {"destinationParams", {{"path", at("restored")}}}})
                .errorCount,
            0);
  EXPECT_EQ(read(at("restored")), "second");
}

TEST_F(BackupSetsTest, WholeSetsAreCopiedAndDeleted) {
  const BackupPlan plan = addPlan();
  write("source/a", "content");
  backUp(plan);
  const int64_t location = *plan.storageLocationDbId;
  const std::string stored = at("location/" + plan.planUUID), copy = at("copies/" + plan.planUUID);

  EXPECT_EQ(waitForEnd(downloadBackupSet(*server_, location, plan.planUUID, at("copies"))->uuid).errorCount, 0);
  EXPECT_TRUE(std::filesystem::exists(copy + "/backupconfig.json"));
  EXPECT_THAT(uploadBackupSet(*server_, copy, location).error().description(), HasSubstr("already"));
  EXPECT_THAT(uploadBackupSet(*server_, at("source"), location).error().description(), HasSubstr("UUID"));

  EXPECT_THAT(recoverDeletedBackupSet(*server_, location, plan.planUUID).error().description(),
              HasSubstr("only supported for"));
  EXPECT_EQ(waitForEnd(deleteBackupSet(*server_, location, plan.planUUID)->uuid).errorCount, 0);
  EXPECT_FALSE(std::filesystem::exists(stored));
  EXPECT_EQ(waitForEnd(uploadBackupSet(*server_, copy, location)->uuid).errorCount, 0);
  EXPECT_EQ(records(plan).size(), 1);
  EXPECT_EQ(contentsOfDirectory(at("location")).value(), std::vector{plan.planUUID}) << "and nothing beside it";

  const size_t before = pushCount();
  valueOf(thinBackupRecords(*server_, *plan.planDbId, 1));
  EXPECT_EQ(waitForEnd([](const Activity& activity) { return activity.subType == "retention"; }, before).errorCount, 0);
  valueOf(deleteBackupPlan(*server_, *plan.planDbId));
  EXPECT_FALSE(thinBackupRecords(*server_, *plan.planDbId, 1)) << "another plan may have the set now";
}

TEST_F(BackupSetsTest, PlanOfADeletedSetBeginsANewOne) {
  const BackupPlan plan = addPlan("password");
  write("source/a", "content");
  backUp(plan);
  const int64_t location = *plan.storageLocationDbId;
  auto held = server_->locks.tryLease(location, plan.planUUID);
  const auto deletion = valueOf(deleteBackupSet(*server_, location, plan.planUUID));
  const size_t before = pushCount();
  valueOf(startBackupPlan(*server_, *plan.planDbId, RunRequest::kBackup));  // it waits for the set, too
  held.reset();
  EXPECT_EQ(waitForEnd(deletion.uuid).errorCount, 0);
  const auto isBackup = [](const Activity& activity) { return activity.type == "backup" && !activity.aborted; };
  EXPECT_EQ(waitForEnd(isBackup, before).errorCount, 0);
  EXPECT_EQ(backUp(plan).errorCount, 0);
  const Json record = records(plan, "password").at(0);
  EXPECT_EQ(restore({{"storageLocationId", location},
                     {"planUUID", plan.planUUID},
                     {"backupRecordRelativePath", record["relativePath"]},
                     {"selectedRelativePaths", {"/a"}},
                     {"encryptionPassword", "password"},
                     {"destinationParams", {{"path", at("restored")}}}})
                .errorCount,
            0);
  EXPECT_EQ(read(at("restored")), "content");
}

}  // namespace
}  // namespace kiv
