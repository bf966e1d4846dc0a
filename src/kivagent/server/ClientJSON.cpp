#include "kivagent/server/ClientJSON.h"

#include <algorithm>

#include "backupset/earlier/Kiv5Text.h"
#include "backupset/format/BackupSetPaths.h"
#include "core/base/DateFormats.h"
#include "core/base/InParallel.h"
#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/codec/PropertyList.h"

namespace kiv {
namespace {

Json textOfDate(const std::optional<Date>& date) {
  return date ? Json(textFromDate(*date, "yyyy-MM-ddTHH:mm:ss.SSSZ")) : Json();
}

// Logs a failure: clients get everything else.
std::optional<IndexFigures::Figures> figuresForBackupPlan(KivServer& server, const BackupPlan& plan) {
  if (!plan.active || !plan.backupSetIsInitialized || !plan.storageLocationDbId) return {};
  const auto location = server.locations.storageLocationWithDbId(*plan.storageLocationDbId);
  const auto figures = server.indexFigures.forBackupSet(*plan.storageLocationDbId, plan.planUUID,
                                                        location ? location->providerType : "");
  if (figures) return *figures;
  LOG_ERROR("error getting totalStoredBytes for plan {}: {}", plan.planUUID, figures.error());
  return {};
}

// --- Statistics ---

Json statsErrors(KivServer& server, const Activity& activity) {
  constexpr int64_t kMostErrors = 25;
  Json array = Json::array();
  const auto errors = server.activities.activityErrors(activity.uuid, kMostErrors);
  if (!errors) LOG_ERROR("stats: error loading activity errors for {}: {}", activity.uuid, errors.error());
  for (const auto& error : errors.value_or(std::vector<ActivityError>())) {
    array.push_back({{"severity", error.severityLabel()}, {"message", error.errorMessage.value_or("")}});
    json::setIfPresent(array.back(), "path", error.localPath);
  }
  return array;
}

Json statsActivityJSON(KivServer& server, const Activity& activity) {
  const ActivityError worst{.severity = activity.maxErrorSeverity};
  return {{"startedAt", textOfDate(activity.createdDate)},
          {"finishedAt", textOfDate(activity.finishedDate)},
          {"aborted", activity.aborted},
          {"filesProcessed", activity.countOfFiles},
          {"bytesProcessed", activity.countOfBytes},
          {"errorCount", activity.errorCount},
          {"maxErrorSeverity", activity.errorCount > 0 ? worst.severityLabel() : "None"},
          {"errors", statsErrors(server, activity)}};
}

Json statsDestination(KivServer& server, const BackupPlan& plan) {
  const int64_t dbId = plan.storageLocationDbId.value_or(0);
  const auto location = server.locations.storageLocationWithDbId(dbId);
  if (location) return {{"name", location->name.value_or("")}, {"type", location->providerType}};
  LOG_ERROR("stats: error loading storage location {} for plan {}: {}", dbId, plan.planUUID, location.error());
  return {};
}

// --- Backup summaries ---

Json summaryWithError(const char* version, const std::string& text) {
  return {{"backupSetVersion", version}, {"error", {{"message", text}}}};
}

// Returns nothing when the content is no property list.
std::optional<Json> summaryOfComputerInfo(ByteView content) {
  const auto plist = PropertyList::parse(content);
  if (!plist || !plist->is_object()) return {};
  const auto text = [&](const char* key) { return kiv5Text(*plist, key).value_or("unknown"); };
  return Json{{"backupSetVersion", "5"},
              {"userName", text("userName")},
              {"computerName", text("computerName")},
              {"isEncrypted", true}};
}

// Looks at the backup sets of one storage location.
class Survey {
 public:
  Survey(const StorageLocationFS& slfs, bool keepsVersions, OpDelegate* opDelegate)
      : slfs_(slfs), keepsVersions_(keepsVersions), opDelegate_(opDelegate) {}

