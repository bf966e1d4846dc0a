#include "kivagent/server/Plans.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "backupset/format/BackupConfig.h"
#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BackupSetDB.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/PlanKeySet.h"
#include "backupset/write/TestBackupRecordCreator.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "kivagent/activity/ReportMailer.h"
#include "kivagent/run/ExcludeExpressions.h"
#include "kivagent/server/ClientJSON.h"
#include "kivagent/server/OnlineService.h"
#include "model/BackupPlanSchedule.h"
#include "platform/Computer.h"

namespace kiv {

void tellClients(KivServer& server, const BackupPlan& plan) {
  if (server.delegate.hasClients())
    server.delegate.kivServerBackupPlanWasModified(backupPlanJSONWithStoredSize(server, plan));
}

Result<StorageLocationFS> openForWriting(KivServer& server, const BackupPlan& plan) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(plan.storageLocationDbId.value_or(0)));
  if (!location.active) return failure("The storage location has been deleted.");
  return StorageLocationFS::open(location, server.storage, &server.opDelegate(),
                                 {.tempRelativePath = BackupSetPaths(plan.planUUID).temp()});
}

Result<std::unique_ptr<BackupSetLocks::Lease>> waitForBackupSet(KivServer& server, int64_t storageLocationDbId,
                                                                const std::string& backupSetUUID,
                                                                std::chrono::seconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (true) {
    if (auto lease = server.locks.tryLease(storageLocationDbId, backupSetUUID)) return lease;
    TRY(server.opDelegate().opShouldContinue());
    if (std::chrono::steady_clock::now() >= end)
      return failure("Another job is using the backup data. Please try again when it has ended.");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
  }
}

