#pragma once

#include <cstdint>
#include <string>

namespace kiv {

// The agent's fixed places and ports, as every program of the system sees them. KIV_ROOT puts all paths below a
// directory; KIV_API_PORT and KIV_PUSH_PORT move the ports. This lets several agents run side by side, and without
// root. KIV_CLOUD_URL puts one server in the place of all cloud providers.
struct KivAgentConstants {
  KivAgentConstants();  // reads the environment
  static const KivAgentConstants& shared();

  // The prefix of every path of Kiv's own files: empty, or an absolute path without a trailing slash.
  const std::string root;

  const std::string agentLogsDir;
  const std::string applicationSupportDir;
  const std::string uncMountsDir;           // beside applicationSupportDir
  const std::string apfsSnapshotMountsDir;  // also beside applicationSupportDir
  const std::string backupLogsDir;
  const std::string restoreLogsDir;
  const std::string deleteLogsDir;
  const std::string downloadLogsDir;
  const std::string vumsuiteApplicationSupportDir;  // the maker's other product, whose plans and keys can be imported

  const int32_t agentRequestPort;
  const int32_t webSocketPort;

  const std::string cloudURLString;  // without a trailing slash; empty: providers are reached at their own addresses
  const std::string appBundleIdentifier;
};

}  // namespace kiv
