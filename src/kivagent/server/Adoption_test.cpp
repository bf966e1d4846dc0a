#include "kivagent/server/Adoption.h"

#include <gmock/gmock.h>

#include "backupset/format/BackupConfig.h"
#include "kivagent/server/Kiv5Folders.h"
#include "kivagent/server/Kiv5SettingsImporter.h"
#include "kivagent/server/TestServer.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class AdoptionTest : public TestServer {
 protected:
  AdoptionTest() {
    write("source/file", "content");
    write("source/directory/other", "more content");
  }

  // Runs tests/earliersets.py, and answers what it prints.
  static Json earlierSets(const std::string& arguments) {
    const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const auto script = (built / __FILE__).parent_path() / "../../../tests/earliersets.py";
    FILE* const pipe = ::popen(fmt::format("/usr/bin/python3 '{}' {}", script.string(), arguments).c_str(), "r");
    std::string output;
    for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
    EXPECT_EQ(::pclose(pipe), 0) << arguments;
    return json::parse(output).value_or(Json());
  }
  // Answers the UUID of a set with one backup of "source".
  static std::string makeSet(const std::string& version, const std::string& options) {
    const Json made = earlierSets(fmt::format("{} '{}' '{}' {}", version, at("location"), at("source"), options));
    return json::text(made, version == "kiv5" ? "computerUUID" : "planUUID").value_or("");
  }
  static std::map<std::string, std::string> filesIn(const std::string& directory) {
    std::map<std::string, std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(directory))
      if (entry.is_regular_file()) files[entry.path()] = read(entry.path());
    return files;
  }
  bool opensWith(const BackupPlan& plan, std::string_view password) {
    const auto file = contentsOfFile(fmt::format("{}/{}/encryptedkeyset.dat", at("location"), plan.planUUID));
    return KeySet::openWithPassword(valueOf(file), password).has_value();
  }
};

TEST_F(AdoptionTest, TakesOverTheSetOfAnotherComputer) {
  BackupPlan old = addPlan("p");
  old.name = "Documents";
  auto& excludes = old.backupFolderPlansByUUID.begin()->second.wildcardExcludes;
  excludes = BackupFolderPlan::macOSWildcardExcludes();
  excludes.push_back("*.iso");
  old = valueOf(server_->plans.saveBackupPlan(old));
  backUp(old);
  const int64_t location = *old.storageLocationDbId;
  EXPECT_THAT(adoptBackupSet(*server_, location, old.planUUID, "p").error().description(), HasSubstr("already"));
  valueOf(deleteBackupPlan(*server_, *old.planDbId));
  EXPECT_EQ(adoptBackupSet(*server_, location, old.planUUID, "wrong").error().code(), code::kWrongPassword);
  EXPECT_EQ(valueOf(server_->plans.activeBackupPlans()).size(), 0);

  const BackupPlan plan = valueOf(adoptBackupSet(*server_, location, old.planUUID, "p"));
  EXPECT_EQ(plan.name, "Documents");
  EXPECT_NE(plan.planDbId, old.planDbId);
  EXPECT_EQ(plan.backupFolderPlansByUUID.begin()->first, old.backupFolderPlansByUUID.begin()->first);
  EXPECT_THAT(plan.backupFolderPlansByUUID.begin()->second.wildcardExcludes,
              testing::AllOf(testing::Contains("*.iso"), testing::Contains("/proc"),
                             testing::Not(testing::Contains("/home")), testing::Not(testing::Contains("/var"))));
  write("source/new", "new");
  const Activity activity = backUp(plan);
  EXPECT_EQ(activity.errorCount, 0);
  EXPECT_EQ(activity.countOfFiles, 3);

  // Where the plan is damaged or missing, the newest record has it; and it must be the plan of this set.
  valueOf(deleteBackupPlan(*server_, *plan.planDbId));
  const std::string directory = at("location") + "/" + old.planUUID;
  std::filesystem::resize_file(directory + "/backupplan.json", 100);
  const BackupPlan again = valueOf(adoptBackupSet(*server_, location, old.planUUID, "p"));
  EXPECT_EQ(again.name, "Documents");
  valueOf(deleteBackupPlan(*server_, *again.planDbId));
  std::filesystem::remove(directory + "/backupplan.json");
  EXPECT_EQ(valueOf(adoptBackupSet(*server_, location, old.planUUID, "p")).name, "Documents");
  const std::string other = stringWithRandomUUID();
  std::filesystem::rename(directory, at("location") + "/" + other);
  EXPECT_FALSE(adoptBackupSet(*server_, location, other, "p"));
  EXPECT_EQ(valueOf(server_->plans.activeBackupPlans()).size(), 1);
}