namespace {

// --- New backup sets ---

using Files = std::vector<std::pair<std::string, Bytes>>;

void removeFiles(const StorageLocationFS& slfs, const BackupSetPaths& paths, const Files& files) {
  const auto logFailure = [](const Result<>& removed) {
    if (!removed) LOG_ERROR("failed to remove a backup set that has no plan: {}", removed.error());
  };
  for (const auto& [path, content] : files) logFailure(slfs.removeFileAtRelativePath(path, {}, nullptr));
  for (const std::string& directory : {paths.keySetCopies(), paths.temp(), paths.directory()})
    logFailure(slfs.removeDirectoryAtRelativePath(directory, nullptr));
}

Result<> writeFiles(KivServer& server, const StorageLocationFS& slfs, const BackupPlan& plan, const Files& files) {
  const BackupSetPaths paths(plan.planUUID);
  const auto lease = server.locks.tryLease(slfs.storageLocationId(), plan.planUUID);
  const auto items = TRY(slfs.itemsByNameIfPresent(paths.directory(), &server.opDelegate()));
  if (!lease || !items.empty())
    return failure(fmt::format("The storage location has a backup set {} already.", plan.planUUID));
  for (const auto& [path, content] : files) {
    const auto created = slfs.createFile(content, path, {}, {}, nullptr, &server.opDelegate());
    if (created) continue;
    removeFiles(slfs, paths, files);
    return fail(created.error());
  }
  return {};
}

// The set gets its keys at once. A run makes keys only for a set that was never used: new keys would not open stored
// data.
Result<BackupPlan> insertPlan(KivServer& server, BackupPlan plan, const std::string& encryptionPassword) {
  if (plan.planUUID.empty()) plan.planUUID = stringWithRandomUUID();
  if (!BackupSetPaths::isBackupSetUUID(plan.planUUID))
    return failure(fmt::format("not the UUID of a backup plan: {:?}", plan.planUUID));
  if (plan.isEncrypted && encryptionPassword.empty()) return failure("missing encryptionPassword");
  if (!plan.storageLocationDbId) return failure("missing storageLocationId");
  plan.backupSetIsInitialized = false;
  TRY(server.plans.validateNoActiveBackupPlan(plan.planUUID, *plan.storageLocationDbId));
  const auto slfs = TRY(openForWriting(server, plan));

  const BackupSetPaths paths(plan.planUUID);
  SecretBytes key;
  Files files;
  if (plan.isEncrypted) {
    key = KeySet::deriveEncryptionKeyWithRandomSalt(encryptionPassword);
    const Bytes keySet = TRY(KeySet::withRandomKeys(key).encryptedRepresentation());
    files = {{paths.keySet(), keySet}, {paths.keySetCopy(now()), keySet}};
  }
  const BackupConfig config{
      .computerName = Computer::name(), .backupName = plan.name.value_or(""), .isEncrypted = plan.isEncrypted};
  const std::string text = json::writeIndented(config.toJSON());
  files.emplace_back(paths.backupConfig(), Bytes(text.begin(), text.end()));
  TRY(writeFiles(server, slfs, plan, files));

  std::optional<int64_t> planDbId;
  auto saved = server.plans.insertBackupPlan(plan, [&](int64_t dbId) -> Result<> {
    planDbId = dbId;
    if (!plan.isEncrypted) return {};
    return server.secrets.saveKey(Secret::derivedEncryptionKeyForBackupPlanDbId(dbId), key);
  });
  // A plan may have been saved in spite of a failure, and then it needs its set.
  if (saved) return saved;
  const auto stored = server.plans.backupPlanWithDbId(planDbId.value_or(0));
  if (!stored && stored.error().isNotFound()) removeFiles(slfs, paths, files);
  return saved;
}

// A terminal can garble letters, and takes an arrow key for several characters. The password as it was meant would then
// open nothing on another computer.
Result<> checkNewPassword(const std::string& password) {
  if (password.contains("\uFFFD"))
    return failure("A letter of the password was garbled, because the terminal doesn't use UTF-8.");
  if (std::ranges::any_of(password, [](unsigned char c) { return (c < ' ' && c != '\t') || c == 0x7f; }))
    return failure("The password contains a line end, or a key such as an arrow. Type it again without that.");
  return {};
}

// A password that changes nothing would leave its user in the belief that it protects the backups.
Result<> checkEncryption(KivServer& server, const BackupPlan& plan, const std::string& encryptionPassword) {
  if (!plan.planDbId && !encryptionPassword.empty() && !plan.isEncrypted)
    return failure(R"(An "encryptionPassword" needs "isEncrypted": true.)");
  if (!plan.planDbId) return checkNewPassword(encryptionPassword);
  const bool isEncrypted = TRY(server.plans.backupPlanWithDbId(*plan.planDbId)).isEncrypted;
  if (!isEncrypted && (plan.isEncrypted || !encryptionPassword.empty()))
    return failure("Only a new backup plan can be encrypted.");
  if (encryptionPassword.empty()) return {};
  const auto key = server.secrets.loadKey(Secret::derivedEncryptionKeyForBackupPlanDbId(*plan.planDbId));
  if (key && KeySet::isDerivedFrom(*key, encryptionPassword)) return {};
  return failure("To change the encryption password, use POST /api/v1/backups/setEncryptionPassword.");
}

}  // namespace

// --- Plans ---

Result<> takeFolderUUIDs(BackupPlan& plan) {
  for (auto& [uuid, folder] : plan.backupFolderPlansByUUID) {
    if (!BackupSetPaths::isBackupSetUUID(uuid))
      return failure(fmt::format("not the UUID of a backup folder: {:?}", uuid));
    folder.backupFolderUUID = uuid;
  }
  return {};
}

// Checks the folders of a plan that a client sends, and corrects their places. `stored` are the plan's folders until
// now.
static Result<> takeFolders(KivServer& server, BackupPlan& plan,
                            const std::map<std::string, BackupFolderPlan>& stored) {
  const auto place = [](const BackupFolderPlan& folder) {
    return std::tie(folder.diskIdentifier, folder.relativePath, folder.localMountPoint);
  };
  TRY(takeFolderUUIDs(plan));
  for (auto& [uuid, folder] : plan.backupFolderPlansByUUID) {
    const std::string path = folder.localPath.value_or("");
    const auto found = stored.find(uuid);
    // An unusable expression that the plan has already must not keep other things from being changed.
    for (const std::string& pattern : folder.regexExcludes)
      if (found == stored.end() || !std::ranges::count(found->second.regexExcludes, pattern))
        TRY(ExcludeExpressions().addRegex(pattern));
    const BackupFolderPlan& before = found == stored.end() ? folder : found->second;
    if (path == before.localPath && place(folder) == place({}))  // what runs have found out stays
      std::tie(folder.diskIdentifier, folder.relativePath, folder.localMountPoint) = place(before);
    // Where only the path has changed, the folder is no longer the one on that disk.
    if (!path.empty() && path != before.localPath && place(folder) == place(before)) folder.useDiskIdentifier = false;
    const std::string share = folder.localMountPoint.value_or("");
    if (path.starts_with("//") && (!share.starts_with("//") || !isAtOrBelow(path, share)))
      folder.localMountPoint = TRY(server.networkVolumes.existingForPath(path)).uncPath;
  }
  return {};
}

