/*
 * Keeps a SQLite database for each pack set that tells in which pack, and where in it, an object
 * lies. insert() fills it from pack indexes, and find() answers from it without asking the storage
 * location. packSHA1s() tells which packs are known: outside a vault those with a row in "packs",
 * in a vault those with any entry. insert() and forget() each work in one transaction, so a
 * failure leaves the earlier state.
 */
#include "backupset/earlier/PackSetDB.h"

#include <sqlite3.h>

#include "core/base/KivAgentConstants.h"
#include "core/io/Files.h"

namespace kiv {

// Pack sets in a vault have a table of entries with another name, and no table of packs: a pack is known if it has
// entries.
static std::string_view entriesTable(const PackSetId& id) {
  return id.isInVault() ? "glacier_pack_index_entries" : "pack_index_entries";
}

// Every statement can run again, so this also completes a database that has the tables but not yet
// the index.
static Result<> createTables(Connection& db, const PackSetId& id) {
  if (id.isInVault()) {
    // The object is the primary key, so it has one place even if several packs contain it.
    TRY(db.execute("CREATE TABLE IF NOT EXISTS glacier_pack_index_entries (object_sha1 TEXT NOT NULL PRIMARY KEY, "
                   "archive_id TEXT NOT NULL, pack_sha1 TEXT NOT NULL, offset INTEGER NOT NULL, "
                   "length INTEGER NOT NULL)"));
  } else {
    TRY(db.execute("CREATE TABLE IF NOT EXISTS packs (pack_sha1 TEXT NOT NULL PRIMARY KEY, "
                   "pack_set_name TEXT NOT NULL)"));
    TRY(db.execute("CREATE TABLE IF NOT EXISTS pack_index_entries (object_sha1 TEXT NOT NULL PRIMARY KEY, "
                   "pack_sha1 TEXT NOT NULL, offset INTEGER NOT NULL, length INTEGER NOT NULL)"));
  }
  // open() looks for this index by its name, such as pack_index_entries_pack_sha1, to see whether
  // the tables are complete. Change both together.
  TRY(db.execute(fmt::format("CREATE INDEX IF NOT EXISTS {0}_pack_sha1 ON {0} (pack_sha1)", entriesTable(id))));
  // Earlier releases make this index themselves unless the table says 1.
  TRY(db.execute("CREATE TABLE IF NOT EXISTS packset_schema (version INTEGER NOT NULL PRIMARY KEY)"));
  TRY(db.execute("DELETE FROM packset_schema"));
  TRY(db.execute("INSERT INTO packset_schema VALUES (1)"));
  return {};
}

// Objects that a damaged database lacks would count as lost.
static Result<> checkIntegrity(Connection& db) {
  // The 1 ends the check at the first problem. A sound database gives a single row, "ok".
  auto row = TRY(db.query("PRAGMA quick_check(1)"));
  if (TRY(row.next()) && row.text(0) == "ok") return {};
  // This is SQLite's own code for a damaged file, so openOrBeginAnew gets the same error whether
  // SQLite or this check finds the damage.
  return fail(kSQLiteErrorDomain, SQLITE_CORRUPT, "the database is damaged");
}

Result<std::unique_ptr<PackSetDB>> PackSetDB::open(PackSetId id) {
  const std::string path =
      fmt::format("{}/cache.noindex/storageLocations/{}/kiv5/packsets/{}.db",
                  KivAgentConstants::shared().applicationSupportDir, id.storageLocationDbId, id.name());
  // SQLite creates a missing file but not the directories above it.
  TRY(ensureParentPathExists(path));
  auto database = TRY(openOrBeginAnew(path, [&]() -> Result<std::unique_ptr<Database>> {
    auto opened = TRY(Database::open(path));
    const bool isComplete = TRY(opened->inDatabase([&](Connection& db) -> Result<bool> {
      TRY(checkIntegrity(db));
      auto row =
          TRY(db.query("SELECT 1 FROM sqlite_master WHERE name = ?", fmt::format("{}_pack_sha1", entriesTable(id))));
      return row.next();
    }));
    if (!isComplete) TRY(opened->inTransaction([&](Connection& db) { return createTables(db, id); }));
    return opened;
  }));
  return std::unique_ptr<PackSetDB>(new PackSetDB(std::move(id), std::move(database)));
}

Result<std::optional<PackSetDB::Place>> PackSetDB::find(const std::string& objectSHA1) {
  return database_->inDatabase([&](Connection& db) -> Result<std::optional<Place>> {
    // Both queries give the same four columns, so one line can read them. Outside a vault the
    // fourth is NULL, and Kiv5Repo::locInPack takes the missing archive id to mean a pack file.
    auto row = TRY(db.query(id_.isInVault() ? "SELECT pack_sha1, offset, length, archive_id "
                                              "FROM glacier_pack_index_entries WHERE object_sha1 = ?"
                                            : "SELECT pack_sha1, offset, length, NULL "
                                              "FROM pack_index_entries WHERE object_sha1 = ?",
                            objectSHA1));
    if (!TRY(row.next())) return std::nullopt;
    return Place{row.text(0), row.optionalText(3), row.unsignedInteger(1), row.unsignedInteger(2)};
  });
}

Result<uint64_t> PackSetDB::sizeOfGlacierPackWithArchiveId(const std::string& archiveId) {
  return database_->inDatabase([&](Connection& db) -> Result<uint64_t> {
    // The size isn't stored, so the end of the farthest entry is taken: offsets 16 and 126 with
    // lengths 100 and 50 give 176. The table exists only for a pack set in a vault.
    auto row =
        TRY(db.query("SELECT MAX(offset + length) FROM glacier_pack_index_entries WHERE archive_id = ?", archiveId));
    // MAX gives a row even when no entry matches. Its value is NULL then, which is read as 0.
    TRY(row.next());
    return row.unsignedInteger(0);
  });
}

Result<std::set<std::string>> PackSetDB::packSHA1s() {
  return database_->inDatabase([&](Connection& db) -> Result<std::set<std::string>> {
    // A pack in a vault has a row for each of its objects, hence DISTINCT.
    auto row = TRY(db.query(id_.isInVault() ? "SELECT DISTINCT pack_sha1 FROM glacier_pack_index_entries"
                                            : "SELECT pack_sha1 FROM packs"));
    std::set<std::string> packs;
    while (TRY(row.next())) packs.insert(row.text(0));
    return packs;
  });
}

Result<> PackSetDB::insert(const PackIndex& index) {
  if (index.entries.empty()) return {};  // it may have been cut off: the next job looks at it again
  const std::string& pack = index.packSHA1;
  return database_->inTransaction([&](Connection& db) -> Result<> {
    // Removes what an earlier, perhaps incomplete index of this pack left, since OR IGNORE below
    // would keep the old places. It also means that an object already entered from another pack
    // stays with that pack.
    TRY(db.execute(fmt::format("DELETE FROM {} WHERE pack_sha1 = ?", entriesTable(id_)), pack));
    for (const auto& [object, offset, length] : index.entries)
      if (id_.isInVault())
        TRY(db.execute("INSERT OR IGNORE INTO glacier_pack_index_entries (archive_id, object_sha1, pack_sha1, offset, "
                       "length) VALUES (?, ?, ?, ?, ?)",
                       index.archiveId, object, pack, offset, length));
      else
        TRY(db.execute("INSERT OR IGNORE INTO pack_index_entries (object_sha1, pack_sha1, offset, length) "
                       "VALUES (?, ?, ?, ?)",
                       object, pack, offset, length));
    // The objects of a damaged pack can be found, but without this row the pack stays unknown and
    // is looked at again.
    if (!id_.isInVault() && index.isComplete)
      TRY(db.execute("INSERT OR REPLACE INTO packs (pack_sha1, pack_set_name) VALUES (?, ?)", pack, id_.name()));
    return {};
  });
}

Result<> PackSetDB::forget(const std::set<std::string>& packSHA1s) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    if (id_.isInVault()) {
      // Without a table of packs, any entry left would make its pack count as known. So all go,
      // and nothing is found here until the packs are entered again.
      TRY(db.execute("DELETE FROM glacier_pack_index_entries"));
      return {};
    }
    // All packs count as unknown now. The next job enters the remaining ones again, and until then their objects are
    // found.
    for (const std::string& pack : packSHA1s)
      TRY(db.execute("DELETE FROM pack_index_entries WHERE pack_sha1 = ?", pack));
    // An object in packs A and B has an entry for only one of them. If that is A and A is
    // forgotten, the object is lost here until B is entered again, so B must count as unknown too.
    TRY(db.execute("DELETE FROM packs"));
    return {};
  });
}

}  // namespace kiv