TEST_F(AdoptionTest, MakesAPlanOfTheNewestVersion6Backup) {
  const int64_t location = *addLocation().dbId;
  const std::string uuid = makeSet("kiv60", "--password p --disk DISK --select /a:b/c --storage-class STANDARD_IA");
  EXPECT_EQ(adoptBackupSet(*server_, location, uuid, "").error().code(), code::kWrongPassword);
  const BackupPlan plan = valueOf(adoptBackupSet(*server_, location, uuid, "p"));
  EXPECT_EQ(plan.planUUID, uuid);
  EXPECT_EQ(plan.name, "Old plan");
  EXPECT_TRUE(plan.isEncrypted);
  EXPECT_FALSE(plan.retainAll);
  EXPECT_FALSE(plan.notifyOnError);
  ASSERT_EQ(plan.backupFolderPlansByUUID.size(), 1);
  const auto& [folderUUID, folder] = *plan.backupFolderPlansByUUID.begin();
  EXPECT_EQ(folder.backupFolderUUID, folderUUID);
  EXPECT_EQ(folder.diskIdentifier, "DISK");
  EXPECT_EQ(folder.relativePath, "/a:b/c");
  EXPECT_EQ(folder.localPath, at("source") + "/a:b/c");
  EXPECT_EQ(folder.name, "c");
  EXPECT_EQ(folder.blobStorageClass, "STANDARD_IA");
  EXPECT_THAT(folder.wildcardExcludes, ElementsAre("*.excluded"));
  EXPECT_THAT(json::write(plan.toJSON()), testing::Not(HasSubstr("nobody may see")));

  const std::string withShare = stringWithRandomUUID();
  makeSet("kiv60", "--share //host/share --uuid " + withShare);
  const BackupPlan shared = valueOf(adoptBackupSet(*server_, location, withShare, ""));
  EXPECT_FALSE(shared.isEncrypted);
  EXPECT_EQ(shared.backupFolderPlansByUUID.begin()->second.localPath, "//host/share/");
  EXPECT_TRUE(valueOf(server_->networkVolumes.existing("//host/share")).hasPassword);

  const std::string empty = stringWithRandomUUID();
  std::filesystem::create_directories(at("location") + "/" + empty);
  EXPECT_THAT(adoptBackupSet(*server_, location, empty, "").error().description(), HasSubstr("unrecognized or empty"));
  EXPECT_FALSE(adoptBackupSet(*server_, location, "../source", ""));
}

