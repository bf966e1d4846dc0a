/*
 * Frees disk space by deleting cached packs, and decides from the set's index and the host's plans
 * which tree packs stay. run() handles one set: it thins out the tree packs, or drops them all for
 * an inactive set, writes down what it did, and then removes the directories of the other packs.
 * Single files are deleted only after a fresh look at the index, and whenever a question can't be
 * answered the files are kept. Whole directories are first moved aside and then emptied, so
 * removeRenamedDirs() can finish a deletion that was cut short.
 */
#include "kivagent/cache/CacheCleaner.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <unordered_set>

#include "backupset/index/BackupSetDB.h"
#include "backupset/read/CachedFile.h"
#include "core/base/DateFormats.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"
#include "kivagent/cache/Treepacks.h"

namespace kiv {

using namespace std::chrono_literals;

namespace {

std::string lastRunsPath() {
  return KivAgentConstants::shared().applicationSupportDir + "/lasts/cacheCleanup.json";
}

// The directories that hold packs. Earlier releases had some packs in the directory of each folder.
std::vector<std::string> dirsWithPacks(const CachedBackupSet& set) {
  std::vector<std::string> dirs{set.filesDir()};
  uint64_t errorCount = 0;
  const auto foldersDir = set.filesDir() + "/backupfolders";
  for (const auto& name : sortedNamesInDirectory(foldersDir, errorCount)) dirs.push_back(foldersDir + "/" + name);
  return dirs;
}

// The index counts as loaded once this table has a row. A failing query is an error, not false, so
// callers choose what it means for them.
Result<bool> isInitialized(Database& index) {
  return index.inDatabase([](Connection& db) -> Result<bool> {
    auto row = TRY(db.query("SELECT 1 FROM initialized"));
    return row.next();
  });
}

// Null when there is no index, or it isn't loaded completely.
std::unique_ptr<Database> openIndex(const CachedBackupSet& set, const std::stop_token& stop, std::string_view purpose) {
  const auto path = BackupSetDB::dbPath(set.cacheDir());
  // Asked before opening, so that a set without an index is logged as information and not as an
  // error.
  if (!BackupSetDB::exists(set.cacheDir())) {
    LOG_INFO("cache cleanup: no {}; not looking for {} treepacks", path, purpose);
    return nullptr;
  }
  auto index = Database::openReadOnly(path, stop);
  // Joins both steps into one result: an error of opening or of the query, false for an index
  // still being loaded, or true. Only true lets the index out, so in the last line the pointer is
  // taken just when opening succeeded.
  const auto loaded = index ? isInitialized(**index) : fail(index.error());
  if (!loaded.has_value())
    LOG_ERROR("cache cleanup: failed to open {}: {}", path, loaded.error());
  else if (!*loaded)
    LOG_INFO("cache cleanup: {} isn't loaded; not looking for {} treepacks", path, purpose);
  return loaded.value_or(false) ? *std::move(index) : nullptr;
}

struct Count {
  uint64_t files = 0, bytes = 0;
  void add(const struct stat& file) {
    ++files;
    bytes += allocatedBytes(file);
  }
};

// Visits the set's cached tree packs with their storage paths.
void forEachTreepack(const CachedBackupSet& set, const std::stop_token& stop, uint64_t& errorCount,
                     const VisitFile& visit) {
  for (const auto& dir : dirsWithPacks(set)) {
    // Cuts off the cache directory and "/files" to get the form of path that the index uses. With
    // the cache directory "/c", "/c/files/backupfolders/F" becomes "/backupfolders/F/treepacks/",
    // and the set's own directory gives "/treepacks/". deleteTreepack() puts the same prefix back.
    const auto inStorage = dir.substr(set.cacheDir().size() + std::string_view("/files").size()) + "/treepacks/";
    forEachFileBelow(dir + "/treepacks", stop, errorCount, [&](std::string_view path, const struct stat& file) {
      // Packs lie exactly one directory down, as in "AB/x.pack". A file at another depth isn't
      // taken for a pack and is never offered for deletion.
      if (std::ranges::count(path, '/') == 1) visit(inStorage + std::string(path), file);
    });
  }
}

// False means that the file may still be there, so callers must not count it as deleted.
bool deleteTreepack(const CachedBackupSet& set, std::string_view relativePath, uint64_t& errorCount) {
  const auto path = fmt::format("{}/files{}", set.cacheDir(), relativePath);
  if (::unlink(path.c_str()) == 0) return true;
  LOG_ERROR("{}", posixError(errno, "failed to delete cached treepack " + path));
  ++errorCount;
  return false;
}

Result<bool> hasTreepack(Database& index, std::string_view relativePath) {
  // The index stores directory and file name apart: "/treepacks/AB/x.pack" is looked up as
  // "/treepacks/AB" and "x.pack".
  const auto slash = relativePath.rfind('/');
  return index.inDatabase([&](Connection& db) -> Result<bool> {
    auto row = TRY(db.query("SELECT 1 FROM pack_files pf, relative_dirs rd "
                            "WHERE rd.path = ? AND pf.relative_dir_id = rd.id AND pf.filename = ?",
                            relativePath.substr(0, slash), relativePath.substr(slash + 1)));
    return row.next();
  });
}

}  // namespace

bool CacheCleaner::backupSetIsActive(const CachedBackupSet& set) {
  const auto plans = host_.allBackupPlans();
  if (!plans) {
    LOG_ERROR("error reading active backup plans for cache cleanup: {}", plans.error());
    return true;  // an active set keeps more
  }
  // A single active plan of this set is enough. Without one, run() deletes even tree packs that
  // are new or needed.
  return std::ranges::any_of(*plans, [&](const BackupPlan& plan) { return plan.active && set.isOf(plan); });
}

void CacheCleaner::run(const CachedBackupSet& set) {
  if (!isDirectory(set.filesDir())) {
    LOG_DEBUG("cache cleanup for backup set {}: no {}; nothing to do", set.backupSetUUID, set.filesDir());
    return;
  }
  const bool active = backupSetIsActive(set);
  LOG_DEBUG("cache cleanup for backup set {} (active={})", set.backupSetUUID, active ? "YES" : "NO");
  Json record = {{"date", wholeSecondsSince1970(now())}, {"active", active}};
  if (active) removeUnneededTreepacks(set, record);
  // Written before the directories go, so a stop during their deletion doesn't lose the record.
  // When the tree pack pass ended before its walk, the record has no counts.
  recordRun(set, std::move(record));

  // These two go for active sets as well, even while a backup is running.
  std::vector<std::string_view> packDirs = {"blobpacks", "largeblobpacks"};
  if (!active) packDirs.push_back("treepacks");
  for (const auto& dir : dirsWithPacks(set))
    for (const auto name : packDirs) removeDir(fmt::format("{}/{}", dir, name), "cached pack dir");
}

// --- Tree packs ---
// A file is also kept when its path differs from that of a needed pack only by case.

void CacheCleaner::removeUnneededTreepacks(const CachedBackupSet& set, Json& record) {
  const auto isBackupRunning = [&] { return host_.backupRunning(set.storageLocationDbId, set.backupSetUUID); };
  if (isBackupRunning()) {
    LOG_INFO("cache cleanup: backup of {} is running; not looking for unneeded treepacks", set.backupSetUUID);
    return;
  }
  const auto index = openIndex(set, stop_, "unneeded");
  if (!index) return;
  const Date start = now();
  // The lambda is called on the spot, so that TRY can leave it early and one check below handles
  // the errors of both queries. With a partial list, needed packs would be deleted.
  const auto neededPaths = [&]() -> Result<std::unordered_set<std::string>> {
    const auto neededPacks = TRY(treesNeededByNextBackupByPackFile(*index));
    std::unordered_set<std::string> paths;
    // A pack that isn't committed is kept without regard to the needed trees.
    for (const auto& pack : TRY(treepacks(*index)))
      if (!pack.committed || neededPacks.contains(pack.id)) paths.insert(lowercase(pack.relativePath));
    return paths;
  }();
  if (!neededPaths) {
    LOG_ERROR("cache cleanup: error selecting treepacks needed by the next backup from {}: {}", index->path(),
              neededPaths.error());
    return;
  }

  Count deleted, kept;
  uint64_t skipped = 0, errors = 0;
  bool changed = false;
  forEachTreepack(set, stop_, errors, [&](std::string_view relativePath, const struct stat& file) {
    // The visitor can't end the walk, so after a change each further file is passed over here.
    // Such files appear in none of the counts.
    if (changed) return;
    if (neededPaths->contains(lowercase(relativePath))) return kept.add(file);
    // The later of the last read and the last write counts, in whole seconds. A pack written 72
    // hours ago but read 24 hours ago is skipped; with both at 72 hours it goes on to the checks
    // below.
    if (dateFromTimespec({std::max(file.st_atim.tv_sec, file.st_mtim.tv_sec), 0}) > now() - 48h) {
      ++skipped;
      return;
    }
    // The next backup may have begun, and need other packs.
    changed = isBackupRunning() || !isInitialized(*index).value_or(false);
    // The state was asked again just before this deletion, and an index that can't be read counts
    // as changed. Packs deleted earlier in the pass stay deleted and are still reported.
    if (changed)
      LOG_INFO("cache cleanup: backup set {} changed under us; stopping unneeded treepack pass", set.backupSetUUID);
    else if (deleteTreepack(set, relativePath, errors))
      deleted.add(file);
  });
  LOG_INFO("cache cleanup: backup set {}: deleted {} cached treepacks the next backup doesn't need ({} bytes); kept {} "
           "needed ({} bytes); skipped {} used in the last 2 days; {} errors; {:.1f} s{}",
           set.backupSetUUID, deleted.files, deleted.bytes, kept.files, kept.bytes, skipped, errors,
           std::chrono::duration<double>(now() - start).count(),
           changed || stop_.stop_requested() ? "; stopped early" : "");
  // Set after a pass that stopped early too, with what was deleted until then. A missing key means
  // that no pass was made, which differs from 0.
  record["unneededTreepacksDeletedCount"] = deleted.files;
  record["unneededTreepacksDeletedBytes"] = deleted.bytes;
}

// Compares the cached files with all pack rows of the index, needed or not. A running backup
// doesn't end this pass: the age limit and the new query for each file protect the packs it is
// adding.
void CacheCleaner::removeOrphanedTreepacks(const CachedBackupSet& set) {
  if (!isDirectory(set.filesDir()) || !backupSetIsActive(set)) return;  // all packs of an inactive set are deleted
  const auto index = openIndex(set, stop_, "orphaned");
  if (!index) return;
  const auto known = treepacks(*index);
  if (!known) {
    LOG_ERROR("cache cleanup: error reading treepack rows from {}: {}", index->path(), known.error());
    return;
  }
  // Only the paths decide what is kept. The names serve the log, to count deleted files whose name
  // a known pack has in another directory.
  std::unordered_set<std::string> paths, names;
  for (const auto& pack : *known) {
    paths.insert(lowercase(pack.relativePath));
    names.insert(lastPathComponent(lowercase(pack.relativePath)));
  }

  Count deleted;
  uint64_t nameMatches = 0, skipped = 0, errors = 0;
  // Starting at the opposite ends lets the first deleted file set both. If nothing is deleted they
  // keep these values, and the log shows "-" instead.
  Date oldest = Date::max(), newest = Date::min();
  forEachTreepack(set, stop_, errors, [&](std::string_view relativePath, const struct stat& file) {
    if (paths.contains(lowercase(relativePath))) return;
    const Date date = dateFromTimespec({file.st_mtim.tv_sec, file.st_mtim.tv_nsec});
    // A backup caches a pack before the index knows of it.
    if (date > now() - 24h) {
      ++skipped;
      return;
    }
    // The list of paths may be out of date by now, so the index is asked once more. Both defaults
    // lead to keeping the file: an unreadable index counts as not loaded, and a failed lookup as a
    // known pack.
    if (!isInitialized(*index).value_or(false) || hasTreepack(*index, relativePath).value_or(true)) return;
    if (!deleteTreepack(set, relativePath, errors)) return;
    deleted.add(file);
    nameMatches += names.contains(lastPathComponent(lowercase(relativePath)));
    oldest = std::min(oldest, date);
    newest = std::max(newest, date);
  });
  const auto text = [&](Date date) { return deleted.files ? textFromDate(date, "yyyy-MM-dd HH:mm:ss") : "-"; };
  LOG_INFO(
      "cache cleanup: backup set {}: deleted {} orphaned cached treepacks ({} bytes, modified {} to {}); {} share a "
      "filename with a live pack; skipped {} newer than 24 hours; {} errors{}",
      set.backupSetUUID, deleted.files, deleted.bytes, text(oldest), text(newest), nameMatches, skipped, errors,
      stop_.stop_requested() ? "; stopped early" : "");
}

// --- Directories ---

void CacheCleaner::removeDir(const std::string& path, std::string_view description) {
  // After the move the path is free at once for others to fill again, however long the deletion
  // takes. An empty result means there was nothing to move, which isn't worth a log line.
  const auto aside = CachedFile::moveCacheDirAside(path);
  if (aside && !*aside) return;
  uint64_t errorCount = 0;
  if (aside) {
    deleteDirectory(**aside, stop_, errorCount);
  } else {
    LOG_ERROR("{}", aside.error());
    ++errorCount;
  }
  if (stop_.stop_requested()) return;  // the deletion may be incomplete
  if (errorCount)
    LOG_ERROR("failed to delete {} {}", description, path);
  else
    LOG_INFO("deleted {} {}", description, path);
}

void CacheCleaner::removeCachesForInactiveStorageLocations() {
  // Listed before the locations are read: one that is added meanwhile must not lose its cache.
  uint64_t errorCount = 0;
  std::vector<std::pair<int64_t, std::string>> dirs;
  for (const auto& parent : {cacheRoot() + "/storageLocations", cacheRoot() + "/backups"})
    for (const auto& name : sortedNamesInDirectory(parent, errorCount))
      if (const auto dbId = storageLocationDbIdFromDirName(name)) dirs.emplace_back(*dbId, parent + "/" + name);
  const auto locations = host_.allStorageLocations();
  // Going on with an empty list would make every location look removed, and delete all their
  // caches.
  if (!locations) {
    LOG_ERROR("error loading storage locations; skipping cache sweep for removed storage locations: {}",
              locations.error());
    return;
  }
  for (const auto& [dbId, dir] : dirs) {
    // An inactive location counts as removed, just like one that has no row.
    const auto isIt = [&](const StorageLocation& location) { return location.active && location.dbId == dbId; };
    if (std::ranges::none_of(*locations, isIt)) removeDir(dir, "cache dir for removed storage location");
  }
}

void CacheCleaner::removeRenamedDirs() {
  uint64_t errorCount = 0;
  std::vector<std::string> parents{cacheRoot() + "/storageLocations", cacheRoot() + "/backups"};
  // The names are listed once, while the last parent is still "/backups"; the loop then adds the
  // directories of the locations, in which those of sets were renamed.
  for (const auto& name : sortedNamesInDirectory(parents.back(), errorCount))
    if (storageLocationDbIdFromDirName(name)) parents.push_back(cacheRoot() + "/backups/" + name);
  for (const auto& set : cachedBackupSets()) std::ranges::move(dirsWithPacks(set), std::back_inserter(parents));
  for (const auto& parent : parents)
    for (const auto& name : sortedNamesInDirectory(parent, errorCount))
      if (isRenamedForDeletion(name)) deleteDirectory(parent + "/" + name, stop_, errorCount);
}

// --- Record of runs ---

Json CacheCleaner::lastRunsByKey() {
  const auto path = lastRunsPath();
  const auto bytes = contentsOfFile(path);
  if (!bytes) {
    // No file is normal before the first run, so only other errors are logged. In each case the
    // answer is an empty object, and the next recordRun() starts afresh from it.
    if (!bytes.error().isNotFound()) LOG_ERROR("error reading {}: {}", path, bytes.error());
    return Json::object();
  }
  auto runs = json::parse(*bytes);
  if (runs && runs->is_object()) return *std::move(runs);
  LOG_ERROR("error parsing {}: {}", path, runs ? "not a dictionary" : runs.error().description());
  return Json::object();
}

void CacheCleaner::recordRun(const CachedBackupSet& set, Json record) {
  const auto sets = cachedBackupSets();
  const Json before = lastRunsByKey();
  Json runs = Json::object();
  // Copies only the runs of sets that are still in the cache, so the file doesn't grow with sets
  // that are gone. The current set is added afterwards even if it isn't among them.
  for (const auto& cached : sets)
    if (const Json* run = json::object(before, cached.key())) runs[cached.key()] = *run;
  runs[set.key()] = std::move(record);
  const auto path = lastRunsPath();
  auto written = ensureParentPathExists(path);
  // The atomic write lets readers in other threads see the old or the new content, never half of
  // it. Reading and rewriting takes no lock, so it relies on there being one cleaning thread.
  if (written) written = writeAtomically(path, bytesOf(json::writeIndented(runs)), 0600);
  if (!written) LOG_ERROR("error writing {}: {}", path, written.error());
}

}  // namespace kiv
