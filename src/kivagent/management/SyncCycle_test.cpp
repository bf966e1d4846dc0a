#include "kivagent/management/SyncCycle.h"

#include <gmock/gmock.h>

#include "kivagent/management/SyncReply.h"
#include "kivagent/management/TestManagement.h"
#include "kivagent/server/BackupSets.h"

namespace kiv {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

std::string seal(std::string_view secret) {
  return ProEncryptedObject::encrypt(bytesOf(secret), testKey()).value();
}

class SyncCycleTest : public TestManagement {
 protected:
  SyncCycleTest() { restart(); }
  ~SyncCycleTest() override { cycle_.reset(); }

  void restart() {
    cycle_.reset();
    end();
    start();
    cycle_ = std::make_unique<SyncCycle>(*server_, [this] { ++passwordChanges_; });
  }
  // Answers what the service has received, or the error.
  Result<Json> sync() {
    Stoppable never("");
    TRY(cycle_->run(never));
    return request_;
  }

  Json location(const std::string& uuid) {
    return {{"uuid", uuid}, {"active", true}, {"providerType", "folder"}, {"name", uuid}, {"path", at("location")}};
  }
  Json plan(const std::string& uuid) {
    return {{"planUUID", uuid},
            {"active", true},
            {"storageLocationUUID", "L"},
            {"scheduleJSON", {{"type", "Manual"}}},
            {"isEncrypted", true},
            {"encryptedEncryptionPassword", seal("password of " + uuid)},
            {"macBackupFolderPlansByUUID",
             {{kFolderUUID, {{"localPath", at("source")}, {"wildcardExcludes", {"/home", "/Users/a", "*.tmp"}}}}}}};
  }
  std::vector<std::string> activePlans() {
    std::vector<std::string> uuids;
    for (const BackupPlan& plan : valueOf(server_->plans.activeBackupPlans())) uuids.push_back(plan.planUUID);
    return uuids;
  }

  static constexpr const char* kFolderUUID = "00000000-0000-0000-0000-00000000000F";
  const std::string A = "00000000-0000-0000-0000-00000000000A", B = "00000000-0000-0000-0000-00000000000B",
                    C = "00000000-0000-0000-0000-00000000000C";

  int passwordChanges_ = 0;
  std::unique_ptr<SyncCycle> cycle_;
};

TEST_F(SyncCycleTest, a_group_brings_plans_and_takes_them_away) {
  const BackupPlan own = addPlan();
  reply_["updatedStorageLocations"] = {location("L")};
  reply_["updatedBackupPlans"] = {plan(A)};
  valueOf(sync());
  EXPECT_THAT(activePlans(), testing::UnorderedElementsAre(own.planUUID, A));
  const BackupPlan brought = valueOf(backupPlanWithUUID(*server_, A));
  EXPECT_TRUE(brought.managed);
  EXPECT_FALSE(setEncryptionPassword(*server_, *brought.planDbId, "new"));
  EXPECT_THAT(brought.backupFolderPlansByUUID.at(kFolderUUID).wildcardExcludes,
              AllOf(Contains("/home/a"), Contains("*.tmp"), Contains("/proc"), Not(Contains("/home"))));
  EXPECT_EQ(backUp(brought).errorCount, 0u);

  // The service repeats itself. That neither restarts the backup nor writes anything, also after a run has noted things
  // in the plan and its location.
  valueOf(sync());
  const size_t before = pushCount();
  valueOf(sync());
  EXPECT_EQ(pushCount(), before);

  const auto password = Secret::encryptionPasswordForBackupPlanDbId(*brought.planDbId);
  EXPECT_EQ(valueOf(server_->secrets.load(password)), "password of " + A);
  const Json group = reply_;
  reply_ = Json::object();
  valueOf(sync());
  EXPECT_THAT(activePlans(), testing::ElementsAre(own.planUUID));
  EXPECT_FALSE(server_->secrets.load(password));
  reply_ = group;
  valueOf(sync());
  EXPECT_EQ(valueOf(backupPlanWithUUID(*server_, A)).planDbId, brought.planDbId);
  EXPECT_EQ(backUp(brought).errorCount, 0u);

  join("other");
  valueOf(sync());
  EXPECT_THAT(activePlans(), testing::ElementsAre(own.planUUID));
}

TEST_F(SyncCycleTest, what_is_wrong_stops_nothing_else) {
  reply_["updatedStorageLocations"] = {location("L")};
  reply_["updatedBackupPlans"] = {plan(A), plan(B), plan(C), 7};
  reply_["updatedBackupPlans"][1]["encryptedEncryptionPassword"] = "KPEOV1";
  reply_["commands"] = {7, {{"commandUUID", "1"}, {"props", {{"command", "dance"}}}}};
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(sync().error().description(), HasSubstr("backup plan " + B));
    EXPECT_THAT(activePlans(), testing::ElementsAre(A, C));
  }
  const Json& responses = request_["commandResponses"];
  ASSERT_FALSE(responses.empty());
  EXPECT_EQ(responses.back()["error"]["userInfo"]["NSLocalizedDescription"]["value"], "unknown command: dance");
}