// Each kind of keys; the first two have no file that tells a wrong password.
TEST_F(AdoptionTest, GivesVersion5SetsTheirFoldersAndKeys) {
  const int64_t location = *addLocation().dbId;
  for (const char* options : {"--keys 0", "--keys 0 --type 3 --packs noindex", "--keys 1 --settings encrypted",
                              "--keys 2 --old-excludes", "--keys 3 --stray"}) {
    SCOPED_TRACE(options);
    const std::string uuid = stringWithRandomUUID(), directory = at("location") + "/" + uuid;
    makeSet("kiv5", fmt::format("--password p --uuid {} {}", uuid, options));
    for (const char* wrong : {"", "wrong"})
      EXPECT_EQ(adoptBackupSet(*server_, location, uuid, wrong).error().code(), code::kWrongPassword);
    BackupPlan plan = valueOf(adoptBackupSet(*server_, location, uuid, "p"));
    EXPECT_EQ(plan.name, "To location");
    EXPECT_TRUE(plan.needsKiv5Buckets);
    EXPECT_TRUE(plan.backupFolderPlansByUUID.empty());
    EXPECT_FALSE(std::filesystem::exists(directory + "/encryptedkeyset.dat"));

    // The stored password may be one that nobody has checked.
    const auto stored = Secret::encryptionPasswordForBackupPlanDbId(*plan.planDbId);
    valueOf(server_->secrets.save(stored, "wrong"));
    EXPECT_EQ(addKiv5Buckets(*server_, *plan.planDbId).error().code(), code::kWrongPassword);
    EXPECT_FALSE(std::filesystem::exists(directory + "/encryptedkeyset.dat"));
    valueOf(server_->secrets.save(stored, "p"));

    // The plan's owner may have added a folder, and changed the password before the request came again.
    BackupFolderPlan own;
    own.backupFolderUUID = stringWithRandomUUID();
    plan.backupFolderPlansByUUID[own.backupFolderUUID] = own;
    valueOf(server_->plans.saveBackupPlan(plan));
    plan = valueOf(addKiv5Buckets(*server_, *plan.planDbId));
    EXPECT_FALSE(plan.needsKiv5Buckets);
    EXPECT_FALSE(server_->secrets.load(stored));
    EXPECT_EQ(plan.backupFolderPlansByUUID.size(), 2);
    valueOf(setEncryptionPassword(*server_, *plan.planDbId, "new"));
    plan = valueOf(addKiv5Buckets(*server_, *plan.planDbId));
    EXPECT_TRUE(opensWith(plan, "new"));
    EXPECT_EQ(plan.backupFolderPlansByUUID.size(), 2);

    const auto config = valueOf(BackupConfig::fromData(valueOf(contentsOfFile(directory + "/backupconfig.json"))));
    EXPECT_EQ(config.blobIdentifierType, BackupConfig::kSHA1);
    EXPECT_EQ(config.chunkerVersion, 2);
    plan.backupFolderPlansByUUID.erase(own.backupFolderUUID);
    const BackupFolderPlan& folder = plan.backupFolderPlansByUUID.begin()->second;
    EXPECT_EQ(folder.localPath, at("source"));
    EXPECT_EQ(folder.name, "source");
    EXPECT_EQ(folder.blobStorageClass, std::string_view(options).contains("--type 3") ? "GLACIER" : "STANDARD");
    EXPECT_THAT(folder.ignoredRelativePaths, ElementsAre("/ignored", "/ignored too"));
    EXPECT_THAT(folder.wildcardExcludes, testing::Contains(testing::StartsWith("*excluded (2) [")));
  }
}

TEST_F(AdoptionTest, GivesAVersion5SetBack) {
  const int64_t location = *addLocation().dbId;
  const std::string uuid = makeSet("kiv5", "--password p"), directory = at("location") + "/" + uuid;
  const auto before = filesIn(directory);
  BackupPlan plan = valueOf(adoptBackupSet(*server_, location, uuid, "p"));
  plan = valueOf(addKiv5Buckets(*server_, *plan.planDbId));
  write("location/" + uuid + "/backupfolders/a/b/c", "");
  const std::string cache =
      fmt::format("{}/cache.noindex/backups/{}/{}", KivAgentConstants::shared().applicationSupportDir, location, uuid);
  EXPECT_TRUE(std::filesystem::exists(cache));
  {
    const auto lease = server_->locks.tryLease(location, uuid);
    EXPECT_FALSE(revertBackupSetToKiv5(*server_, location, uuid));
    EXPECT_NE(filesIn(directory), before);
  }
  EXPECT_THAT(revertBackupSetToKiv5(*server_, location, uuid).error().description(), HasSubstr("delete the plan"));
  valueOf(deleteBackupPlan(*server_, *plan.planDbId));
  write("location/" + uuid + "/backupfolders/a/b/c", "");
  std::filesystem::rename(directory + "/packsets", at("removed by a clean-up"));
  EXPECT_THAT(revertBackupSetToKiv5(*server_, location, uuid, "p").error().description(), HasSubstr("not given back"));
  std::filesystem::rename(at("removed by a clean-up"), directory + "/packsets");
  EXPECT_TRUE(std::filesystem::exists(directory + "/backupfolders/a/b/c"));
  valueOf(revertBackupSetToKiv5(*server_, location, uuid, "p"));
  EXPECT_EQ(filesIn(directory), before);
  EXPECT_FALSE(std::filesystem::exists(cache));
  valueOf(revertBackupSetToKiv5(*server_, location, uuid));

  std::filesystem::remove_all(directory + "/bucketdata");
  EXPECT_THAT(revertBackupSetToKiv5(*server_, location, uuid).error().description(), HasSubstr("Not deleting"));
}

// --- A user's settings ---