void adaptMacFolder(BackupFolderPlan& folder) {
  const auto contains = [](const std::vector<std::string>& patterns, const std::string& pattern) {
    return std::ranges::find(patterns, pattern) != patterns.end();
  };
  const auto macOSExcludes = BackupFolderPlan::macOSWildcardExcludes();
  std::erase_if(folder.wildcardExcludes, [&](const std::string& pattern) {
    return pattern.starts_with('/') && contains(macOSExcludes, pattern);
  });
  for (std::string& pattern : BackupFolderPlan::defaultWildcardExcludes())
    if (!contains(folder.wildcardExcludes, pattern)) folder.wildcardExcludes.push_back(std::move(pattern));

  constexpr std::string_view kUsers = "/Users";
  std::error_code error;
  if (std::filesystem::exists(kUsers, error)) return;
  const auto adapt = [&](std::string& path) {
    if (path == kUsers || path.starts_with("/Users/")) path.replace(0, kUsers.size(), "/home");
  };
  if (folder.localPath) adapt(*folder.localPath);
  if (folder.relativePath) adapt(*folder.relativePath);
  std::ranges::for_each(folder.ignoredRelativePaths, adapt);
  std::ranges::for_each(folder.wildcardExcludes, adapt);
}

Result<BackupPlan> saveBackupPlan(KivServer& server, const Json& document) {
  std::string misread;
  BackupPlan plan = BackupPlan::fromJSON(document, Form::agent, &misread);
  if (document.contains("scheduleJSON") && !json::object(document, "scheduleJSON"))
    return failure(R"("scheduleJSON" is not an object such as {"type": "Manual"})");
  const bool isPartial = plan.planDbId && !document.contains("planUUID");
  // What the document leaves out stays, or is as in any new plan: without retention rules nothing would be kept.
  Json complete, before;
  std::map<std::string, BackupFolderPlan> storedFolders;
  if (plan.planDbId) {
    const BackupPlan stored = TRY(server.plans.backupPlanWithDbId(*plan.planDbId));
    // A client may not know yet that the plan was deleted. Its keys are gone.
    if (!stored.active) return failure("The backup plan has been deleted.");
    // A whole document takes away what a plan can do without, such as a script or a budget, by leaving it out.
    before = stored.toJSON();
    storedFolders = stored.backupFolderPlansByUUID;
    complete = isPartial ? before : BackupPlan::fromJSON({{"storageLocationId", 0}}).toJSON();
    for (auto& [key, value] : complete.items()) value = before.value(key, Json());
  } else {
    complete = BackupPlan::withDefaults().toJSON();
    complete.erase("backupFolderPlansByUUID");
  }
  // Neither null nor -1 means "all" here: the next run would delete these backups. But what the plan has already must
  // not keep other things from being changed.
  for (const char* key : {"retainAll", "retainHours", "retainDays", "retainWeeks", "retainMonths"})
    if (document.contains(key) && document[key] != complete[key] && !document::read<uint64_t>(document, key))
      misread = key;
  if (!misread.empty()) return failure(fmt::format(R"("{}" can't have this value.)", misread));
  if (const Json* mail = json::object(document, "emailReportJSON"); mail && *mail != complete["emailReportJSON"])
    TRY(ReportMailer(*mail, {}, {}).checkSecurity());
  if (isPartial)  // also within the schedule and the folders, where null removes a thing as well
    for (const auto& [key, value] : document.items()) complete[key].merge_patch(value);
  else
    complete.update(document);
  // A client that names a mail server or a rate wants it to be used, but the defaults are the online service and no
  // limit.
  for (const auto& [settings, given, implied] :
       {std::tuple("emailReportJSON", "hostname", "type"), std::tuple("transferRateJSON", "maxKBPS", "enabled")})
    if (const Json* part = json::object(document, settings); part && part->contains(given) && !part->contains(implied))
      complete[settings].erase(implied);
  if (plan.planDbId)  // a client's copy may be older than the last backup
    for (const char* key :
         {"updateTime", "lastBackedUp", "backupSetIsInitialized", "backupFolderPlanMountPointsAreInitialized"})
      complete[key] = before.value(key, Json());
  plan = BackupPlan::fromJSON(complete);
  if (!plan.active)  // saving it would delete its keys
    return failure(R"(A plan can't be made inactive. {"scheduleJSON": {"type": "Manual"}} ends its backups.)");
  const std::string encryptionPassword = json::text(document, "encryptionPassword").value_or("");
  TRY(checkEncryption(server, plan, encryptionPassword));
  TRY(takeFolders(server, plan, storedFolders));
  // An unusable schedule that the plan has already must not keep other things from being changed.
  if (!json::equal(plan.scheduleJSON, before["scheduleJSON"])) TRY(BackupPlanSchedule::check(plan.scheduleJSON));

  const auto password = json::text(document, "reportAuthenticationPassword");
  if (!plan.planDbId)
    plan = TRY(insertPlan(server, std::move(plan), encryptionPassword));
  else if (!json::equal(plan.toJSON(), before) ||
           (password && server.secrets.load(Secret::smtpPasswordForBackupPlanDbId(*plan.planDbId)) != *password))
    plan = TRY(server.plans.saveBackupPlan(plan));  // which makes a backup that is running begin anew
  if (password) TRY(server.secrets.save(Secret::smtpPasswordForBackupPlanDbId(*plan.planDbId), *password));
  return plan;
}

