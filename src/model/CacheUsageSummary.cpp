#include "model/CacheUsageSummary.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "core/base/DateFormats.h"
#include "core/base/Json.h"
#include "core/base/LocalFormats.h"
#include "core/base/Text.h"

namespace kiv::CacheUsageSummary {

namespace {

struct Bucket {
  std::string_view key, title, explanation;
  bool isMain = false;  // shown even when there is nothing in it
};
constexpr Bucket kBuckets[] = {
    {"neededForNextBackup", "Needed for your next backup",
     "Kiv reads this during every backup to work out what has changed since the last one.", true},
    {"keptForOlderBackups", "Kept so older backups open quickly",
     "Lists of the files and folders in your older backups. Kiv uses these when you browse or restore an older backup.",
     true},
    {"notNeeded", "Not needed",
     "Left over from restores, from backup plans or storage locations you've removed, or from older versions of Kiv.",
     true},
    {"unknown", "Couldn't be checked",
     "Kiv couldn't read this backup set's database, either because a backup was using it or because Kiv hasn't "
     "finished rebuilding it, so it couldn't tell which of this data is needed. Try again after the next backup "
     "finishes."},
    {"other", "Other", "Other files in Kiv's cache."},
};

const Json& member(const Json& object, std::string_view key) {
  static const Json none;
  const auto found = object.find(key);
  return found == object.end() ? none : *found;
}

std::string text(const Json& object, std::string_view key, std::string_view otherwise = "") {
  return json::text(object, key).value_or(std::string(otherwise));
}

int64_t number(const Json& object, std::string_view key) {
  return json::integer(object, key).value_or(0);
}

uint64_t bytes(const Json& object, std::string_view key) {
  return json::unsignedInteger(object, key).value_or(0);
}

std::string size(const Json& object, std::string_view key) {
  return descriptionForSize(bytes(object, key));
}

bool isTrue(const Json& object, std::string_view key) {
  return json::truth(object, key).value_or(false);
}

std::string localDate(const Json& object, std::string_view key, std::string (&format)(Date) = localDayAndTime) {
  const auto text = json::text(object, key);
  if (!text) return "unknown date";
  const auto date = RFC3339DateParser::parseDateString(*text);
  return date ? format(*date) : *text;
}

std::vector<const Json*> largestFirst(const Json& records) {
  std::vector<const Json*> sorted;
  for (const Json& record : records) sorted.push_back(&record);
  std::ranges::stable_sort(sorted, std::greater(), [](const Json* record) { return bytes(*record, "bytes"); });
  return sorted;
}

// --- Overview ---

// Empty when no plan has the set.
std::string retentionSentence(const Json& set) {
  const auto retainAll = json::truth(set, "retainAll");
  if (!retainAll) return "";
  if (*retainAll)
    return "Keeps all backup records. Kiv removes cached lists for older backups after 2 days unused and downloads "
           "them again if you open those backups.";
  const Json& last = member(set, "lastRetention");
  const auto lastRan =
      last.contains("appliedDate") ? fmt::format("It last ran {}.", localDate(last, "appliedDate")) : std::string();
  const auto outcome = text(last, "outcome");
  if (outcome == "failed")
    return fmt::format(
        "Removes older backups by its retention settings, but that failed at the last backup ({}): {}. {}",
        localDate(last, "date"), text(last, "error", "unknown error"), lastRan);
  if (outcome == "skippedBackupErrors")
    return fmt::format(
        "Removes older backups by its retention settings, but that was skipped at the last backup ({}) because the "
        "backup had errors. {}",
        localDate(last, "date"), lastRan);
  return "Removes older backups according to its retention settings.";
}

std::string activeSet(const Json& set) {
  const Json& buckets = member(set, "buckets");
  auto lines = fmt::format("\n  \"{}\": {}\n", text(set, "planName"), size(set, "bytes"));
  if (set.contains("planCreationDate"))
    lines += fmt::format("    Created {}.\n", localDate(set, "planCreationDate", localDay));
  lines += fmt::format("    Needed for next backup: {}. Older backups: {}. Not needed: {}.",
                       size(buckets, "neededForNextBackup"), size(buckets, "keptForOlderBackups"),
                       size(buckets, "notNeeded"));
  if (bytes(buckets, "unknown")) lines += fmt::format(" Couldn't be checked: {}.", size(buckets, "unknown"));
  lines += "\n";
  if (const auto sentence = retentionSentence(set); !sentence.empty()) lines += fmt::format("    {}\n", sentence);
  return lines;
}

std::string inactiveSet(const Json& set) {
  const auto planName = json::text(set, "planName");
  if (!planName) return fmt::format("  Backup set {}: {}\n", text(set, "backupSetUUID"), size(set, "bytes"));
  const auto created = set.contains("planCreationDate")
                           ? fmt::format("; created {}", localDate(set, "planCreationDate", localDay))
                           : std::string();
  return fmt::format("  \"{}\" (removed{}): {}\n", *planName, created, size(set, "bytes"));
}

std::string overview(const Json& report) {
  auto lines = fmt::format("Kiv's cache: {}\n", size(report, "totalBytes"));
  for (const auto& [key, title, explanation, isMain] : kBuckets) {
    const Json& buckets = member(report, "buckets");
    if (isMain || bytes(buckets, key))
      lines += fmt::format("\n  {:<36} {:>10}\n    {}\n", title, size(buckets, key), explanation);
  }
  lines += "\nKiv manages this cache. Please don't delete files from it yourself.\n";

  std::string active, inactive;
  uint64_t inactiveBytes = 0;
  for (const Json* set : largestFirst(member(report, "backupSets"))) {
    if (isTrue(*set, "active")) {
      active += activeSet(*set);
    } else {
      inactive += inactiveSet(*set);
      inactiveBytes += bytes(*set, "bytes");
    }
  }
  if (!active.empty()) lines += "\nBackup plans:\n" + active;
  if (!inactive.empty())
    lines += fmt::format("\nNo longer used by any backup plan: {}\n{}", descriptionForSize(inactiveBytes), inactive);
  return lines;
}

// --- Details ---

std::string treeSourceLabel(const std::string& backupFolderUUID) {
  if (backupFolderUUID.empty()) return "Trees with no backup folder";
  // The index marks trees that backups wrote with this text.
  if (backupFolderUUID == "unused") return "Trees added by backups";
  return fmt::format("Trees loaded during DB rebuild (backup folder {})", backupFolderUUID);
}

std::string treepackDetails(const Json& treepacks) {
  auto lines = fmt::format("    Treepacks: {} in {} files\n", size(treepacks, "cachedBytes"),
                           number(treepacks, "cachedFileCount"));
  if (treepacks.contains("orphanBytes")) {
    lines += fmt::format("      Orphaned (no pack_files row): {} in {} files; {} pack_files rows have no cached file\n",
                         size(treepacks, "orphanBytes"), number(treepacks, "orphanFileCount"),
                         number(treepacks, "missingFileCount"));
    const Json* months = json::object(treepacks, "orphanBytesByMonth");
    if (months && !months->empty())
      lines += fmt::format(
          "      Orphans last modified {} to {}; {} share a filename with a treepack in the database\n",
          months->begin().key(), std::prev(months->end()).key(), number(treepacks, "orphanNameMatchesLiveCount"));
  }
  if (!treepacks.contains("dbPackBytes")) return lines;
  const Json& byLiveShare = member(treepacks, "liveRatioHistogram");
  lines += fmt::format("      Live trees: {} of {} in {} treepacks in the database\n", size(treepacks, "liveTreeBytes"),
                       size(treepacks, "dbPackBytes"), number(treepacks, "dbPackCount"));
  lines += fmt::format("      Pack bytes by live share: <10%: {}, 10-50%: {}, >=50%: {}\n", size(byLiveShare, "lt10"),
                       size(byLiveShare, "lt50"), size(byLiveShare, "gte50"));
  lines += fmt::format("      Tree rows: {} ({} distinct)\n", number(treepacks, "treeRows"),
                       number(treepacks, "distinctTrees"));
  if (const Json* needed = json::object(treepacks, "neededByLatestRecords"))
    lines += fmt::format("      Needed by each folder's latest backup record: {} in {} treepacks ({} trees, {})\n",
                         size(*needed, "packBytes"), number(*needed, "packCount"), number(*needed, "treeCount"),
                         size(*needed, "treeBytes"));
  for (const Json& folder : member(treepacks, "byBackupFolder"))
    lines += fmt::format("      {}: {} of trees ({}) in {} treepacks totaling {}\n",
                         treeSourceLabel(text(folder, "backupFolderUUID")), size(folder, "treeBytes"),
                         number(folder, "treeCount"), number(folder, "packCount"), size(folder, "packBytes"));
  return lines;
}

std::string retentionDetails(const Json& set) {
  std::string lines;
  if (const auto retainAll = json::truth(set, "retainAll")) {
    const Json& retention = member(set, "retention");
    lines += *retainAll
                 ? std::string("    Retention: keep all\n")
                 : fmt::format("    Retention: {} hours, {} days, {} weeks, {} months\n", number(retention, "hours"),
                               number(retention, "days"), number(retention, "weeks"), number(retention, "months"));
  }
  const Json* last = json::object(set, "lastRetention");
  if (!last) return lines;
  const auto outcome = text(*last, "outcome");
  const auto outcomeText = outcome == "skippedBackupErrors" ? "SKIPPED because the backup had errors"
                           : outcome == "failed"            ? "FAILED: " + text(*last, "error", "unknown error")
                           : outcome == "keepAll"           ? "not run (keep all)"
                                                            : outcome;
  lines += fmt::format("    Retention at end of last backup ({}): {}", text(*last, "date"), outcomeText);
  if (outcome != "applied" && outcome != "keepAll")
    lines += "; last applied " + text(*last, "appliedDate", "never (since this was recorded)");
  return lines + "\n";
}

std::string databaseDetails(const Json& set) {
  const Json& db = member(set, "db");
  const auto pages = static_cast<double>(number(db, "pageCount"));
  const double freePercent = pages > 0 ? static_cast<double>(number(db, "freelistCount")) * 100 / pages : 0;
  auto lines = fmt::format("    backupset.db: {} ({:.0f}% free pages), WAL {}\n", size(db, "bytes"), freePercent,
                           size(db, "walBytes"));
  if (const auto autoVacuum = json::integer(db, "autoVacuum")) {
    constexpr std::string_view kNames[] = {"none", "full", "incremental"};
    const bool isKnown = *autoVacuum >= 0 && *autoVacuum < std::ssize(kNames);
    lines += fmt::format("    backupset.db auto_vacuum: {}\n",
                         isKnown ? std::string(kNames[*autoVacuum]) : std::to_string(*autoVacuum));
  }
  std::vector<std::string> largest;
  for (const Json& object : member(db, "objects"))
    if (largest.size() < 5) largest.push_back(text(object, "name") + " " + size(object, "bytes"));
  if (!largest.empty()) lines += fmt::format("    backupset.db largest: {}\n", fmt::join(largest, ", "));
  if (const auto error = json::text(db, "objectsError"))
    lines += fmt::format("    backupset.db per-table sizes unavailable: {}\n", *error);
  if (isTrue(set, "dbBusy")) lines += "    backupset.db was busy; database figures skipped\n";
  if (isTrue(set, "dbNotInitialized"))
    lines += "    backupset.db isn't loaded yet (no 'initialized' row); database figures skipped, treepacks not "
             "classified\n";
  if (const auto error = json::text(set, "dbError")) lines += fmt::format("    backupset.db error: {}\n", *error);
  return lines;
}

std::string setDetails(const Json& set) {
  auto lines = fmt::format("  \"{}\" (storage location {}, backup set {}){}: {}\n",
                           text(set, "planName", "(no backup plan)"), number(set, "storageLocationDbId"),
                           text(set, "backupSetUUID"), isTrue(set, "active") ? "" : " NOT ACTIVE", size(set, "bytes"));
  if (const auto created = json::text(set, "planCreationDate"))
    lines += fmt::format("    Plan created: {}\n", *created);
  lines += treepackDetails(member(set, "treepacks")) + retentionDetails(set);
  if (const Json* cleanup = json::object(set, "cacheCleanupLastRun"))
    lines += fmt::format("    Cache cleanup last ran: {}\n", text(*cleanup, "date"));
  const Json& folders = member(set, "backupRecords");
  uint64_t recordCount = 0;
  for (const Json& folder : folders) recordCount += bytes(folder, "count");
  lines += fmt::format("    Backup records: {} in {} folders\n", recordCount, folders.size());
  return lines + databaseDetails(set);
}

std::string details(const Json& report) {
  const auto totalBytes = static_cast<double>(bytes(report, "totalBytes"));
  auto lines = fmt::format("Cache: {} (measured in {}s{})\n\nBy category:\n", size(report, "totalBytes"),
                           json::number(report, "durationSeconds").value_or(0),
                           isTrue(report, "partial") ? "; partial: some data couldn't be read" : "");

  std::vector<std::pair<uint64_t, std::string>> categories;
  const Json& bytesByCategory = member(report, "categories");
  for (const auto& [category, value] : bytesByCategory.items())
    if (const uint64_t count = bytes(bytesByCategory, category)) categories.emplace_back(count, category);
  std::ranges::sort(categories, std::greater());
  for (const auto& [count, category] : categories)
    lines += fmt::format("  {:<20} {:>10}  {:3.0f}%\n", category, descriptionForSize(count),
                         totalBytes > 0 ? static_cast<double>(count) * 100 / totalBytes : 0);

  const auto sets = largestFirst(member(report, "backupSets"));
  if (!sets.empty()) lines += "\nBackup sets:\n";
  for (const Json* set : sets) lines += setDetails(*set);

  const Json& locations = member(report, "storageLocations");
  if (!locations.empty()) lines += "\nStorage locations:\n";
  for (const Json& location : locations)
    lines += fmt::format("  \"{}\" ({}, {}){}: {} (DBs {}, Kiv 5 packsets {})\n", text(location, "name"),
                         number(location, "storageLocationDbId"), text(location, "type"),
                         isTrue(location, "active") ? "" : " NOT ACTIVE", size(location, "bytes"),
                         size(location, "dbBytes"), size(location, "kiv5PacksetsBytes"));
  return lines;
}

}  // namespace

std::string textForReport(const Json& report) {
  return overview(report) + "\nDetails\n-------\n" + details(report);
}

}  // namespace kiv::CacheUsageSummary
