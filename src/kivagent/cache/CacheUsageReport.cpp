/*
 * Measures the whole cache and sums allocated bytes in two ways: by category, which says what a
 * file is, and by bucket, which says whether it is still needed. generate() first sorts the
 * directories by their names, then walks the backup sets, the leftovers and the storage locations,
 * and builds the JSON from their records. Each walk passes its bytes through add(), so categories
 * and buckets have the same total. Totals and orphaned directories gather in members that are not
 * reset, so an object is good for one report. Errors in the walks leave a report marked as
 * partial, while a stop discards it.
 */
#include "kivagent/cache/CacheUsageReport.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BackupSetDB.h"
#include "core/base/Program.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/cache/BackupSetDBStatistics.h"
#include "kivagent/cache/CacheCleaner.h"
#include "kivagent/cache/Treepacks.h"

namespace kiv {

namespace {

// The keys of the buckets. kOther is a category as well.
constexpr const char *kNeeded = "neededForNextBackup", *kKept = "keptForOlderBackups", *kNotNeeded = "notNeeded",
                     *kUnknown = "unknown", *kOther = "other";

// A reason for an orphaned directory, and a passing answer of categoryOf(). It is no key of
// categories_, so it must not reach add().
constexpr const char* kRenamed = "renamedNotDeleted";

uint64_t sum(const std::map<std::string, uint64_t, std::less<>>& bytes) {
  uint64_t sum = 0;
  for (const auto& [key, value] : bytes) sum += value;
  return sum;
}

// The month of the last modification, such as "2024-03". As keys of a map, these sort by time.
std::string monthKey(const struct stat& file) {
  return textFromDate(dateFromTimespec({file.st_mtim.tv_sec, 0}), "yyyy-MM");
}

// The category of a file below "files/{backup set}/". Packs in a directory that was renamed to be deleted are kRenamed.
std::string_view categoryOf(std::string_view path) {
  // Cuts the first name off the path: "treepacks/AB/x" answers "treepacks" and leaves "AB/x".
  // After the last name the path is empty, and so are further names.
  const auto next = [&path] {
    const auto name = path.substr(0, path.find('/'));
    path.remove_prefix(std::min(path.size(), name.size() + 1));
    return name;
  };
  auto name = next();
  if (name == "standardobjects") return "standardObjects";
  // For "backupfolders/F/treepacks/AB/x", this skips "F" and goes on with "treepacks".
  if (name == "backupfolders") {  // has directories of the same names for each folder
    next();
    name = next();
  }
  // Large blob packs count as blob packs. A name that merely starts like one of these, without a
  // UUID at its end, falls through to the metadata.
  for (const std::string_view packs : {"treepacks", "blobpacks", "largeblobpacks"}) {
    if (name == packs) return packs == "treepacks" ? packs : "blobpacks";
    if (name.starts_with(packs) && isRenamedForDeletion(name)) return kRenamed;
  }
  return name == "backuprecords" ? "backupRecords" : "metadata";
}

// The cached tree packs of one set, beside what its index knows.
class TreepackUsage {
 public:
  // Without an index the packs are only counted. With one, the bare names are kept in lower case
  // too, so that add() can tell when an orphan has the name of a known pack but lies elsewhere or
  // is spelled in another case.
  explicit TreepackUsage(std::optional<NeededByTreepack> known) : known_(std::move(known)) {
    if (known_)
      for (const auto& [path, needed] : *known_) knownNames_.insert(lastPathComponent(lowercase(path)));
  }

  // Answers the file's bucket.
  std::string_view add(const std::string& relativePath, const struct stat& file) {
    cached_.add(file);
    if (!known_) return kUnknown;
    if (const auto found = known_->find(relativePath); found != known_->end()) {
      // writeTo() takes this from the number of known packs: with 10 known and 7 found, 3 are
      // missing. So a file must be added once only.
      ++foundCount_;
      return found->second ? kNeeded : kKept;
    }
    orphans_.add(file);
    orphanNameMatches_ += knownNames_.contains(lastPathComponent(lowercase(relativePath)));
    return kNotNeeded;
  }

