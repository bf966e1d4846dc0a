#pragma once

#include "backupset/earlier/Kiv5Bucket.h"
#include "kivagent/server/KivServer.h"

// The first step of a plan that takes over a version-5 backup set. Any thread but the main queue.
namespace kiv {

// The settings of all folders of a version-5 computer, as these keys open them. Fails with code::kWrongPassword when
// the keys are wrong, which in encryption version 1 only a backup can tell.
Result<std::vector<Kiv5Bucket>> readKiv5Buckets(KivServer& server, const StorageLocation& location,
                                                const StorageLocationFS& slfs, const std::string& computerUUID,
                                                const KeySet& keySet, OpDelegate& opDelegate);

// Gives the plan the folders that version 5 backed up, and the set the key set and the configuration that every set has
// today. Those that exist stay, so this can be repeated after any interruption. The caller has the set's lease. Returns
// the saved plan.
Result<BackupPlan> addKiv5Buckets(KivServer& server, int64_t planDbId, OpDelegate& opDelegate);
// For requests of clients: takes the set's lease itself.
Result<BackupPlan> addKiv5Buckets(KivServer& server, int64_t planDbId);

}  // namespace kiv
