#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kivagent/server/KivServer.h"

// The agent's requests to the maker's online service. Each of these waits for the service, at most until the agent
// ends. A deployment without the service gets an error of ServiceSettings, and nothing is sent.
namespace kiv {

// --- Support ---

Result<> sendLogFile(KivServer& server, const std::optional<std::string>& emailAddress);
// Sends waiting crash reports, if the settings allow it. Those that can't be sent are kept for the next start.
void sendCrashReports(KivServer& server);

// --- Premium storage, in the name of its one storage location ---

Result<Json> kivPremiumStoredSize(KivServer& server, const std::string& planUUID);
Result<> sendActivityEmail(KivServer& server, const std::string& htmlBody, const std::string& subject,
                           const std::optional<std::string>& planUUID);
Result<> deleteKivPremiumBackupPlan(KivServer& server, const StorageLocation& location, const std::string& planUUID);
Result<> uploadKivPremiumStats(KivServer& server, const BackupPlan& plan, uint64_t totalStoredSize,
                               const std::vector<std::shared_ptr<const BackupRecord>>& records, OpDelegate& opDelegate);

}  // namespace kiv