TEST_F(AdoptionTest, ImportsAUsersSettingsOnce) {
  const std::string first = makeSet("kiv5", "--password p");
  const std::string second = stringWithRandomUUID(), third = stringWithRandomUUID();
  std::filesystem::create_directories(at("other location"));
  earlierSets(fmt::format("kiv5 '{}' '{}' --password p --uuid {}", at("other location"), at("source"), second));
  const Json request = earlierSets(fmt::format(
      "library '{0}' --password p --networks --target 'file://{1}' {2} --target 'file://{3}/other%20location' "
      "{4} --target 'sftp://anna@127.0.0.1:1/backups' {5}",
      at("home"), at("location"), first, kTestRoot.directory, second, third));
  for (const auto& entry : std::filesystem::recursive_directory_iterator(at("home")))
    if (entry.path().filename() == "packsets") std::ofstream(entry.path() / "damaged.db") << "damaged";
  write("secret", "nobody's business");
  std::filesystem::create_symlink(at("secret"), at("home") + "/Library/Kiv/link");

  const auto import = [&] { return valueOf(importKiv5Settings(*server_, request)); };
  const Json answer = import();
  ASSERT_EQ(answer["errors"].size(), 1) << answer;
  EXPECT_THAT(json::write(answer), HasSubstr("Cannot import Kiv 5 settings for " + third));
  const auto locations = valueOf(server_->locations.activeStorageLocations());
  EXPECT_EQ(locations.size(), 3);
  const auto plans = valueOf(server_->plans.activeBackupPlans());
  ASSERT_EQ(plans.size(), 2);
  for (const BackupPlan& plan : plans) {
    EXPECT_EQ(json::text(plan.scheduleJSON, "type"), "Daily");
    EXPECT_EQ(json::text(plan.scheduleJSON, "timeOfDay"), "07:00");
    EXPECT_THAT(json::text(plan.scheduleJSON, "pauseFrom").value_or(""), testing::MatchesRegex("[0-9][0-9]:00"));
    EXPECT_EQ(plan.transferRateJSON["maxKBPS"], 700);
    EXPECT_EQ(plan.budgetGB, 500);
    EXPECT_EQ(plan.retainWeeks, 10'000);
    EXPECT_FALSE(plan.preflightScript);
    EXPECT_EQ(plan.emailReportJSON["subject"], "Tom & Jerry");
    EXPECT_EQ(plan.emailReportJSON["authenticationType"], "sasllogin");
    EXPECT_TRUE(plan.includeWiFiNetworks);
    EXPECT_THAT(plan.excludedWiFiNetworkNames, ElementsAre("at home"));
    EXPECT_EQ(valueOf(server_->secrets.load(Secret::smtpPasswordForBackupPlanDbId(*plan.planDbId))),
              "the mail server's password");
  }
  // Another import can correct a wrong password.
  const auto passwordOf = [&](const BackupPlan& plan) {
    return valueOf(server_->secrets.load(Secret::encryptionPasswordForBackupPlanDbId(*plan.planDbId)));
  };
  Json wrong = request;
  for (auto& [uuid, password] : wrong["encryptionPasswordsByComputerUUID"].items()) password = "wrong";
  valueOf(importKiv5Settings(*server_, wrong));
  EXPECT_EQ(passwordOf(plans[0]), "wrong");
  import();
  EXPECT_EQ(passwordOf(plans[0]), "p");
  const std::string support = KivAgentConstants::shared().applicationSupportDir;
  EXPECT_FALSE(std::filesystem::exists(std::filesystem::symlink_status(support + "/kiv5libraries/anna/link")));
  int caches = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(support + "/cache.noindex"))
    caches += entry.path().string().ends_with(".db");
  // These belong to the only target whose path needs no decoding. The damaged index begins anew when it is opened.
  EXPECT_EQ(caches, 2);
  // The history says that an old version has cut the files.
  std::filesystem::remove(at("location") + "/" + first + "/chunker_version.dat");
  const auto plan = std::ranges::find(plans, first, &BackupPlan::planUUID);
  valueOf(addKiv5Buckets(*server_, *plan->planDbId));
  const std::string config = read(fmt::format("{}/{}/backupconfig.json", at("location"), first));
  EXPECT_EQ(valueOf(json::parse(config))["chunkerVersion"], 1);

  EXPECT_EQ(import()["errors"].size(), 1);
  EXPECT_EQ(valueOf(server_->locations.activeStorageLocations()).size(), 3);
  EXPECT_EQ(valueOf(server_->plans.activeBackupPlans()).size(), 2);

  Json other = request;
  other["username"] = "../../anna";
  EXPECT_FALSE(importKiv5Settings(*server_, other));
}

}  // namespace
}  // namespace kiv
