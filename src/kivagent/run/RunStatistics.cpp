#include "kivagent/run/RunStatistics.h"

#include <algorithm>
#include <set>

#include "kivagent/run/SourceVolumes.h"

namespace kiv {
namespace {

using Record = std::shared_ptr<const BackupRecord>;

// Null when the folder has none.
Result<Record> latestReadableRecord(Run& run, const PreparedRun& prepared, const std::string& folderUUID) {
  for (const auto& folder : prepared.folders)
    if (folder->uuid() == folderUUID && folder->latestBackupRecord) return folder->latestBackupRecord;
  const auto path =
      TRY(prepared.index->relativePathOfLatestBackupRecordForBackupFolderUUID(folderUUID, WhichRecords::readable));
  if (!path) return nullptr;
  auto record = prepared.backupRecordReader->backupRecordWithRelativePath(*path, &run.control);
  if (!record && record.error().isNotFound()) return nullptr;
  return std::make_shared<const BackupRecord>(TRY(std::move(record)));
}

// Sums up the records by storage class.
Json managementStats(const BackupPlan& plan, uint64_t totalStoredSize, const std::vector<Record>& records) {
  struct Sum {
    std::string_view storageClass, name;
    uint64_t bytes = 0, files = 0;
  };
  Sum sums[] = {{"STANDARD_IA", "standardIA"},
                {"ONEZONE_IA", "onezoneIA"},
                {"GLACIER", "glacier"},
                {"DEEP_ARCHIVE", "deepArchive"},
                {"", "standard"}};
  for (const Record& record : records) {
    if (!record || !record->node) continue;
    Sum* sum = std::ranges::find(sums, record->storageClass, &Sum::storageClass);
    if (sum == std::end(sums)) --sum;  // the last one takes all other storage classes
    sum->bytes += record->node->itemSize;
    sum->files += record->node->containedFilesCount;
  }
  Json stats = {
      {"backupPlanUUID", plan.planUUID},
      {"managed", plan.managed},
      {"totalStoredSize", totalStoredSize},
      {"isComplete", std::ranges::all_of(records, [](const Record& record) { return record && record->isComplete; })}};
  for (const Sum& sum : sums) {
    stats[std::string(sum.name) + "Bytes"] = sum.bytes;
    stats[std::string(sum.name) + "Files"] = sum.files;
  }
  return stats;
}

// Failures are only logged: an error of the run would suspend its retention rules, and make the next run read every
// file. A deployment without the service lacks nothing, so that is not even logged.
void logFailure(Run& run, const Result<>& uploaded) {
  if (uploaded || uploaded.error().domain() == ServiceSettings::errorDomain || run.control.stopRequested()) return;
  run.log.writeLine("Failed to send statistics: " + uploaded.error().description());
}

Result<> upload(Run& run, const PreparedRun& prepared, bool isPremium) {
  const uint64_t totalStoredSize = TRY(prepared.index->totalStoredBytes());
  std::set<std::string> folderUUIDs;
  for (const auto& [uuid, folder] : prepared.expandedPlan.backupFolderPlansByUUID) folderUUIDs.insert(uuid);
  for (const auto& folder : TRY(driveFoldersInSet(run, prepared))) folderUUIDs.insert(folder.uuid);
  std::vector<Record> records;
  for (const std::string& uuid : folderUUIDs) records.push_back(TRY(latestReadableRecord(run, prepared, uuid)));

  RunServices& services = run.environment.services;
  if (isPremium) {
    std::vector<Record> readable = records;
    std::erase(readable, nullptr);
    const auto uploaded = services.uploadKivPremiumStats(prepared.plan, totalStoredSize, readable, run.control);
    if (!uploaded && uploaded.error().code() == 401) {
      run.environment.delegate.kivServerComputerRemovedFromSubscription(run.request.storageLocation);
      run.control.giveUp(uploaded.error().description(), RunControl::Cause::lasting);
      return uploaded;
    }
    logFailure(run, uploaded);
  }
  if (services.isCentrallyManaged())
    logFailure(run,
               services.saveBackupPlanStats(managementStats(prepared.plan, totalStoredSize, records), run.control));
  return {};
}

}  // namespace

void uploadStats(Run& run, const PreparedRun& prepared) {
  const bool isPremium = run.request.storageLocation.provider().isPremium;
  if (run.control.stopRequested() || (!isPremium && !run.environment.services.isCentrallyManaged())) return;
  if (const auto uploaded = upload(run, prepared, isPremium); !uploaded) run.errors.errorOccurred(uploaded.error());
}

void saveActivityLogForManagement(Run& run, PreparedRun& prepared) {
  if (!run.environment.services.isCentrallyManaged()) return;
  // A run that was stopped before it opened its storage location doesn't open it now: that may be out of reach, or on a
  // network that isn't allowed.
  if (!prepared.slfs && !run.control.opShouldContinue()) return;
  const auto save = [&]() -> Result<> {
    TRY(openForLog(run, prepared));
    return run.log.saveToStorageLocationFS(*prepared.slfs, prepared.uploadOptions(nullptr, nullptr).lockUntil(),
                                           prepared.decryptor.get(), prepared.encryptor.get());
  };
  const auto saved = save();
  run.log.writeLine(saved ? "Saved activity log to storage location"
                          : "Failed to save activity log to storage location: " + saved.error().description());
}

}  // namespace kiv
