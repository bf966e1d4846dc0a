#include "kivagent/settings/PlanLasts.h"

#include <unistd.h>

#include <cstdio>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"
#include "model/DocumentFields.h"

namespace kiv {

namespace {

// 4001-01-01, which earlier releases wrote for "none".
constexpr double kDistantFuture = 64'092'211'200;

constexpr std::string_view kCompleteSnapshotDate = "lastCompleteSnapshotCreationDate";

template <class Lasts, class Visit>
void fields(Lasts& lasts, Visit visit) {
  visit("lastSessionStartDate", lasts.lastSessionStartDate);
  visit("lastSessionEndDate", lasts.lastSessionEndDate);
  visit("killedSessions", lasts.killedSessions);
  visit("lastBackUpAndValidateSessionStartDate", lasts.lastBackUpAndValidateSessionStartDate);
  visit(kCompleteSnapshotDate, lasts.lastCompleteSnapshotCreationDate);
  visit("lastCompleteSnapshotTotalBytes", lasts.lastCompleteSnapshotTotalBytes);
  visit("lastCompleteSnapshotTotalFiles", lasts.lastCompleteSnapshotTotalFiles);
  visit("lastRetentionDate", lasts.lastRetentionDate);
  visit("lastRetentionOutcome", lasts.lastRetentionOutcome);
  visit("lastRetentionError", lasts.lastRetentionError);
  visit("lastRetentionAppliedDate", lasts.lastRetentionAppliedDate);
  visit("lastOtherAgentDate", lasts.lastOtherAgentDate);
  visit("pendingDBRebuildReason", lasts.pendingDBRebuildReason);
  visit("lastDBRebuildDate", lasts.lastDBRebuildDate);
  visit("lastDBRebuildReason", lasts.lastDBRebuildReason);
  visit("lastDBRebuildSucceeded", lasts.lastDBRebuildSucceeded);
  visit("lastDBRebuildDBFileExisted", lasts.lastDBRebuildDBFileExisted);
  visit("lastDBRebuildSeconds", lasts.lastDBRebuildSeconds);
  visit("lastDBRebuildPackDownloadBytes", lasts.lastDBRebuildPackDownloadBytes);
  visit("dbRebuildCount", lasts.dbRebuildCount);
}

// Absent when the file is damaged.
Result<std::optional<PlanLasts>> read(const std::string& path) {
  const auto bytes = contentsOfFile(path);
  if (!bytes && bytes.error().isNotFound()) return PlanLasts();
  if (!bytes && !bytes.error().isErrorWithDomain(kPosixErrorDomain, posix::kEIO)) return fail(bytes.error());
  const auto json = bytes ? json::parse(*bytes) : fail(bytes.error());
  if (json && json->is_object()) return PlanLasts::fromJSON(*json);
  LOG_ERROR("{} is damaged and counts as empty: {}", path, json ? "not a JSON object" : json.error().description());
  return std::nullopt;
}

}  // namespace

PlanLasts PlanLasts::fromJSON(const Json& json) {
  PlanLasts lasts;
  fields(lasts, ReadDocument{json});
  if (json::number(json, kCompleteSnapshotDate) >= kDistantFuture) lasts.lastCompleteSnapshotCreationDate.reset();
  return lasts;
}

bool PlanLasts::correctFutureDates() {
  const Date current = now();
  const bool endIsWrong = lastSessionEndDate > current;
  if (!endIsWrong && !(lastSessionStartDate > current)) return false;
  LOG_WARN("resetting last session dates to now because recorded dates were in the future");
  if (lastSessionStartDate) lastSessionStartDate = current;
  if (endIsWrong) lastSessionEndDate = current;
  return true;
}

Json PlanLasts::toJSON() const {
  Json json = Json::object();
  fields(*this, WriteDocument{json});
  return json;
}

PlanLastsStore::PlanLastsStore(const std::string& applicationSupportDir)
    : directory_(stringByAppendingPathComponent(applicationSupportDir, "lasts")) {}

std::string PlanLastsStore::pathForId(int64_t planDbId) const {
  return fmt::format("{}/{}.json", directory_, planDbId);
}

Result<PlanLasts> PlanLastsStore::load(int64_t planDbId) const {
  auto lasts = TRY(read(pathForId(planDbId))).value_or(PlanLasts());
  if (lasts.correctFutureDates())
    if (const auto saved = change(planDbId, [&](PlanLasts& corrected) { lasts = corrected; }); !saved)
      LOG_ERROR("failed to save the corrected lasts of plan {}: {}", planDbId, saved.error());
  return lasts;
}

Result<> PlanLastsStore::change(int64_t planDbId, const std::function<void(PlanLasts&)>& change) const {
  const std::string path = pathForId(planDbId);
  const std::lock_guard lock(mutex_);
  auto lasts = TRY(read(path));
  if (!lasts) {
    if (::rename(path.c_str(), (path + ".damaged").c_str()) != 0) return callFailed("rename", path, path);
    lasts.emplace();
  }
  lasts->correctFutureDates();
  change(*lasts);
  TRY(ensureDirectoryExists(directory_));
  return writeAtomically(path, bytesOf(json::writeIndented(lasts->toJSON())), 0644);
}

Result<> PlanLastsStore::deleteForId(int64_t planDbId) {
  const std::string path = pathForId(planDbId);
  const std::lock_guard lock(mutex_);
  if (::unlink(path.c_str()) != 0 && errno != ENOENT) return callFailed("unlink", path, "failed to delete " + path);
  return {};
}

void PlanLastsStore::setPendingDBRebuildReason(const std::string& reason, int64_t planDbId) {
  const auto set = [&](PlanLasts& lasts) { lasts.pendingDBRebuildReason = reason; };
  if (const auto changed = change(planDbId, set); !changed)
    LOG_ERROR("failed to save lasts for plan {} with DB rebuild reason {}: {}", planDbId, reason, changed.error());
}

}  // namespace kiv
