#include "kivagent/server/VumsuiteImporter.h"

#include <gmock/gmock.h>

#include "kivagent/server/TestServer.h"
#include "kivagent/vumsuite/VumSecrets.h"

namespace kiv {
namespace {

class VumsuiteImporter : public TestServer {
 protected:
  VumsuiteImporter() {
    server_->registry.add("kivpremium", server_->registry.provider("folder")->open);
    write("source/file", "content");
  }
  // Settings of the other product, for the folder "source".
  static void installVumsuite(const std::string& options) {
    const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const auto script = (built / __FILE__).parent_path() / "../../../tests/earliersets.py";
    const auto command = fmt::format("/usr/bin/python3 '{}' vumsuite '{}' '{}' --key-password '{}' {} >/dev/null",
                                     script.string(), KivAgentConstants::shared().vumsuiteApplicationSupportDir,
                                     at("source"), VumSecrets::keySetPassword(), options);
    ASSERT_EQ(std::system(command.c_str()), 0);
  }
  BackupPlan onlyPlan() {
    const auto plans = valueOf(server_->plans.activeBackupPlans());
    EXPECT_EQ(plans.size(), 1);
    return plans.at(0);
  }
  bool opensWith(const BackupPlan& plan, std::string_view password) {
    const auto file = contentsOfFile(fmt::format("{}/{}/encryptedkeyset.dat", at("location"), plan.planUUID));
    return KeySet::openWithPassword(valueOf(file), password).has_value();
  }
};

TEST_F(VumsuiteImporter, MakesAPlanThatRuns) {
  installVumsuite("--password p --thin --schedule 3");
  EXPECT_EQ(convertVumsuite(*server_).error().description(), "Kiv Premium storage location not found");
  StorageLocation location = addLocation("kivpremium");
  valueOf(convertVumsuite(*server_));

  BackupPlan plan = onlyPlan();
  EXPECT_TRUE(opensWith(plan, "p"));
  EXPECT_EQ(json::text(plan.scheduleJSON, "timeOfDay"), "07:00");
  EXPECT_EQ(plan.scheduleJSON["daysOfWeek"][0], "Mon");
  EXPECT_FALSE(plan.retainAll);
  EXPECT_EQ(plan.retainDays, 30);
  EXPECT_EQ(plan.threadCount, 4);
  ASSERT_EQ(plan.backupFolderPlansByUUID.size(), 1);
  BackupFolderPlan& folder = plan.backupFolderPlansByUUID.begin()->second;
  EXPECT_EQ(folder.localPath, at("source"));
  EXPECT_EQ(folder.diskIdentifier, "ROOT");
  EXPECT_THAT(folder.ignoredRelativePaths, testing::ElementsAre("/ignored"));
  EXPECT_THAT(folder.wildcardExcludes,
              testing::ElementsAre("excluded 1", "*excluded 2*", "excluded 3*", "*excluded 4", "*excluded 5"));

  location.providerType = "folder";  // with the other type, a run would need the maker's service
  valueOf(server_->locations.saveStorageLocation(location));
  folder.localMountPoint = "/";  // here, the folder is no volume of its own
  const Activity activity = backUp(valueOf(server_->plans.saveBackupPlan(plan)));
  EXPECT_EQ(activity.errorCount, 0);
  EXPECT_EQ(activity.countOfFiles, 1);

  EXPECT_FALSE(convertVumsuite(*server_));
  EXPECT_TRUE(opensWith(onlyPlan(), "p"));
}

TEST_F(VumsuiteImporter, TakesSharesAndTheAccountsPassword) {
  addLocation("kivpremium");
  installVumsuite(R"(--months 0 --share '\\host\share')");
  const std::string secret = KivAgentConstants::shared().vumsuiteApplicationSupportDir + "/secrets/encryption.secret";
  std::ofstream(secret) << "damaged";
  EXPECT_EQ(convertVumsuite(*server_).error().domain(), "VumEncryptorErrorDomain");
  std::filesystem::remove(secret);
  valueOf(convertVumsuite(*server_));

  const BackupPlan plan = onlyPlan();
  EXPECT_TRUE(opensWith(plan, "the account's password"));
  EXPECT_TRUE(plan.retainAll);
  EXPECT_EQ(plan.backupFolderPlansByUUID.size(), 2);
  EXPECT_TRUE(valueOf(server_->networkVolumes.existing("//host/share")).hasPassword);
}

}  // namespace
}  // namespace kiv
