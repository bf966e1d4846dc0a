/*
 * Gathers the figures about one backup set's index by running a series of separate read-only
 * queries and writing each result into the caller's JSON record. The page statistics and object
 * sizes come first, as they make sense even for an index that isn't loaded. Then the steps of
 * Reading run in a fixed order: treepackSizes() fills the table of packs that liveTrees() and
 * neededTreepacks() look ids up in. The first failing step ends the reading, but what earlier
 * steps wrote stays in the record.
 */
#include "kivagent/cache/BackupSetDBStatistics.h"

#include <sqlite3.h>

#include <algorithm>
#include <map>

#include "backupset/index/Upkeep.h"
#include "core/base/ZoLog.h"
#include "kivagent/cache/Treepacks.h"

namespace kiv {

namespace {

// The steps of reading an index. Each is a query of its own.
class Reading {
 public:
  Reading(Database& index, Json& record) : index_(index), record_(record) {}

  // Meant for COUNT queries without GROUP BY: they give exactly one row even for an empty table,
  // so the row is read without asking whether there is one.
  Result<int64_t> number(const std::string& sql) {
    return index_.inDatabase([&](Connection& db) -> Result<int64_t> {
      auto row = TRY(db.query(sql));
      TRY(row.next());
      return row.integer(0);
    });
  }
  Result<> objects();
  Result<> treepackSizes();
  Result<> liveTrees();
  Result<> treeRows();
  Result<> neededTreepacks();
  Result<> backupRecords();
  Result<> rowCounts();

  NeededByTreepack neededByTreepack;

