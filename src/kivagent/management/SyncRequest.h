#pragma once

#include "core/crypto/RSAKey.h"
#include "kivagent/server/KivServer.h"
#include "kivagent/store/SyncMarks.h"

// What the management service hears of this computer. Secrets are encrypted for the computer's group. What can't be
// read is left out, with a line in the log: it must not keep the service from hearing of everything else.
namespace kiv {

// The facts about this computer that every request holds.
Result<Json> computerFacts(KivServer& server, const RSAKey& keyPair, const std::vector<BackupPlan>& plans);

Json settingsToSend(const KivAgentConfig& settings, const RSAKey& groupKey);
// "updatedStorageLocations", "updatedBackupPlans" and "updatedActivities": the records marked as changed.
Json recordsToSend(KivServer& server, const RecordsToSync& records, const RSAKey& groupKey);

}  // namespace kiv
