#include "kivagent/server/Uninstall.h"

#include "kivagent/server/TestServer.h"

namespace kiv {
namespace {

class UninstallTest : public TestServer {
 protected:
  UninstallTest() {
    addPlan();
    for (const auto& file : mine_) write(file, "");
    write("Users files/file", "");
    // The user put a link in the place of a directory. What it leads to is not ours.
    write("elsewhere/Application Support/Kiv/file", "");
    write("bin/file", "");
    std::filesystem::create_directory_symlink(at("elsewhere"), at("bin/Library"));
  }
  bool exists(const std::string& name) { return std::filesystem::exists(at(name)); }
  void expectOnlyOursIsGone() {
    for (const auto& file : mine_) EXPECT_FALSE(exists(file)) << file;
    EXPECT_TRUE(exists("Users files/file"));
    EXPECT_TRUE(exists("elsewhere/Application Support/Kiv/file"));
    EXPECT_TRUE(exists("source"));
  }

  const std::string support_ = "Library/Application Support/KivAgent";
  // Debian's users live in /root (root), /usr/sbin (daemon) and /bin (bin), among others.
  const std::vector<std::string> mine_{"Applications/Kiv.app/Contents/Info.plist",
                                       "Library/Logs/KivAgent/agent.log",
                                       "Library/Logs/DiagnosticReports/KivAgent_1.crash",
                                       "usr/local/bin/KivAgent",
                                       "etc/systemd/system/kivagent.service",
                                       "Library/LaunchAgents/com.pellworth.KivMonitor.plist",
                                       "root/Library/LaunchAgents/com.pellworth.KivMonitor.plist",
                                       "root/Library/Logs/KivMonitor/monitor.log",
                                       "usr/sbin/Library/Application Support/Kiv/state"};
};

TEST_F(UninstallTest, KeepsTheSettingsUnlessToldOtherwise) {
  bool agentEnds = false;
  ASSERT_TRUE(uninstall(*server_, false, [&] { agentEnds = true; }));
  EXPECT_FALSE(agentEnds);
  expectOnlyOursIsGone();
  EXPECT_EQ(server_->plans.activeBackupPlans().value().size(), 1);
  EXPECT_TRUE(exists(support_ + "/server.db"));

  ASSERT_TRUE(uninstall(*server_, true, [&] { agentEnds = true; }));
  EXPECT_TRUE(agentEnds);
  expectOnlyOursIsGone();
  for (const auto& entry : std::filesystem::directory_iterator(at("Library/Application Support")))
    ADD_FAILURE() << entry.path() << " is left";
}

}  // namespace
}  // namespace kiv
