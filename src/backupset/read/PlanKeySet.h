#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/crypto/KeySet.h"
#include "storage/Secret.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// The secrets that may open a plan's backup set, in the order in which they are tried.
struct PlanSecret {
  Secret secret;
  bool isKey;  // otherwise it is a password
};
std::vector<PlanSecret> secretsOfPlan(int64_t planDbId);

// Opens the key set of an encrypted backup set, for everybody who needs it. Costs up to half a second: once per job.
//
// Tries in turn what this computer knows of the plan, if there still is one: its key, the key that an unfinished
// password change left beside it, the one of the management service, stored passwords; and last the password that the
// user has given, if any. The key that opens the set becomes the plan's.
//
// Where the key-set file is damaged or lost, its latest copy in the set takes its place, or else the copy that this
// computer keeps for its plan; a set that has none of these is -2.
// When nothing opens the set, this fails with the first failure, or with code::kWrongPassword if nothing was tried.
Result<KeySet> openPlanKeySet(const StorageLocationFS& slfs, const std::string& planUUID,
                              std::optional<int64_t> planDbId, const SecretStore& secrets, OpDelegate* opDelegate,
                              const std::optional<std::string>& givenPassword = {});

}  // namespace kiv
