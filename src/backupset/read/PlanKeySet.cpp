#include "backupset/read/PlanKeySet.h"

#include <functional>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Cryptors.h"

namespace kiv {

std::vector<PlanSecret> secretsOfPlan(int64_t planDbId) {
  return {{Secret::derivedEncryptionKeyForBackupPlanDbId(planDbId), true},
          {Secret::nextDerivedEncryptionKeyForBackupPlanDbId(planDbId), true},
          {Secret::proDerivedEncryptionKeyForBackupPlanDbId(planDbId), true},
          {Secret::keySetPasswordForBackupPlanDbId(planDbId), false},
          {Secret::encryptionPasswordForBackupPlanDbId(planDbId), false}};
}

static Result<KeySet> openFile(const Bytes& file, std::optional<int64_t> planDbId, const SecretStore& secrets,
                               const std::optional<std::string>& givenPassword) {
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
        // A failure does no harm: the secret that opened the set now will do so again.
        if (const auto saved = secrets.saveKey(key, keySet->derivedEncryptionKey()); !saved)
          LOG_ERROR("failed to save the encryption key of backup plan {}: {}", *planDbId, saved.error());
      }
      return keySet;
    }
    const bool isMissing = keySet.error().isErrorWithDomain(SecretStore::errorDomain, code::kNotFound);
    if (!isMissing && !firstError) firstError = keySet.error();
  }
  if (firstError) return fail(*firstError);
  return fail(KeySet::errorDomain, code::kWrongPassword, "Backup set encryption password not found");
}

// The newest copy of the key set, which the backup set keeps beside the file itself.
static Result<Bytes> latestCopy(const StorageLocationFS& slfs, const BackupSetPaths& paths, OpDelegate* opDelegate) {
  const std::string directory = paths.keySetCopies();
  const auto copies = TRY(slfs.itemsByNameIfPresent(directory, opDelegate));
  if (copies.empty()) return Bytes();
  auto copy = slfs.contentsOfFileAtRelativePath(directory + "/" + copies.rbegin()->first, nullptr, opDelegate);
  if (!copy && copy.error().isNotFound()) return Bytes();  // the listing is old
  return copy;
}

Result<KeySet> openPlanKeySet(const StorageLocationFS& slfs, const std::string& planUUID,
                              std::optional<int64_t> planDbId, const SecretStore& secrets, OpDelegate* opDelegate,
                              const std::optional<std::string>& givenPassword) {
  const BackupSetPaths paths(planUUID);
  CachedFile cachedFile(slfs, planUUID, paths.keySet());
  const auto file = cachedFile.fetch(opDelegate);
  if (!file && !file.error().isNotFound()) return fail(file.error());
  if (!file) {
    const Bytes copy = TRY(latestCopy(slfs, paths, opDelegate));
    if (!copy.empty()) return openFile(copy, planDbId, secrets, givenPassword);
    // A bucket's rule that deletes old objects takes both at once. Then only this computer may still have the keys.
    const bool isEncrypted = planDbId && secrets.loadKey(Secret::derivedEncryptionKeyForBackupPlanDbId(*planDbId));
    if (!isEncrypted) return fail(file.error());
    auto kept = cachedFile.read(opDelegate, [&](const CachedFile::Content& content) -> Result<KeySet> {
      return openFile(TRY(content.all()), planDbId, secrets, givenPassword);
    });
    if (!kept) return fail(file.error());
    // But the set may have been deleted, its disk be away, or somebody have put another set in its place. Nobody may
    // read or write those with these keys.
    const auto decryptor = TRY(cryptorsFor(*kept)).second;
    const auto opened =
        BackupRecordReader(slfs, planUUID, decryptor.get()).backupPlanJSONFromLatestBackupRecord(opDelegate);
    if (opened) return kept;
    return fail(StorageLocationFS::couldNotRead(opened.error()) ? opened.error() : file.error());
  }
  auto keySet = openFile(*file, planDbId, secrets, givenPassword);
  if (keySet) return keySet;
  // A damaged file can't be told from a wrong password.
  const auto copy = latestCopy(slfs, paths, opDelegate);
  if (!copy || *copy == *file) return keySet;
  auto other = openFile(*copy, planDbId, secrets, givenPassword);
  if (!other) return keySet;
  LOG_ERROR("{} can't be opened, but its latest copy can", paths.keySet());
  return other;
}

}  // namespace kiv