  void writeTo(Json& treepacks) const {
    treepacks["cachedBytes"] = cached_.bytes;
    treepacks["cachedFileCount"] = cached_.count;
    treepacks["bytesByMonth"] = cached_.bytesByMonth;
    // Leaves the orphan figures out instead of writing zeros, which would claim that there are no
    // orphans.
    if (!known_) return;
    treepacks["orphanBytes"] = orphans_.bytes;
    treepacks["orphanFileCount"] = orphans_.count;
    treepacks["orphanBytesByMonth"] = orphans_.bytesByMonth;
    treepacks["orphanNameMatchesLiveCount"] = orphanNameMatches_;
    treepacks["missingFileCount"] = known_->size() - foundCount_;
  }

 private:
  struct Files {
    uint64_t bytes = 0, count = 0;
    std::map<std::string, uint64_t> bytesByMonth;
    void add(const struct stat& file) {
      bytes += allocatedBytes(file);
      ++count;
      bytesByMonth[monthKey(file)] += allocatedBytes(file);
    }
  };

  const std::optional<NeededByTreepack> known_;
  std::unordered_set<std::string> knownNames_;
  Files cached_, orphans_;
  uint64_t foundCount_ = 0, orphanNameMatches_ = 0;
};

}  // namespace

CacheUsageReport::CacheUsageReport(std::vector<BackupPlan> allBackupPlans,
                                   std::vector<StorageLocation> allStorageLocations, const PlanLastsStore& lasts,
                                   std::stop_token stop, Progress progress)
    : plans_(std::move(allBackupPlans)),
      locations_(std::move(allStorageLocations)),
      lasts_(lasts),
      stop_(std::move(stop)),
      progress_(std::move(progress)),
      cleanupRuns_(CacheCleaner::lastRunsByKey()) {
  // Makes all keys beforehand, so that the report also lists those with 0 bytes and add() finds
  // them.
  for (const auto* category : {"backupSetDBs", "treepacks", "blobpacks", "backupRecords", "standardObjects", "metadata",
                               "storageLocationDBs", "kiv5Packsets", "other"})
    categories_[category] = 0;
  for (const auto* bucket : {kNeeded, kKept, kNotNeeded, kUnknown, kOther}) buckets_[bucket] = 0;
}

// Both names must be keys made in the constructor, since the result of find() is used unchecked. A
// new category or bucket has to be entered there first.
void CacheUsageReport::add(uint64_t bytes, std::string_view category, std::string_view bucket) {
  categories_.find(category)->second += bytes;
  buckets_.find(bucket)->second += bytes;
}

// The path must lie below the cache's root, which is cut off: "{root}/backups/3" is reported as
// "/backups/3".
void CacheUsageReport::addOrphanDir(const std::string& path, uint64_t bytes, std::string_view reason) {
  orphanDirs_.push_back({{"path", path.substr(cacheRoot().size())}, {"bytes", bytes}, {"reason", reason}});
}

// Also measures a single file, which the walk visits as its own root. The bytes go to the category
// "other", whatever the files are.
uint64_t CacheUsageReport::bytesUnder(const std::string& path, std::string_view bucket) {
  uint64_t bytes = 0;
  forEachFileBelow(path, stop_, walkErrorCount_,
                   [&](std::string_view, const struct stat& file) { bytes += allocatedBytes(file); });
  add(bytes, "other", bucket);
  return bytes;
}

Result<Json> CacheUsageReport::generate() {
  const auto start = std::chrono::steady_clock::now();
  const auto root = cacheRoot();
  const auto namesIn = [&](const std::string& path) { return sortedNamesInDirectory(path, walkErrorCount_); };

  // Collected before anything is measured, so that the progress can name the number of sets.
  std::vector<CachedBackupSet> sets;
  // An empty reason means that nothing marks the path as obsolete. Its bytes then go to the bucket
  // "other", and it isn't listed among the orphaned directories.
  std::vector<std::pair<std::string, std::string_view>> others;  // with the reason why they are not needed
  const auto addOther = [&](const std::string& path, std::string_view name) {
    others.emplace_back(path, isDirectory(path) && isRenamedForDeletion(name) ? kRenamed : "");
  };
  for (const auto& name : namesIn(root + "/backups")) {
    const auto path = root + "/backups/" + name;
    const auto dbId = storageLocationDbIdFromDirName(name);
    // A directory "3" is searched for sets, and one named by a bare UUID is "legacyKiv6". All else
    // goes to addOther(), such as a plain file or a "3" with a UUID appended.
    if (!isDirectory(path) || (!dbId && !BackupSetPaths::isBackupSetUUID(name))) {
      addOther(path, name);
    } else if (!dbId) {
      others.emplace_back(path, "legacyKiv6");
    } else {
      for (const auto& inner : namesIn(path)) {
        if (BackupSetPaths::isBackupSetUUID(inner) && isDirectory(path + "/" + inner))
          sets.push_back({*dbId, inner});
        else
          addOther(path + "/" + inner, inner);
      }
    }
  }
  std::vector<std::pair<int64_t, std::string>> locationDirs;
  for (const auto& name : namesIn(root + "/storageLocations")) {
    const auto path = root + "/storageLocations/" + name;
    if (const auto dbId = storageLocationDbIdFromDirName(name); dbId && isDirectory(path))
      locationDirs.emplace_back(*dbId, path);
    else
      addOther(path, name);
  }

  Json setRecords = Json::array(), locationRecords = Json::array(), otherTopLevel = Json::array();
  for (const auto& set : sets) {
    // The UUID and the storage location must both match. A set without a plan is still measured,
    // but as an inactive one.
    const auto found = std::ranges::find_if(plans_, [&](const BackupPlan& plan) { return set.isOf(plan); });
    const BackupPlan* plan = found == plans_.end() ? nullptr : &*found;
    progress_(fmt::format("Backup set {} of {} ({})", setRecords.size() + 1, sets.size(),
                          plan && plan->name ? *plan->name : set.backupSetUUID));
    setRecords.push_back(backupSetJSON(set, plan));
  }
  progress_("Other cached data");
  for (const auto& [path, reason] : others) {
    const uint64_t bytes = bytesUnder(path, reason.empty() ? kOther : kNotNeeded);
    if (!reason.empty()) addOrphanDir(path, bytes, reason);
  }
  // Plain files at the top are listed here as well, since bytesUnder() takes them.
  for (const auto& name : namesIn(root))
    if (name != "backups" && name != "storageLocations")
      otherTopLevel.push_back({{"name", name}, {"bytes", bytesUnder(root + "/" + name, kOther)}});
  progress_("Storage locations");
  for (const auto& [dbId, path] : locationDirs) locationRecords.push_back(storageLocationJSON(dbId, path));
  // The walks end early at a stop without reporting an error, so the sums may be too small by now.
  // This must come before the report is built.
  if (stop_.stop_requested()) return fail(errorDomain, code::kStopped, "cancelled");

  // A database that couldn't be read leaves its mark in the set's record, not in the error count,
  // so both are looked at.
  const bool partial = walkErrorCount_ > 0 || std::ranges::any_of(setRecords, [](const Json& record) {
                         return record.contains("dbBusy") || record.contains("dbError");
                       });
  // Rounded below to a tenth: 12.34 becomes 123.4, then 123, then 12.3.
  const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  return Json{{"schemaVersion", 8},
              {"generatedAt", reportDate(now())},
              {"agentVersion", kKivAgent.version},
              {"cacheRoot", root},
              {"totalBytes", sum(categories_)},
              {"categories", categories_},
              {"buckets", buckets_},
              {"storageLocations", std::move(locationRecords)},
              {"backupSets", std::move(setRecords)},
              {"orphanDirs", std::move(orphanDirs_)},
              {"otherTopLevel", std::move(otherTopLevel)},
              {"walkErrorCount", walkErrorCount_},
              {"partial", partial},
              {"durationSeconds", std::round(seconds * 10) / 10}};
}

Json CacheUsageReport::backupSetJSON(const CachedBackupSet& set, const BackupPlan* plan) {
  const bool active = plan && plan->active;
  Json record = {
      {"storageLocationDbId", set.storageLocationDbId}, {"backupSetUUID", set.backupSetUUID}, {"active", active}};
  if (plan) addPlan(record, *plan);
  addLastCleanup(record, set);

  const auto dir = set.cacheDir();
  // The index is read before the files are walked, so a pack that it learns of in between counts
  // as an orphan. Without a database all packs are "unknown".
  TreepackUsage treepacks(BackupSetDB::exists(dir) ? readBackupSetDB(BackupSetDB::dbPath(dir), stop_, record)
                                                   : std::nullopt);
  uint64_t total = 0, dbBytes = 0, walBytes = 0, renamedBytes = 0;
  Bytes buckets = {{kNeeded, 0}, {kKept, 0}, {kNotNeeded, 0}, {kUnknown, 0}};
  std::map<std::string, std::pair<uint64_t, uint64_t>, std::less<>> files;  // bytes and count by category
  const auto filesPrefix = fmt::format("files/{}/", set.backupSetUUID);

  forEachFileBelow(dir, stop_, walkErrorCount_, [&](std::string_view path, const struct stat& file) {
    const uint64_t bytes = allocatedBytes(file);
    // Holds for what no case below changes: databases, records, metadata and stray files of an
    // active set count as needed.
    std::string_view category = kOther, bucket = kNeeded;
    if (path.starts_with(filesPrefix)) {
      category = categoryOf(path.substr(filesPrefix.size()));
      if (category == "treepacks") {
        // Keeps the slash after "files", as in "/{backup set}/treepacks/AB/x", because add() looks
        // the path up among those of the index.
        bucket = treepacks.add(std::string(path.substr(std::string_view("files").size())), file);
      } else if (category == kRenamed) {
        // Replaced before add(), which has no such category.
        category = kOther;
        bucket = kNotNeeded;
        renamedBytes += bytes;
      } else if (category == "blobpacks") {
        // Cached blob packs count as not needed even when the plan is active.
        bucket = kNotNeeded;
      }
      // Covers what lies below the set's files directory. The databases are reported under "db"
      // instead.
      auto& [bytesOfCategory, count] = files[std::string(category)];
      bytesOfCategory += bytes;
      ++count;
    } else if (path == "backupset.db" || path.starts_with("backupset.db-")) {
      category = "backupSetDBs";
      // The main file and the write-ahead log get figures of their own. Other companions of the
      // database count only in the category and the totals.
      if (path == "backupset.db") dbBytes = bytes;
      if (path == "backupset.db-wal") walBytes = bytes;
    }
    // Overrides the choices above, since without an active plan nothing here is needed. It comes
    // after them so that the tree packs are still counted.
    if (!active) bucket = kNotNeeded;
    total += bytes;
    add(bytes, category, bucket);
    // This local map has no key "other", so a bucket chosen above must be one of its four.
    buckets.find(bucket)->second += bytes;
  });

  record["bytes"] = total;
  record["renamedDirBytes"] = renamedBytes;
  record["buckets"] = buckets;
  // Set key by key, which keeps anything that readBackupSetDB() put into the same object.
  record["db"]["bytes"] = dbBytes;
  record["db"]["walBytes"] = walBytes;
  treepacks.writeTo(record["treepacks"]);
  Json& filesRecord = record["files"] = Json::object();
  for (const auto& [category, counts] : files)
    filesRecord[category] = {{"bytes", counts.first}, {"count", counts.second}};
  if (!active) addOrphanDir(dir, total, "noActivePlan");
  return record;
}

void CacheUsageReport::addPlan(Json& record, const BackupPlan& plan) const {
  record["planName"] = plan.name.value_or("");
  if (plan.creationDate) record["planCreationDate"] = reportDate(*plan.creationDate);
  record["retainAll"] = plan.retainAll;
  record["retention"] = {{"hours", plan.retainHours},
                         {"days", plan.retainDays},
                         {"weeks", plan.retainWeeks},
                         {"months", plan.retainMonths}};
  record["keepDeletedFiles"] = plan.keepDeletedFiles;
  // The stored results are looked up by this number, so a plan without one ends here.
  if (!plan.planDbId) return;
  const auto lasts = lasts_.load(*plan.planDbId);
  // The record simply lacks these results then, and the report goes on.
  if (!lasts) {
    LOG_ERROR("cache usage: failed to read lasts for plan {}: {}", *plan.planDbId, lasts.error());
    return;
  }
  if (lasts->lastRetentionDate) {
    Json& retention = record["lastRetention"];
    retention = {{"date", reportDate(*lasts->lastRetentionDate)},
                 {"outcome", lasts->lastRetentionOutcome.value_or("")}};
    json::setIfPresent(retention, "error", lasts->lastRetentionError);
    if (lasts->lastRetentionAppliedDate) retention["appliedDate"] = reportDate(*lasts->lastRetentionAppliedDate);
  }
  if (lasts->lastDBRebuildDate || lasts->pendingDBRebuildReason) {
    Json& rebuild = record["lastDBRebuild"];
    // This assignment replaces the whole object, so it must come before the count and the pending
    // reason. If a rebuild is pending but none has run, those two are all there is.
    if (lasts->lastDBRebuildDate)
      rebuild = {{"date", reportDate(*lasts->lastDBRebuildDate)},
                 {"reason", lasts->lastDBRebuildReason.value_or("")},
                 {"succeeded", lasts->lastDBRebuildSucceeded},
                 {"dbFileExisted", lasts->lastDBRebuildDBFileExisted},
                 {"seconds", lasts->lastDBRebuildSeconds},
                 {"packDownloadBytes", lasts->lastDBRebuildPackDownloadBytes}};
    rebuild["count"] = lasts->dbRebuildCount;
    json::setIfPresent(rebuild, "pendingReason", lasts->pendingDBRebuildReason);
  }
}

void CacheUsageReport::addLastCleanup(Json& record, const CachedBackupSet& set) const {
  const Json* run = json::object(cleanupRuns_, set.key());
  const auto date = run ? json::date(*run, "date") : std::nullopt;
  // Without a recorded run, or with one whose date can't be read, the record gets no entry at all.
  if (!date) return;
  Json& cleanup = record["cacheCleanupLastRun"];
  cleanup = {{"date", reportDate(*date)}, {"active", json::truth(*run, "active").value_or(false)}};
  for (const auto* key : {"unneededTreepacksDeletedCount", "unneededTreepacksDeletedBytes"})
    json::setIfPresent(cleanup, key, json::unsignedInteger(*run, key));
}

Json CacheUsageReport::storageLocationJSON(int64_t dbId, const std::string& path) {
  const auto location = std::ranges::find(locations_, std::optional(dbId), &StorageLocation::dbId);
  // A deleted location may still be known. It then gives its name and type, but its files count as
  // not needed.
  const bool known = location != locations_.end(), active = known && location->active;
  uint64_t total = 0, dbBytes = 0, packsetBytes = 0;
  forEachFileBelow(path, stop_, walkErrorCount_, [&](std::string_view file, const struct stat& status) {
    const uint64_t bytes = allocatedBytes(status);
    std::string_view category = kOther, bucket = kOther;
    // "x.db-wal" gives ".db-wal". Without a dot, rfind() answers npos, and the minimum turns that
    // into an empty extension.
    const auto extension = file.substr(std::min(file.size(), file.rfind('.')));
    // Checked first, so a database file inside the packsets counts as a packset. Other databases
    // must lie directly in the location's directory.
    if (file.starts_with("kiv5/packsets/")) {
      category = "kiv5Packsets";
      bucket = kKept;
      packsetBytes += bytes;
    } else if (!file.contains('/') && (extension == ".db" || extension.starts_with(".db-"))) {
      category = "storageLocationDBs";
      bucket = kNeeded;
      dbBytes += bytes;
    }
    total += bytes;
    // The category stays the same for an inactive location, and only the bucket changes.
    add(bytes, category, active ? bucket : kNotNeeded);
  });
  if (!active) addOrphanDir(path, total, "noActiveStorageLocation");
  return {{"storageLocationDbId", dbId},
          {"name", known ? location->name.value_or("") : ""},
          {"type", known ? location->providerType : ""},
          {"active", active},
          {"bytes", total},
          {"dbBytes", dbBytes},
          {"kiv5PacksetsBytes", packsetBytes}};
}

}  // namespace kiv
