/*
 * Brings the fixed files of a backup set into being or checks that they are there, keys first,
 * then the two JSON files. The first listing of the set's directory decides what is missing, and
 * the plan's backupSetIsInitialized decides whether a missing file is written or reported as an
 * error. Names of written files are collected until the storage location lists them. The plan is
 * saved as initialized only at the end, so a run that failed earlier can be repeated and adds what
 * is still missing.
 */
#include "backupset/write/BackupSetInitializer.h"

#include <algorithm>
#include <chrono>
#include <ranges>
#include <thread>

#include "backupset/format/BackupConfig.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/PlanKeySet.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Cryptors.h"
#include "platform/Computer.h"
#include "storage/PassingTrouble.h"

namespace kiv {

// paths_ must read the member, since the parameter has been moved from by then. This relies on
// backupPlan_ being declared before paths_.
BackupSetInitializer::BackupSetInitializer(BackupPlan backupPlan, const StorageLocationFS& slfs,
                                           const SecretStore& secrets, std::optional<Date> retainUntil)
    : backupPlan_(std::move(backupPlan)),
      slfs_(slfs),
      secrets_(secrets),
      retainUntil_(retainUntil),
      paths_(backupPlan_.planUUID) {}

Result<BackupPlan> BackupSetInitializer::initializeBackupSet(PlanStore& plans, OpDelegate* opDelegate) {
  itemsByName_ = TRY(slfs_.itemsByNameIfPresent(paths_.directory(), opDelegate));
  if (itemsByName_.empty() && backupPlan_.backupSetIsInitialized)
    return fail(errorDomain, -1, fmt::format("Backup set directory {} is missing or empty", backupPlan_.planUUID));

  // Keys come first, so that a plan without any key fails before anything is written.
  if (backupPlan_.isEncrypted) TRY(initializeKeySet(opDelegate));
  TRY(initializeFile(paths_.backupFoldersJSON(), paths_.newBackupFolders(), opDelegate));
  const BackupConfig config{.computerName = Computer::name(),
                            .backupName = backupPlan_.name.value_or(""),
                            .isEncrypted = backupPlan_.isEncrypted};
  TRY(initializeFile(paths_.backupConfig(), config.toJSON(), opDelegate));
  // This comes before the plan is saved. Otherwise the next run could meet an initialized plan
  // with a listing that still lacks the files, and report them missing.
  TRY(waitForListing(opDelegate));

  if (backupPlan_.backupSetIsInitialized) return backupPlan_;
  LOG_DEBUG("updating BackupPlan in DB to set backupSetIsInitialized to true");
  backupPlan_.backupSetIsInitialized = true;
  backupPlan_ = TRY(plans.saveBackupPlan(backupPlan_));
  return backupPlan_;
}

// --- Keys ---

// A secret that was never stored is no failure.
template <class Value>
static Result<std::optional<Value>> ifStored(Result<Value> secret) {
  if (secret) return *std::move(secret);
  if (secret.error().isErrorWithDomain(SecretStore::errorDomain, code::kNotFound)) return std::nullopt;
  return fail(secret.error());
}

Result<> BackupSetInitializer::initializeKeySet(OpDelegate* opDelegate) {
  const int64_t planDbId = backupPlan_.planDbId.value_or(0);
  auto newKey = TRY(ifStored(secrets_.loadKey(Secret::proDerivedEncryptionKeyForBackupPlanDbId(planDbId))));
  const auto password = TRY(ifStored(secrets_.load(Secret::encryptionPasswordForBackupPlanDbId(planDbId))));

  // Either one shows that the set has keys already. New random keys would make its data
  // unreadable, so from here on the existing ones are kept.
  if (itemsByName_.contains(lastPathComponent(paths_.keySet())) ||
      itemsByName_.contains(lastPathComponent(paths_.keySetCopies()))) {
    KeySet keySet = TRY(openPlanKeySet(slfs_, backupPlan_.planUUID, backupPlan_.planDbId, secrets_, opDelegate));
    // Mending comes before the change of password, so that the keys are checked while the old
    // files are still there.
    TRY(mendKeySet(keySet, opDelegate));
    const SecretBytes oldKey = keySet.derivedEncryptionKey();
    // A stored derived key takes precedence over a stored password. With neither, the key set
    // keeps its key and nothing is written.
    if (newKey)
      keySet.setDerivedEncryptionKey(*std::move(newKey));
    else if (password)
      keySet.setDerivedEncryptionKeyUsingEncryptionPassword(*password);
    // An unchanged password gives the same derived key again, so an ordinary run ends here without
    // writing.
    if (keySet.derivedEncryptionKey() == oldKey) return {};
    LOG_INFO("encryption password has changed; re-encrypting encryptedkeyset.dat with the new password");
    return writeKeySet(keySet, opDelegate);
  }

  if (backupPlan_.backupSetIsInitialized)
    return fail(errorDomain, -1, fmt::format("Backup set encryption data file {} is missing", paths_.keySet()));
  // The sources are tried in order: the derived key, the password, then the key saved by an
  // earlier writeKeySet.
  if (!newKey && password) newKey = KeySet::deriveEncryptionKeyWithRandomSalt(*password);
  // The plan may have the key of a set that was begun elsewhere. With it, the plan's password opens this set, too.
  if (!newKey) newKey = TRY(ifStored(secrets_.loadKey(Secret::derivedEncryptionKeyForBackupPlanDbId(planDbId))));
  if (!newKey) return fail(errorDomain, -1, "Backup plan has no encryption key");
  return writeKeySet(KeySet::withRandomKeys(*std::move(newKey)), opDelegate);
}

// Nothing opens a set that has lost its keys, so two equal files hold them. A key-set file that has an equal copy is
// sound, even if only another computer knows its password.
Result<> BackupSetInitializer::mendKeySet(const KeySet& keySet, OpDelegate* opDelegate) {
  const auto file = slfs_.contentsOfFileAtRelativePath(paths_.keySet(), nullptr, opDelegate);
  // Only a file that is really absent may be replaced. After any other error it may still be
  // intact.
  if (!file && !file.error().isNotFound()) return fail(file.error());
  const auto copies = TRY(slfs_.itemsByNameIfPresent(paths_.keySetCopies(), opDelegate));
  if (file)
    for (const std::string& name : copies | std::views::keys | std::views::reverse) {
      // Names are taken in descending order. They contain the time of writing, so the latest copy,
      // which is the likeliest match, is read first.
      const auto copy = slfs_.contentsOfFileAtRelativePath(paths_.keySetCopies() + "/" + name, nullptr, opDelegate);
      if (copy == *file) return {};
      // While the storage location can't be reached, this copy may be the equal one.
      if (!copy && isPassingTrouble(copy.error())) return fail(copy.error());
    }

  // The file may be that of another set, which somebody has put in the place of this one.
  if (file != TRY(keySet.encryptedRepresentation())) {
    const auto decryptor = TRY(cryptorsFor(keySet)).second;
    const BackupRecordReader reader(slfs_, backupPlan_.planUUID, decryptor.get());
    const auto opened = reader.backupPlanJSONFromLatestBackupRecord(opDelegate);
    // A set without records has nothing to check the keys against, so "not found" is accepted.
    if (!opened && !opened.error().isNotFound())
      return fail(opened.error().errorWithModifiedDescription(fmt::format(
          "{} is lost, damaged or from another backup set: {}", paths_.keySet(), opened.error().description())));
  }
  LOG_WARN("{} or its copy is damaged or lost; writing both again", paths_.keySet());
  return writeKeySet(keySet, opDelegate);
}

// If this ends half way, the key or password from which the new key came is still stored, and opens the set.
Result<> BackupSetInitializer::writeKeySet(const KeySet& keySet, OpDelegate* opDelegate) {
  // Encoded once for both files, because mendKeySet compares them byte by byte.
  const Bytes file = TRY(keySet.encryptedRepresentation());
  TRY(write(paths_.keySet(), file, opDelegate));
  // Each copy gets a new name from the current time, so older copies aren't overwritten.
  TRY(slfs_.createFile(file, paths_.keySetCopy(now()), {}, retainUntil_, nullptr, opDelegate));
  return secrets_.saveKey(Secret::derivedEncryptionKeyForBackupPlanDbId(backupPlan_.planDbId.value_or(0)),
                          keySet.derivedEncryptionKey());
}

// --- Files ---

Result<> BackupSetInitializer::initializeFile(const std::string& relativePath, const Json& content,
                                              OpDelegate* opDelegate) {
  const std::string name = lastPathComponent(relativePath);
  // A file that exists is neither read nor compared. If the plan is renamed later,
  // backupconfig.json keeps the old name.
  if (itemsByName_.contains(name)) return {};
  if (backupPlan_.backupSetIsInitialized)
    return fail(errorDomain, -1, fmt::format("Backup configuration file '{}' is missing", name));
  return write(relativePath, bytesOf(json::writeIndented(content)), opDelegate);
}

Result<> BackupSetInitializer::write(const std::string& relativePath, ByteView data, OpDelegate* opDelegate) {
  LOG_DEBUG("writing {}", relativePath);
  TRY(CachedFile(slfs_, backupPlan_.planUUID, relativePath).writeData(data, retainUntil_, opDelegate));
  // Noted only after success, and without the directory, as waitForListing looks the names up in
  // the listing of the set's directory.
  writtenNames_.push_back(lastPathComponent(relativePath));
  return {};
}

// Some storage locations take a moment to list new files.
Result<> BackupSetInitializer::waitForListing(OpDelegate* opDelegate) {
  if (writtenNames_.empty()) return {};
  const auto isListed = [&](const std::string& name) { return itemsByName_.contains(name); };
  // A steady clock, so that setting the computer's time can't lengthen or shorten the wait.
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
  while (true) {
    itemsByName_ = TRY(slfs_.itemsByNameIfPresent(paths_.directory(), opDelegate));
    // Running out of time is no failure, since the writes themselves succeeded. With a pause of
    // half a second there are at most 11 listings.
    if (std::ranges::all_of(writtenNames_, isListed) || std::chrono::steady_clock::now() >= end) return {};
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
  }
}

}  // namespace kiv