  // Fails when the location can't be read. What is wrong with one set becomes part of its summary.
  Result<Json> summaryOfBackupSet(const std::string& name) const {
    const BackupSetPaths paths(name);
    const auto folders = TRY(contentsIfPresent(paths.backupFoldersJSON()));
    const auto config = TRY(contentsIfPresent(paths.backupConfig()));
    auto summary = config ? json::parse(*config) : Json();
    if (!summary || (config && !summary->is_object()))
      return summaryWithError("6", summary ? "not a JSON object" : summary.error().description());
    if (folders)
      if (const auto parsed = json::parse(*folders); !parsed)
        return summaryWithError("7", parsed.error().description());
    if (config) {
      (*summary)["backupSetVersion"] = folders ? "7" : "6";
      return summary;
    }
    if (!folders && keepsVersions_)
      if (auto deleted = summaryOfDeletedBackupSet(paths); !deleted.is_null()) return deleted;

    const auto path = paths.directory() + "/computerinfo";
    const auto info = slfs_.contentsOfFileAtRelativePath(path, nullptr, opDelegate_);
    if (!info && info.error().isNotFound()) return summaryWithError("unknown", "Incomplete backup set data");
    if (!info) return summaryWithError("5", info.error().description());
    if (auto parsed = summaryOfComputerInfo(*info)) return *std::move(parsed);
    LOG_ERROR("failed to parse {}: not a property list", path);
    return summaryWithError("5", "not a property list");
  }

 private:
  Result<std::optional<Bytes>> contentsIfPresent(const std::string& path) const {
    auto contents = slfs_.contentsOfFileAtRelativePath(path, nullptr, opDelegate_);
    if (!contents && contents.error().isNotFound()) return std::nullopt;
    return TRY(std::move(contents));
  }

  // Null when the bucket has no deleted configuration of the set.
  Json summaryOfDeletedBackupSet(const BackupSetPaths& paths) const {
    const auto items = slfs_.itemsByNameInDirectoryWithRelativePath(paths.directory(), opDelegate_, true);
    if (!items) return {};
    const auto lastVersion = [&](const std::string& path) -> Json {
      const auto item = items->find(lastPathComponent(path));
      if (item == items->end() || !item->second.isDeleted || item->second.versionIds.value_or("").empty()) return {};
      const auto& versions = *item->second.versionIds;
      const auto contents = slfs_.contentsOfFileAtRelativePathWithGeneration(
          path, versions.substr(versions.rfind(' ') + 1), nullptr, opDelegate_);
      return contents ? json::parse(*contents).value_or(Json()) : Json();
    };
    Json summary = lastVersion(paths.backupConfig());
    if (!summary.is_object()) return {};
    summary["backupSetVersion"] = lastVersion(paths.backupFoldersJSON()).is_null() ? "6" : "7";
    summary["isDeletedBackupSet"] = true;
    return summary;
  }

