#include "kivagent/server/Plans.h"

#include <gmock/gmock.h>

#include "kivagent/server/BackupSets.h"
#include "kivagent/server/TestServer.h"
#include "storage/MemoryItemFS.h"

namespace kiv {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

class PlansTest : public TestServer {
 protected:
  std::string save(const Json& document) {
    const auto saved = saveBackupPlan(*server_, document);
    return saved ? "" : saved.error().description();
  }
  std::vector<std::string> sets() const { return contentsOfDirectory(at("location")).value(); }
  int64_t errorOfOpening(const BackupPlan& plan, const std::optional<std::string>& password = {}) {
    const auto opened = openBackupSet(*server_, *plan.storageLocationDbId, plan.planUUID, password);
    return opened ? opened->decryptor ? 0 : -2 : opened.error().code();
  }
};

TEST_F(PlansTest, NewPlanGetsItsKeysAtOnceAndNoOtherTakesThem) {
  Json document = newPlan("password");
  const auto plan = valueOf(saveBackupPlan(*server_, document));
  EXPECT_TRUE(plan.active);
  EXPECT_TRUE(plan.retainAll) << "as in any new plan";
  const std::string keySetPath = "location/" + plan.planUUID + "/encryptedkeyset.dat";
  const std::string keySet = read(at(keySetPath));
  EXPECT_TRUE(KeySet::openWithPassword(bytesOf(keySet), "password"));

  EXPECT_THAT(save(document), HasSubstr("already"));
  valueOf(deleteBackupPlan(*server_, *plan.planDbId));
  EXPECT_THAT(save(document), HasSubstr("already"));
  EXPECT_EQ(read(at(keySetPath)), keySet);
}

TEST_F(PlansTest, RefusedPlanLeavesNothing) {
  const auto refused = [&](const char* key, const Json& value) {
    Json document = newPlan("password");
    document[key] = value;
    return save(document);
  };
  EXPECT_EQ(refused("encryptionPassword", nullptr), "missing encryptionPassword");
  EXPECT_THAT(refused("planUUID", "../source"), HasSubstr("not the UUID"));
  EXPECT_THAT(refused("backupFolderPlansByUUID", {{"..", Json::object()}}), HasSubstr("not the UUID"));
  EXPECT_THAT(refused("storageLocationId", 1000), HasSubstr("not found"));
  // The plan's key can't be stored.
  std::filesystem::create_directories(server_->constants.applicationSupportDir +
                                      "/secrets/backupplanderivedencryptionkey/1/x");
  EXPECT_THAT(save(newPlan("password")), testing::Not(IsEmpty()));
  EXPECT_THAT(sets(), IsEmpty());
  EXPECT_THAT(server_->plans.allBackupPlans().value(), IsEmpty());
}

TEST_F(PlansTest, RefusesAPasswordThatWouldProtectNothing) {
  Json unencrypted = newPlan("password");
  unencrypted.erase("isEncrypted");
  EXPECT_THAT(save(unencrypted), HasSubstr(R"(needs "isEncrypted")"));
  const BackupPlan plain = addPlan(), encrypted = addPlan("password");
  const auto change = [&](const BackupPlan& plan, Json document) {
    document["id"] = *plan.planDbId;
    return save(document);
  };
  EXPECT_THAT(change(plain, {{"isEncrypted", true}, {"encryptionPassword", "password"}}), HasSubstr("Only a new"));
  EXPECT_THAT(change(encrypted, {{"encryptionPassword", "new"}}), HasSubstr("setEncryptionPassword"));
  EXPECT_THAT(change(encrypted, {{"encryptionPassword", "password"}}), IsEmpty()) << "a client may always send it";
  EXPECT_THAT(change(encrypted, {{"active", false}}), HasSubstr("Manual")) << "its key would be gone";
}

TEST_F(PlansTest, TakesAPathThatWasChangedAlone) {
  valueOf(server_->networkVolumes.save({.protocol = "smb", .uncPath = "//nas/photos"}));
  const BackupPlan plan = addPlan();
  const std::string uuid = plan.backupFolderPlansByUUID.begin()->first;
  const auto change = [&](const Json& folder) {
    const Json document{{"id", *plan.planDbId}, {"backupFolderPlansByUUID", {{uuid, folder}}}};
    return valueOf(saveBackupPlan(*server_, document)).backupFolderPlansByUUID.at(uuid);
  };
  change(
      {{"useDiskIdentifier", true}, {"diskIdentifier", "DISK"}, {"relativePath", "/a"}, {"localMountPoint", "/disk"}});
  EXPECT_TRUE(change({{"localPath", "/other/a"}, {"localMountPoint", "/other"}}).useDiskIdentifier) << "it was moved";
  EXPECT_FALSE(change({{"localPath", at("source/new")}}).useDiskIdentifier);
  EXPECT_EQ(change({{"localPath", "//nas/photos/a"}}).localMountPoint, "//nas/photos");
  EXPECT_THROW(change({{"localPath", "//nas/unknown/a"}}), std::runtime_error);
}

TEST_F(PlansTest, StaleCopyOfAClientResetsNothing) {
  const BackupPlan plan = addPlan("password");
  Json stale = plan.toJSON();
  write("source/a", "content");
  EXPECT_EQ(backUp(plan).errorCount, 0);

  stale["name"] = "New name";
  stale["isEncrypted"] = false;
  const auto saved = valueOf(saveBackupPlan(*server_, stale));
  EXPECT_EQ(saved.name, "New name");
  EXPECT_TRUE(saved.backupSetIsInitialized);
  EXPECT_TRUE(saved.isEncrypted);

  valueOf(deleteBackupPlan(*server_, *plan.planDbId));
  EXPECT_THAT(save(stale), HasSubstr("deleted"));
  EXPECT_THAT(server_->plans.activeBackupPlans().value(), IsEmpty());
}

TEST_F(PlansTest, DocumentWithoutUUIDChangesOnlyWhatItNames) {
  Json document = addPlan().toJSON();
  document.update({{"retainAll", false}, {"preflightScript", "script"}, {"budgetGB", 5}, {"objectLockDays", 30}});
  Json expected = valueOf(saveBackupPlan(*server_, document)).toJSON();
  const auto expectAfter = [&](Json change) {
    change["id"] = expected["id"];
    const Json saved = valueOf(saveBackupPlan(*server_, change)).toJSON();
    expected["updateTime"] = saved["updateTime"];
    EXPECT_EQ(saved, expected) << change;
  };
  expected["threadCount"] = 3;
  expectAfter({{"threadCount", 3}, {"reportAuthenticationPassword", "secret"}});
  Json stale = expected;
  stale.update({{"updateTime", 1}, {"lastBackedUp", 1}, {"backupSetIsInitialized", false}});
  stale["reportAuthenticationPassword"] = "secret";
  const size_t changes = pushCount("kivServerBackupPlanWasModified");
  for (const Json& unchanged : {stale, Json{{"id", expected["id"]}, {"threadCount", 3}}})
    EXPECT_EQ(save(unchanged), "");
  EXPECT_EQ(pushCount("kivServerBackupPlanWasModified"), changes) << "a running backup would begin anew";
  expected.erase("budgetGB");
  expectAfter({{"budgetGB", nullptr}});
  const std::string folder = expected["backupFolderPlansByUUID"].begin().key();
  expected["backupFolderPlansByUUID"][folder]["wildcardExcludes"] = {"*.iso"};
  expectAfter({{"backupFolderPlansByUUID", {{folder, {{"wildcardExcludes", {"*.iso"}}}}}}});
  expected["backupFolderPlansByUUID"].erase(folder);
  expectAfter({{"backupFolderPlansByUUID", {{folder, nullptr}}}});

  // A client that names a mail server or a rate wants it to be used.
  const Json settings{{"emailReportJSON", {{"hostname", "mail"}, {"password", "misplaced"}}},
                      {"transferRateJSON", {{"maxKBPS", 300}}}};
  expected.merge_patch(settings);
  for (const char* absent : {"type", "password"}) expected["emailReportJSON"].erase(absent);
  expected["transferRateJSON"].erase("enabled");
  expectAfter(settings);

  // A whole document removes what it leaves out.
  for (const char* removed : {"preflightScript", "noBackupsAlertDays", "objectLockDays"}) expected.erase(removed);
  expectAfter({{"planUUID", expected["planUUID"]}, {"name", expected["name"]}});

  const auto withRegex = [&](const char* pattern) {
    return save({{"id", expected["id"]}, {"backupFolderPlansByUUID", {{folder, {{"regexExcludes", {pattern}}}}}}});
  };
  EXPECT_THAT(withRegex("\\.iso$|"), HasSubstr("matches an empty text"));
  EXPECT_THAT(withRegex("a("), HasSubstr("invalid regular expression"));
  BackupPlan old = valueOf(server_->plans.backupPlanWithDbId(expected["id"]));
  old.backupFolderPlansByUUID[folder] = {.backupFolderUUID = folder, .regexExcludes = {"a("}};
  old.retainDays = -1;
  old.emailReportJSON["connectionSecurity"] = "ssl";
  old.scheduleJSON["daysOfWeek"] = {"Monday"};
  Json renamed = valueOf(server_->plans.saveBackupPlan(old)).toJSON();
  renamed["name"] = "New name";
  EXPECT_EQ(save(renamed), "") << "what was stored earlier is no obstacle";
  for (const Json& schedule : {Json("Manual"), Json()})
    EXPECT_THAT(save({{"id", expected["id"]}, {"scheduleJSON", schedule}}), HasSubstr("scheduleJSON"));
}

TEST_F(PlansTest, RefusesWhatItWouldTakeForNothing) {
  const BackupPlan plan = addPlan();
  const auto change = [&](const char* key, const Json& value) { return save({{"id", *plan.planDbId}, {key, value}}); };
  for (const Json& value : {Json("30 days"), Json(-1), Json()})
    EXPECT_THAT(change("retainDays", value), HasSubstr("can't"));
  for (const Json& value : {Json("yes"), Json()}) EXPECT_THAT(change("retainAll", value), HasSubstr("can't"));
  EXPECT_THAT(change("budgetGB", "500 GB"), HasSubstr("can't"));
  EXPECT_THAT(change("excludedNetworkInterfaces", {"wwan0"}), HasSubstr("can't"));
  const std::string& folder = plan.backupFolderPlansByUUID.begin()->first;
  EXPECT_THAT(change("backupFolderPlansByUUID", {{folder, {{"ignoredRelativePaths", "/a"}}}}), HasSubstr("can't"));
  EXPECT_THAT(change("backupFolderPlansByUUID", {{folder, "/home"}}), HasSubstr("can't"));
  EXPECT_EQ(change("retainDays", "3"), "");
  EXPECT_EQ(change("budgetGB", nullptr), "");
}

TEST_F(PlansTest, DeletedPlanLeavesOnlyItsData) {
  const BackupPlan plan = addPlan("password");
  write("source/a", "content");
  backUp(plan);
  const std::string cache = CachedFile::cacheDirForStorageLocationDbId(*plan.storageLocationDbId, plan.planUUID);
  ASSERT_TRUE(std::filesystem::exists(cache));
  EXPECT_EQ(errorOfOpening(plan), 0);
  EXPECT_EQ(errorOfOpening(plan, "wrong"), 0) << "this computer knows the key";

  valueOf(deleteBackupPlan(*server_, *plan.planDbId));
  for (const auto& left : std::filesystem::recursive_directory_iterator(cache))
    EXPECT_TRUE(left.is_directory() || left.path().filename() == "encryptedkeyset.dat") << left.path();
  EXPECT_FALSE(std::filesystem::exists(server_->lasts.pathForId(*plan.planDbId)));
  EXPECT_EQ(errorOfOpening(plan), -46);
  EXPECT_EQ(errorOfOpening(plan, "wrong"), -46);
  EXPECT_EQ(errorOfOpening(plan, "password"), 0);
  EXPECT_FALSE(std::filesystem::exists(server_->constants.applicationSupportDir +
                                       "/secrets/backupplanderivedencryptionkey/" + std::to_string(*plan.planDbId)));
}

TEST_F(PlansTest, TestRecordsTakeNoPlaceOfOthers) {
  const BackupPlan plan = addPlan();
  backUp(plan);
  BackupRecord record{.backupFolderUUID = plan.backupFolderPlansByUUID.begin()->first, .backupPlanUUID = plan.planUUID};
  std::vector<std::string> real;
  for (int second = 0; second < 20; ++second) {
    record.creationDate = now() + std::chrono::seconds(second);
    real.push_back("location" + record.relativePath());
    write(real.back(), "real");
  }
  valueOf(createTestBackupRecords(*server_, *plan.planDbId));
  for (const std::string& path : real) EXPECT_TRUE(read(at(path)) == "real") << path;
  EXPECT_EQ(sets(), std::vector{plan.planUUID}) << "and nothing beside it";
}

TEST_F(PlansTest, TooManyThreadsAreFewer) {
  Json document = newPlan();
  document["threadCount"] = 1'000'000'000;
  write("source/a", "content");
  EXPECT_EQ(backUp(valueOf(saveBackupPlan(*server_, document))).errorCount, 0);
}

// An object store that fails at the key set, before or after it has stored it.
struct FailingItemFS final : MemoryItemFS {
  enum Fault { kNone, kRefuses, kLosesTheAnswer };
  struct Store {
    std::map<std::string, Bytes> files;
    Fault fault = kNone;
    std::function<void()> didStoreKeySet;
  };
  explicit FailingItemFS(Store& store) : store(store) { files = store.files; }

  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* op) override {
    const bool isKeySet = path.ends_with("/encryptedkeyset.dat");
    if (isKeySet && store.fault == kRefuses) return fail("Test", -1, "refused");
    auto item = MemoryItemFS::createFile(contents, path, storageClass, lockUntil, dtd, op);
    store.files = files;
    if (isKeySet && store.didStoreKeySet) store.didStoreKeySet();
    if (isKeySet && store.fault == kLosesTheAnswer) return fail("Test", -1, "no answer");
    return item;
  }
  Store& store;
};

