#include "core/base/KivAgentConstants.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace kiv {
namespace {

TEST(KivAgentConstants, StandardPlaces) {
  ::unsetenv("KIV_ROOT");
  ::unsetenv("KIV_API_PORT");
  ::unsetenv("KIV_PUSH_PORT");
  const KivAgentConstants constants;
  EXPECT_EQ(constants.agentLogsDir, "/Library/Logs/KivAgent");
  EXPECT_EQ(constants.uncMountsDir, "/Library/Application Support/KivAgentUNC.noindex");
  EXPECT_EQ(constants.backupLogsDir, "/Library/Application Support/KivAgent/logs/backup");
  EXPECT_EQ(constants.agentRequestPort, 49050);
  EXPECT_EQ(constants.webSocketPort, 49051);
}

TEST(KivAgentConstants, MovesWithTheEnvironment) {
  ::setenv("KIV_ROOT", "/srv/./agent/", 1);
  ::setenv("KIV_API_PORT", "5001", 1);
  ::setenv("KIV_PUSH_PORT", "70000", 1);
  const KivAgentConstants constants;
  ::unsetenv("KIV_ROOT");
  ::unsetenv("KIV_API_PORT");
  ::unsetenv("KIV_PUSH_PORT");
  EXPECT_EQ(constants.root, "/srv/agent");
  EXPECT_EQ(constants.agentLogsDir, "/srv/agent/Library/Logs/KivAgent");
  EXPECT_EQ(constants.agentRequestPort, 5001);
  EXPECT_EQ(constants.webSocketPort, 49051);  // 70000 is no port, so the standard one stays
}

}  // namespace
}  // namespace kiv