  const StorageLocationFS& slfs_;
  const bool keepsVersions_;
  OpDelegate* const opDelegate_;
};

}  // namespace

Json storedSizeJSONForBackupPlan(KivServer& server, const BackupPlan& plan) {
  const auto figures = figuresForBackupPlan(server, plan);
  if (!figures) return Json::object();
  return {{"totalStoredBytes", figures->totalStoredBytes},
          {"totalStoredBytesDate", textOfDate(figures->date)},
          {"hasBeenRun", true}};
}

Result<Json> nextBackupTimeJSON(KivServer& server, const BackupPlan& plan) {
  const PlanLasts lasts = plan.planDbId ? TRY(server.lasts.load(*plan.planDbId)) : PlanLasts();
  std::optional<Date> next;
  server.queue.runAndWait([&] { next = server.agent.nextStart(plan, lasts.lastSessionEndDate); });
  Json object = Json::object();
  json::setDate(object, "nextBackupTime", next);
  return object;
}

Json backupPlanJSONWithStoredSize(KivServer& server, const BackupPlan& plan) {
  Json document = plan.toJSON();
  document.update(storedSizeJSONForBackupPlan(server, plan));
  return document;
}

Result<Json> statsJSON(KivServer& server) {
  const auto config = TRY(server.settings.load());
  const auto plans = TRY(server.plans.activeBackupPlans());
  const auto latest = server.activities.latestBackupActivities();
  if (!latest) LOG_ERROR("stats: error loading latest backup activities: {}", latest.error());
  std::map<int64_t, Json> activities;  // the newest comes first, and stays
  for (const auto& activity : latest.value_or(std::vector<Activity>()))
    if (!activities.contains(activity.backupPlanDbId.value_or(0)))
      activities[activity.backupPlanDbId.value_or(0)] = statsActivityJSON(server, activity);

  uint64_t totalStoredBytes = 0;
  Json entries = Json::array();
  for (const auto& plan : plans) {
    Json entry{{"uuid", plan.planUUID},
               {"name", plan.name.value_or("")},
               {"lastBackedUp", textOfDate(plan.lastBackedUp)},
               {"schedule", plan.scheduleJSON},
               {"destination", statsDestination(server, plan)},
               {"latestActivity", activities[plan.planDbId.value_or(0)]}};
    if (const auto figures = figuresForBackupPlan(server, plan)) {
      totalStoredBytes += figures->totalStoredBytes;
      entry["storedBytes"] = figures->totalStoredBytes;
      entry["backupRecordCount"] = figures->records.backupRecordCount;
      if (const auto& contents = figures->records.contents) {
        entry["containedFilesCount"] = contents->containedFilesCount;
        entry["totalSize"] = contents->totalSize;
      }
    }
    entries.push_back(std::move(entry));
  }
  // A plan that was never backed up has no date, which comes before all others.
  const auto oldest = std::ranges::min_element(plans, {}, &BackupPlan::lastBackedUp);
  return Json{{"schemaVersion", 1},
              {"generatedAt", textOfDate(now())},
              {"kivVersion", settings::kVersion},
              {"autoUpdate", config.autoUpdate},
              {"appPasswordIsSet", config.appPasswordIsSet()},
              {"lastBackedUp", oldest == plans.end() ? Json() : textOfDate(oldest->lastBackedUp)},
              {"totalStoredBytes", totalStoredBytes},
              {"backupPlans", std::move(entries)}};
}

Result<Json> backupSummariesByBackupSetUUID(KivServer& server, StorageLocation location) {
  const bool isPremium = location.provider().isPremium;
  if (isPremium && !location.username) return Json::object();
  OpDelegate* const opDelegate = &server.opDelegate();
  const auto slfs = TRY(StorageLocationFS::open(location, server.storage, opDelegate));
  auto items = slfs.itemsByNameInDirectoryWithRelativePath("/", opDelegate);
  const auto isNotYetKnown = [&] { return isPremium && !items && items.error().code() == 401; };
  if (isNotYetKnown()) {
    LOG_DEBUG("401 error indicates Kiv Premium account hasn't propogated yet; retrying");
    std::this_thread::sleep_for(std::chrono::seconds(2));
    items = slfs.itemsByNameInDirectoryWithRelativePath("/", opDelegate);
    if (isNotYetKnown()) return Json::object();
  }
  TRY(items);

  std::vector<std::string> names;
  for (const auto& [name, item] : *items) {
    if (item.isDirectory && BackupSetPaths::isBackupSetUUID(name))
      names.push_back(name);
    else
      LOG_DEBUG("skipping file {}", name);
  }
  const bool keepsVersions = location.provider().readsGenerations && location.s3BucketVersioningIsOn.value_or(false);
  const Survey survey(slfs, keepsVersions, opDelegate);
  auto summaries = TRY(inParallel(names, [&](const std::string& name) { return survey.summaryOfBackupSet(name); }));
  Json byName = Json::object();
  for (size_t i = 0; i < names.size(); ++i) byName[names[i]] = std::move(summaries[i]);
  return byName;
}

}  // namespace kiv