TEST_F(SyncCycleTest, the_service_hears_of_every_change) {
  const BackupPlan own = addPlan("password");
  ASSERT_TRUE(server_->settings.setAppPassword("app password").has_value());
  EXPECT_FALSE(valueOf(sync()).contains("settings"));  // the group's key comes with this one
  reply_["settings"] = {{"encryptedAppPassword", seal("app password")}, {"logLevel", 2}};

  status_ = 400;
  EXPECT_FALSE(sync());
  status_ = 200;
  duringRequest_ = [&] { valueOf(server_->settings.setHideMenubarIcon(true)); };
  Json request = valueOf(sync());
  duringRequest_ = [] {};
  EXPECT_EQ(request["settings"]["hideMenubarIcon"], false);
  EXPECT_EQ(textOf(valueOf(ProEncryptedObject::decrypt(request["settings"]["encryptedAppPassword"].get<std::string>(),
                                                       testKey()))),
            "app password");
  ASSERT_EQ(request["updatedBackupPlans"].size(), 1u);
  EXPECT_TRUE(request["updatedBackupPlans"][0].contains("encryptedDerivedEncryptionKey"));
  EXPECT_EQ(request["updatedStorageLocations"][0]["uuid"], request["updatedBackupPlans"][0]["storageLocationUUID"]);

  request = valueOf(sync());
  EXPECT_EQ(request["settings"]["hideMenubarIcon"], true);
  EXPECT_EQ(request["settings"]["logLevel"], 2);
  EXPECT_TRUE(request["updatedBackupPlans"].empty());
  EXPECT_FALSE(valueOf(sync()).contains("settings"));
  EXPECT_EQ(passwordChanges_, 0);
  reply_["settings"] = Json::object();  // takes the password away
  valueOf(sync());
  EXPECT_EQ(passwordChanges_, 1);
}

TEST_F(SyncCycleTest, newer_secrets_of_this_computer_stay) {
  const BackupPlan own = addPlan("old");
  const Secret token = Secret::passwordForStorageLocationDbId(*own.storageLocationDbId);
  const auto loadToken = [&] { return valueOf(server_->secrets.load(token)); };
  const auto isOpenedBy = [&](std::string_view password) {
    backUp(own);  // puts what the service has sent in force
    const auto file = contentsOfFile(fmt::format("{}/{}/encryptedkeyset.dat", at("location"), own.planUUID));
    return KeySet::openWithPassword(valueOf(file), password).has_value();
  };
  valueOf(server_->secrets.save(token, "token 1"));
  valueOf(sync());
  const Json sent = valueOf(sync());
  reply_["updatedLocalStorageLocations"] = sent["updatedStorageLocations"];
  reply_["updatedLocalBackupPlans"] = sent["updatedBackupPlans"];
  ASSERT_TRUE(reply_["updatedLocalBackupPlans"][0].contains("encryptedDerivedEncryptionKey"));

  // The service sends a whole record, with the secrets that it has, whenever anything in the record has changed there.
  valueOf(server_->secrets.save(token, "token 2"));
  valueOf(setEncryptionPassword(*server_, *own.planDbId, "new"));
  valueOf(sync());
  EXPECT_EQ(loadToken(), "token 2");
  EXPECT_TRUE(isOpenedBy("new"));

  reply_["updatedLocalStorageLocations"][0]["encryptedPassword"] = seal("token 3");
  const SecretBytes key = KeySet::deriveEncryptionKeyWithRandomSalt("theirs");
  reply_["updatedLocalBackupPlans"][0]["encryptedDerivedEncryptionKey"] = seal(textOf(key));
  valueOf(sync());
  EXPECT_EQ(loadToken(), "token 3");
  EXPECT_TRUE(isOpenedBy("theirs"));
  valueOf(setEncryptionPassword(*server_, *own.planDbId, "newest"));
  valueOf(sync());
  EXPECT_TRUE(isOpenedBy("newest"));
}

