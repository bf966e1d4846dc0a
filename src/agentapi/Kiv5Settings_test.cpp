#include "agentapi/Kiv5Settings.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "agentapi/TestAgent.h"

namespace kiv {
namespace {

void writePlist(const std::string& path, const std::string& content) {
  std::filesystem::create_directories(std::filesystem::path(path).parent_path());
  std::ofstream(path) << "<plist version=\"1.0\"><dict>" << content << "</dict></plist>";
}

TEST(Kiv5Settings, GoToTheAgentWithTheirPasswords) {
  TestAgent agent([](const APICall&) { return R"({"errors":[]})"; });
  const KivAgentAPI api = *KivAgentAPI::create("CLIENT", settings::kDefaultAppPassword, agent.constants());
  std::map<std::pair<std::string, std::string>, std::string> items;
  const ReadKeychain keychain = [&](const std::string& label, const std::string& account) -> Result<std::string> {
    const auto item = items.find({label, account});
    return item != items.end() ? Result<std::string>(item->second) : fail("KeychainErrorDomain", -2, "No " + label);
  };
  const LocalUser anna{"anna", kTestRoot.directory + "/anna"};
  const std::string config = anna.homeDirectory + "/Library/Kiv/config/";
  EXPECT_EQ(loadKiv5Settings(api, keychain, anna).error().code(), -2);

  writePlist(config + "app_config.plist",
             "<key>computerUUIDsByTargetUUID</key><dict><key>T1</key><string>C</string></dict>");
  EXPECT_EQ(loadKiv5Settings(api, keychain, anna), Json({{"errors", Json::array()}}));

  writePlist(config + "targets/T1.target",
             "<key>endpointDescription</key><string>sftp://anna@example.com/my%20backups</string>");
  writePlist(config + "targets/T2.target", "");
  std::ofstream(config + "targets/.DS_Store") << "stray";
  items = {{{"Kiv Target", "T1"}, "one"},
           {{"Kiv Passphrase", "T1"}, "phrase"},
           {{"Kiv Target", "T2"}, "two"},
           {{"Kiv Email", "Kiv"}, "mail"}};
  EXPECT_EQ(loadKiv5Settings(api, keychain, anna).error().description(), "No Kiv Encryption:my backups:C");
  EXPECT_EQ(agent.calls.size(), 1);  // nothing went out

  items[{"Kiv Encryption:my backups:C", "C"}] = "secret";
  ASSERT_TRUE(loadKiv5Settings(api, keychain, anna));
  const Json expected{
      {"username", "anna"},
      {"homeDirectory", anna.homeDirectory},
      {"secretsByTargetUUID", {{"T1", {{"password", "one"}, {"passphrase", "phrase"}}}, {"T2", {{"password", "two"}}}}},
      {"encryptionPasswordsByComputerUUID", {{"C", "secret"}}},
      {"smtpPassword", "mail"}};
  EXPECT_EQ(agent.calls.back().parameters, expected);
}

}  // namespace
}  // namespace kiv