Result<> deleteBackupPlan(KivServer& server, int64_t planDbId) {
  BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  server.queue.runAndWait([&] { server.agent.stopBackup(plan); });
  plan.active = false;
  plan = TRY(server.plans.saveBackupPlan(plan));
  // Files that stay on the disk now do no harm.
  if (const auto cleared = clearCache(server, planDbId); !cleared)
    LOG_ERROR("error deleting cache data for backup plan {}: {}", plan.planUUID, cleared.error());
  if (const auto deleted = server.lasts.deleteForId(planDbId); !deleted) LOG_ERROR("{}", deleted.error());
  tellClients(server, plan);
  return {};
}

Result<> clearCache(KivServer& server, int64_t planDbId) {
  const BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  const int64_t locationDbId = plan.storageLocationDbId.value_or(0);
  const auto lease = TRY(waitForBackupSet(server, locationDbId, plan.planUUID));
  // If the storage location has lost the keys, no other copy is left.
  TRY(CachedFile::removeCacheDirAtPath(CachedFile::cacheDirForStorageLocationDbId(locationDbId, plan.planUUID),
                                       "/files" + BackupSetPaths(plan.planUUID).keySet()));
  server.lasts.setPendingDBRebuildReason("clearCache", planDbId);
  const auto opened = TRY(server.openLocation(locationDbId));
  return opened.slfs.clearItemIdCache();
}

Result<> giveUpLostFiles(KivServer& server, int64_t planDbId) {
  const BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  const auto location = TRY(server.locations.storageLocationWithDbId(plan.storageLocationDbId.value_or(0)));
  const auto lease = TRY(waitForBackupSet(server, *location.dbId, plan.planUUID));
  const auto index = TRY(BackupSetDB::open(CachedFile::cacheDirForStorageLocationDbId(*location.dbId, plan.planUUID),
                                           location.providerType));
  if (!TRY(index->isInitialized())) return failure("Back up once before, to find out what is lost.");
  return index->giveUpLostFiles();
}

Result<> createTestBackupRecords(KivServer& server, int64_t planDbId) {
  const BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  const int64_t locationDbId = plan.storageLocationDbId.value_or(0);
  const auto lease = TRY(waitForBackupSet(server, locationDbId, plan.planUUID));
  const auto slfs = TRY(openForWriting(server, plan));
  const auto index = TRY(
      BackupSetDB::open(CachedFile::cacheDirForStorageLocationDbId(locationDbId, plan.planUUID), slfs.provider().type));
  return TestBackupRecordCreator::createTestBackupRecords(plan, slfs, server.secrets, server.volumes, *index);
}