TEST_F(SyncCycleTest, only_private_keys_are_sent) {
  const char* const kKey = "-----BEGIN OPENSSH PRIVATE KEY-----\nAAAA\n-----END OPENSSH PRIVATE KEY-----\n";
  write("key", kKey);
  write("shadow", "root:x:\n");
  write("both", std::string(kKey) + "root:x:\n");
  for (const char* name : {"key", "shadow", "both", "missing"})
    valueOf(server_->locations.saveStorageLocation(
        {.active = true, .uuid = name, .providerType = "sftp", .privateKeyPath = at(name)}));
  valueOf(sync());
  const Json request = valueOf(sync());
  ASSERT_EQ(request["updatedStorageLocations"].size(), 4u);
  for (const Json& location : request["updatedStorageLocations"])
    EXPECT_EQ(location.value("privateKey", ""), location["uuid"] == "key" ? kKey : "") << location["uuid"];
}

TEST_F(SyncCycleTest, commands_run_once) {
  write("source/file", "old");
  write("restored/other", "");
  const BackupPlan own = addPlan("password");
  reply_["commands"] = {
      {{"commandUUID", "1"}, {"props", {{"command", "backUpNow"}, {"backupPlanUUID", own.planUUID}}}}};
  valueOf(sync());
  waitForEnd([](const Activity& activity) { return activity.type == "backup"; });

  const auto folder = own.backupFolderPlansByUUID.begin()->first;
  const auto record = valueOf(backupRecordJSON(
      *server_, {own.storageLocationDbId.value(), own.planUUID, folder, std::nullopt}, std::nullopt, false));
  const StorageLocation location = valueOf(server_->locations.storageLocationWithDbId(*own.storageLocationDbId));
  Json target = location.toJSON();
  target["encryptedPassword"] = seal("location's password");
  reply_["commands"] = {{{"commandUUID", "2"},
                         {"props",
                          {{"command", "startRestoreJob"},
                           {"storageLocation", target},
                           {"backupSetUUID", own.planUUID},
                           {"backupRecordRelativePath", record["relativePath"]},
                           {"selectedRelativePaths", {"/file"}},
                           {"destinationPath", at("restored")},
                           {"overwriteOption", "overwrite"},
                           {"encryptedEncryptionPassword", seal("password")}}}}};
  valueOf(sync());
  waitForEnd([](const Activity& activity) { return activity.type == "restore"; });
  EXPECT_EQ(read(at("restored/file")), "old");
  write("restored/file", "new");

  // The answer was on its way when the agent ended.
  restart();
  valueOf(sync());
  const Json responses = valueOf(sync())["commandResponses"];
  ASSERT_EQ(responses.size(), 1u);
  EXPECT_EQ(responses[0]["commandUUID"], "2");
  EXPECT_EQ(responses[0]["status"], "success");
  EXPECT_EQ(read(at("restored/file")), "new");
  const auto locations = valueOf(server_->locations.allStorageLocations());
  ASSERT_EQ(locations.size(), 2u);
  EXPECT_FALSE(server_->secrets.load(Secret::passwordForStorageLocationDbId(*locations[1].dbId)));
  EXPECT_TRUE(valueOf(server_->locations.storageLocationWithDbId(*own.storageLocationDbId)).active);
}

}  // namespace
}  // namespace kiv
