#include "backupset/read/PlanKeySet.h"

#include <functional>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/CachedFile.h"
#include "core/base/ZoLog.h"

namespace kiv {

std::vector<PlanSecret> secretsOfPlan(int64_t planDbId) {
  return {{Secret::derivedEncryptionKeyForBackupPlanDbId(planDbId), true},
          {Secret::nextDerivedEncryptionKeyForBackupPlanDbId(planDbId), true},
          {Secret::proDerivedEncryptionKeyForBackupPlanDbId(planDbId), true},
          {Secret::keySetPasswordForBackupPlanDbId(planDbId), false},
          {Secret::encryptionPasswordForBackupPlanDbId(planDbId), false}};
}

Result<KeySet> openPlanKeySet(const StorageLocationFS& slfs, const std::string& planUUID,
                              std::optional<int64_t> planDbId, const SecretStore& secrets, OpDelegate* opDelegate,
                              const std::optional<std::string>& givenPassword) {
  const Bytes file = TRY(CachedFile(slfs, planUUID, BackupSetPaths(planUUID).keySet()).fetch(opDelegate));

  const auto withKey = [&](const Secret& secret) -> Result<KeySet> {
    SecretBytes key = TRY(secrets.loadKey(secret));
    return KeySet::openWithDerivedKey(file, std::move(key));
  };
  const auto withPassword = [&](const Secret& secret) -> Result<KeySet> {
    const std::string password = TRY(secrets.load(secret));
    return KeySet::openWithPassword(file, password);
  };
  std::vector<std::function<Result<KeySet>()>> attempts;
  if (planDbId)
    for (const auto& each : secretsOfPlan(*planDbId))
      attempts.push_back([&, each] { return each.isKey ? withKey(each.secret) : withPassword(each.secret); });
  if (givenPassword) attempts.push_back([&] { return KeySet::openWithPassword(file, *givenPassword); });

  std::optional<Error> firstError;
  for (const auto& attempt : attempts) {
    auto keySet = attempt();
    if (keySet) {
      if (planDbId && &attempt != &attempts.front()) {
        const auto key = Secret::derivedEncryptionKeyForBackupPlanDbId(*planDbId);
        // Harmless: what opened the set now will do so again.
        if (const auto saved = secrets.saveKey(key, keySet->derivedEncryptionKey()); !saved)
          LOG_ERROR("failed to save the encryption key of backup plan {}: {}", *planDbId, saved.error());
      }
      return keySet;
    }
    const bool isMissing = keySet.error().isErrorWithDomain(SecretStore::errorDomain, -2);
    if (!isMissing && !firstError) firstError = keySet.error();
  }
  if (firstError) return fail(*firstError);
  return fail(KeySet::errorDomain, code::kWrongPassword, "Backup set encryption password not found");
}

}  // namespace kiv