// --- Runs ---

Result<> startBackupPlan(KivServer& server, int64_t planDbId, RunRequest::Mode mode) {
  const BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  if (!plan.active) return failure("The backup plan has been deleted.");  // a run would only thin its backups
  Result<> started = failure("The agent is ending.");
  server.queue.runAndWait([&] { started = server.agent.runBackupPlan(plan, mode); });
  return started;
}

Result<> stopBackupPlan(KivServer& server, int64_t planDbId) {
  const BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  server.queue.post([&server, plan] { server.agent.stopBackup(plan); });
  return {};
}

Result<Bytes> activityLog(KivServer& server, const std::string& activityUUID) {
  const Activity activity = TRY(server.activities.activityWithUUID(activityUUID));
  auto log = contentsOfFile(activity.activityLogPath.value_or(""));
  if (!log && log.error().isNotFound() && !activity.finishedDate) return Bytes();  // its first line is still to come
  return log;
}

Result<> sendTestEmail(KivServer& server, const Json& request) {
  const Json* settings = json::object(request, "emailReportJSON");
  auto password = json::text(request, "smtpPassword");
  if (!password) password = json::text(request, "password");
  return ReportMailer(settings ? *settings : request, std::move(password),
                      [&](const std::string& htmlBody, const std::string& subject) {
                        return sendActivityEmail(server, htmlBody, subject, {});
                      })
      .sendTestEmail();
}

// --- The encryption password ---

// At every moment this computer knows the key of the stored key set, whether that is the old one or the new one.
Result<> setEncryptionPassword(KivServer& server, int64_t planDbId, const std::string& newPassword) {
  const BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  if (!plan.isEncrypted) return fail(KivServer::errorDomain, code::kRefused, "Backup plan is not encrypted");
  if (plan.managed) return failure("The encryption password of this backup plan is set by the computer's group.");
  if (newPassword.empty()) return failure("missing encryptionPassword");
  TRY(checkNewPassword(newPassword));
  const BackupSetPaths paths(plan.planUUID);
  // This lease keeps out only another change of the password. Runs read the key set once, and may last for days.
  const auto lease = server.locks.tryLease(plan.storageLocationDbId.value_or(0), paths.keySet());
  if (!lease) return failure("The encryption password is being changed already.");

  OpDelegate* const opDelegate = &server.opDelegate();
  const auto slfs = TRY(openForWriting(server, plan));
  KeySet keySet = TRY(openPlanKeySet(slfs, plan.planUUID, planDbId, server.secrets, opDelegate));
  const auto key = Secret::derivedEncryptionKeyForBackupPlanDbId(planDbId);
  const auto nextKey = Secret::nextDerivedEncryptionKeyForBackupPlanDbId(planDbId);
  TRY(server.secrets.saveKey(key, keySet.derivedEncryptionKey()));
  keySet.setDerivedEncryptionKeyUsingEncryptionPassword(newPassword);
  TRY(server.secrets.saveKey(nextKey, keySet.derivedEncryptionKey()));
  // The plan's other secrets, from earlier releases and the management service, would take effect again in the next
  // run.
  for (const auto& [secret, isKey] : secretsOfPlan(planDbId))
    if (secret.relativePath != key.relativePath && secret.relativePath != nextKey.relativePath)
      TRY(server.secrets.deleteExisting(secret));

  const Bytes file = TRY(keySet.encryptedRepresentation());
  TRY(slfs.createFile(file, paths.keySetCopy(now()), {}, {}, nullptr, opDelegate));
  TRY(CachedFile(slfs, plan.planUUID, paths.keySet()).writeData(file, {}, opDelegate));
  TRY(server.secrets.saveKey(key, keySet.derivedEncryptionKey()));
  TRY(server.secrets.deleteExisting(nextKey));
  const BackupPlan saved = TRY(server.plans.changeBackupPlan(planDbId, [](BackupPlan&) {}));
  tellClients(server, saved);
  return {};
}

}  // namespace kiv