 private:
  Database& index_;
  Json& record_;
  std::unordered_map<int64_t, Treepack> treepacks_;  // by id
};

// Measures each table and index with a query of its own. A stop can end it at any page.
Result<> Reading::objects() {
  struct Object {
    std::string name, table;
    int64_t bytes = 0, unusedBytes = 0;
  };
  // The schema table doesn't list itself, so it is added by hand. Views and triggers have no root
  // page and are left out, as they take no pages of their own.
  auto objects = TRY(index_.inDatabase([](Connection& db) {
    return allRows(db.query("SELECT 'sqlite_schema', 'sqlite_schema' UNION ALL "
                            "SELECT name, tbl_name FROM sqlite_schema WHERE rootpage > 0"),
                   [](const Statement& row) {
                     return Object{row.text(0), row.text(1)};
                   });
  }));
  for (auto& object : objects)
    TRY(index_.inDatabase([&](Connection& db) -> Result<> {
      auto row = TRY(db.query("SELECT SUM(pgsize), SUM(unused) FROM dbstat WHERE name = ?", object.name));
      if (TRY(row.next())) object.bytes = row.integer(0), object.unusedBytes = row.integer(1);
      return {};
    }));
  // Largest first. The list is written only after every object was measured, so a failure above
  // leaves no partial "objects".
  std::ranges::sort(objects, std::greater(), &Object::bytes);
  Json& list = record_["db"]["objects"] = Json::array();
  for (const auto& [name, table, bytes, unusedBytes] : objects)
    list.push_back({{"name", name}, {"table", table}, {"bytes", bytes}, {"unusedBytes", unusedBytes}});
  return {};
}

Result<> Reading::treepackSizes() {
  uint64_t bytes = 0;
  for (auto& pack : TRY(treepacks(index_))) {
    // The path and length are read before the pack is moved into the map. Every pack starts as not
    // needed, and neededTreepacks() later sets some to true.
    bytes += pack.length;
    neededByTreepack[pack.relativePath] = false;
    treepacks_[pack.id] = std::move(pack);
  }
  // This replaces the whole "treepacks" object, so the steps that add keys to it must run
  // afterwards.
  record_["treepacks"] = {{"dbPackCount", treepacks_.size()}, {"dbPackBytes", bytes}};
  return {};
}

Result<> Reading::liveTrees() {
  struct Folder {
    uint64_t trees = 0, treeBytes = 0, packs = 0, packBytes = 0;
  };
  std::map<std::string, Folder> folders;
  std::unordered_map<int64_t, uint64_t> liveBytesByPack;
  TRY(index_.inDatabase([&](Connection& db) -> Result<> {
    // One row for each pair of folder and pack. A pack shared by two folders therefore counts with
    // its full length in both, and the folders' packBytes can add up to more than dbPackBytes.
    auto row = TRY(db.query("SELECT backup_folder_uuid, pack_file_id, COUNT(*), SUM(length) FROM trees GROUP BY 1, 2"));
    while (TRY(row.next())) {
      Folder& folder = folders[row.text(0)];
      const auto pack = treepacks_.find(row.integer(1));
      folder.trees += row.unsignedInteger(2);
      folder.treeBytes += row.unsignedInteger(3);
      ++folder.packs;
      // Trees whose pack has no known row still count for the folder, but there is no length to
      // add.
      if (pack == treepacks_.end()) continue;
      folder.packBytes += pack->second.length;
      liveBytesByPack[pack->first] += row.unsignedInteger(3);
    }
    return {};
  }));

  // The classes sum the bytes of packs, not their number, by the share of a pack that is live. For
  // a pack of 1000 bytes, 99 live bytes give 990 < 1000 and so lt10; 100 live bytes give lt50, as
  // 200 < 1000; 500 give gte50. Multiplying avoids the rounding of a division.
  uint64_t liveBytes = 0, lt10 = 0, lt50 = 0, gte50 = 0;
  for (const auto& [id, pack] : treepacks_) {
    // A pack without any tree gets 0 here and lands in lt10, unless its length is 0 too.
    const uint64_t live = liveBytesByPack[id];
    liveBytes += live;
    (live * 10 < pack.length ? lt10 : live * 2 < pack.length ? lt50 : gte50) += pack.length;
  }
  Json& treepacks = record_["treepacks"];
  treepacks["liveTreeBytes"] = liveBytes;
  treepacks["liveRatioHistogram"] = {{"lt10", lt10}, {"lt50", lt50}, {"gte50", gte50}};
  Json& list = treepacks["byBackupFolder"] = Json::array();
  for (const auto& [uuid, folder] : folders)
    list.push_back({{"backupFolderUUID", uuid},
                    {"treeCount", folder.trees},
                    {"treeBytes", folder.treeBytes},
                    {"packCount", folder.packs},
                    {"packBytes", folder.packBytes}});
  return {};
}

Result<> Reading::treeRows() {
  // The two numbers differ when several rows have the same blob identifier.
  record_["treepacks"]["treeRows"] = TRY(number("SELECT COUNT(*) FROM trees"));
  record_["treepacks"]["distinctTrees"] = TRY(number("SELECT COUNT(DISTINCT blob_identifier) FROM trees"));
  return {};
}

Result<> Reading::neededTreepacks() {
  uint64_t packCount = 0, packBytes = 0, treeCount = 0, treeBytes = 0;
  for (const auto& [id, trees] : TRY(treesNeededByNextBackupByPackFile(index_))) {
    treeCount += trees.count;
    treeBytes += trees.bytes;
    const auto pack = treepacks_.find(id);
    // The trees were counted above even if their pack is unknown, so treeCount can include trees
    // that packCount and packBytes don't cover.
    if (pack == treepacks_.end()) continue;
    ++packCount;
    packBytes += pack->second.length;
    neededByTreepack[pack->second.relativePath] = true;
  }
  record_["treepacks"]["neededByLatestRecords"] = {
      {"packCount", packCount}, {"packBytes", packBytes}, {"treeCount", treeCount}, {"treeBytes", treeBytes}};
  return {};
}

Result<> Reading::backupRecords() {
  record_["backupRecords"] = TRY(index_.inDatabase([](Connection& db) {
    return allRows(db.query("SELECT backup_folder_uuid, COUNT(*), MIN(date_created), MAX(date_created) "
                            "FROM backup_records GROUP BY 1"),
                   [](const Statement& row) {
                     return Json{{"backupFolderUUID", row.text(0)},
                                 {"count", row.integer(1)},
                                 {"oldest", reportDate(dateFromSeconds(row.real(2)))},
                                 {"newest", reportDate(dateFromSeconds(row.real(3)))}};
                   });
  }));
  return {};
}

Result<> Reading::rowCounts() {
  Json counts;
  // SQL can't bind a table name as a parameter. Joining the text works here because the names come
  // from this fixed list.
  for (const std::string table : {"pack_files", "packed_blobs", "unpacked_blobs"})
    counts[table] = TRY(number("SELECT COUNT(*) FROM " + table));
  record_["db"]["rowCounts"] = std::move(counts);
  return {};
}

}  // namespace

std::optional<NeededByTreepack> readBackupSetDB(const std::string& path, const std::stop_token& stop, Json& record) {
  Json& db = record["db"] = Json::object();
  // Sorts a failure into three cases: after a stop nothing is written, a lock held by someone else
  // sets "dbBusy", and the rest goes into "dbError" with the name of the step.
  const auto failed = [&](std::string_view step, const Error& error) {
    if (stop.stop_requested()) return;
    if (error.code() == SQLITE_BUSY || error.code() == SQLITE_LOCKED) {
      LOG_INFO("cache usage: {} is busy ({}); reporting file sizes only", path, step);
      record["dbBusy"] = true;
      return;
    }
    const auto message = fmt::format("{}: {}", step, error.description());
    LOG_ERROR("cache usage: error reading {}: {}", path, message);
    record["dbError"] = message;
  };

  const auto index = Database::openReadOnly(path, stop);
  if (!index) {
    failed("open", index.error());
    return {};
  }
  const auto pages = (*index)->inDatabase(pageStatistics);
  if (!pages) {
    failed("page_size", pages.error());
    return {};
  }
  // Assigns the whole object, so it must come before objects() and rowCounts(), which add their
  // keys to it.
  db = {{"pageSize", pages->pageSize},
        {"pageCount", pages->pageCount},
        {"freelistCount", pages->freePageCount},
        {"autoVacuum", pages->autoVacuum}};

  Reading reading(**index, record);
  // SQLite has dbstat only when it was built with it. A failure here therefore costs just the
  // sizes of the objects, and the reading goes on.
  if (const auto read = reading.objects(); !read && !stop.stop_requested()) {
    LOG_WARN("cache usage: dbstat failed for {}: {}", path, read.error());
    db["objectsError"] = read.error().description();
  }
  const auto initialized = reading.number("SELECT COUNT(*) FROM initialized");
  if (!initialized) {
    failed("select initialized", initialized.error());
    return {};
  }
  // In a partly loaded index, packs would look unneeded only because their trees or records aren't
  // there yet.
  if (*initialized == 0) {
    LOG_INFO("cache usage: {} isn't loaded yet; not classifying its treepacks", path);
    record["dbNotInitialized"] = true;
    return {};
  }

  // The first entry must stay first, because later ones use its map of packs and its "treepacks"
  // object. The names appear in the log and in "dbError".
  constexpr std::pair<std::string_view, Result<> (Reading::*)()> kSteps[] = {
      {"select treepacks", &Reading::treepackSizes},
      {"select live tree bytes", &Reading::liveTrees},
      {"count trees", &Reading::treeRows},
      {"select trees reachable from latest records", &Reading::neededTreepacks},
      {"select backup records", &Reading::backupRecords},
      {"count rows", &Reading::rowCounts},
  };
  for (const auto& [name, read] : kSteps)
    if (const auto done = (reading.*read)(); !done) {
      failed(name, done.error());
      return {};
    }
  return std::move(reading.neededByTreepack);
}

}  // namespace kiv