TEST_F(PlansTest, LogIsMissingOnlyOnceTheActivityHasEnded) {
  Activity activity{.uuid = "activity", .message = "", .activityLogPath = at("log")};
  valueOf(server_->activities.insertActivity(activity));
  EXPECT_THAT(valueOf(activityLog(*server_, "activity")), IsEmpty());
  activity.finishedDate = now();
  valueOf(server_->activities.updateActivity(activity));
  EXPECT_EQ(activityLog(*server_, "activity").error().code(), -2);
}

TEST_F(PlansTest, PasswordChangeThatBreaksOffLocksNothing) {
  FailingItemFS::Store store;
  server_->registry.add("s3", [&](ItemFSRequest&) -> Result<OpenedItemFS> {
    return OpenedItemFS{.itemFS = std::make_unique<FailingItemFS>(store)};
  });
  Json document = newPlan("password 0");
  document["storageLocationId"] = addLocation("s3").dbId.value();
  const BackupPlan plan = valueOf(saveBackupPlan(*server_, document));
  const std::string keyPath = server_->constants.applicationSupportDir + "/secrets/backupplanderivedencryptionkey/" +
                              std::to_string(*plan.planDbId);
  const auto isOpenedBy = [&](const std::string& password) {
    return KeySet::openWithPassword(store.files.at("/" + plan.planUUID + "/encryptedkeyset.dat"), password).has_value();
  };
  const auto change = [&](const std::string& password) {
    return setEncryptionPassword(*server_, *plan.planDbId, password).has_value();
  };

  store.fault = FailingItemFS::kRefuses;
  EXPECT_FALSE(change("password 1"));
  EXPECT_TRUE(isOpenedBy("password 0"));
  EXPECT_EQ(errorOfOpening(plan), 0);

  store.fault = FailingItemFS::kLosesTheAnswer;
  EXPECT_FALSE(change("password 2"));
  EXPECT_TRUE(isOpenedBy("password 2"));
  EXPECT_EQ(errorOfOpening(plan), 0);

  // The new key can't take the place of the old one.
  store.fault = FailingItemFS::kNone;
  store.didStoreKeySet = [&] {
    std::filesystem::remove(keyPath);
    std::filesystem::create_directories(keyPath + "/x");
  };
  EXPECT_FALSE(change("password 3"));
  EXPECT_TRUE(isOpenedBy("password 3"));
  EXPECT_EQ(errorOfOpening(plan), 0);

  store.didStoreKeySet = {};
  std::filesystem::remove_all(keyPath);
  EXPECT_TRUE(change("password 4"));
  EXPECT_TRUE(isOpenedBy("password 4"));
  EXPECT_EQ(errorOfOpening(plan), 0);
  EXPECT_FALSE(std::filesystem::exists(keyPath + ".next"));
  EXPECT_FALSE(change(""));
  EXPECT_FALSE(change("a garbled \uFFFD"));
  EXPECT_FALSE(change("an arrow \x1b[D"));
}

}  // namespace
}  // namespace kiv
