#include "backupset/index/Schema.h"

#include <fmt/format.h>

#include <utility>
#include <vector>

#include "backupset/index/TreeIndex.h"
#include "core/base/ZoLog.h"
#include "model/Provider.h"

namespace kiv {

namespace {

// The tables as they were at first. kLaterColumns and upgradeFrom() add to them. References are not enforced, and one
// even names the wrong table. Other parts of the system read this file, and rely on the indexes.
//
// What the names don't say. Much of it decides what may be reused, thinned and removed. Dates are seconds since 1970,
// and paths begin at the storage location.
//
//   initialized               Has a row when the index holds the whole set: value is 1, and date that of the load.
//
//   backup_records
//     is_complete             0: stored while the backup was still going on. The next complete backup deletes it, but
//                             not one from an earlier version, whose data may be nowhere else.
//     unreadable              0: the index has all that the record refers to, except for absent trees.
//                             1: damaged, or only its path is known, so that nobody knows what it needs.
//                             2 (kRecordIsBeingStored): its file may be there already, or not.
//     missing_since           Null: its file is there, or being stored. 0: this agent is about to delete it. Else its
//                             file has been missing since then, or a rebuild of the index has not found it yet. After
//                             90 days, the record is given up. Of the time between two looks, 31 days count at most,
//                             since the clock may be ahead: the date moves on by the rest.
//     missing_seen            When the file was last looked for in vain.
//     item_size               Of all files in the backup. But item_checksum is that of the record's own file.
//
//   pack_files, packed_blobs, trees, and unpacked_blobs, of which each is a file of its own
//     valid                   0: not reused for new data. Records may still need the object, also new ones, which take
//                             over unchanged files.
//     is_deleted              1: the file is gone from the storage location, or damaged. Records that need it aren't
//                             whole.
//     locked_until            Until then, nobody can remove the file. Null: no lock is known.
//     committed               0: the pack is not stored yet. If a crash comes first, the next run makes its objects
//                             invalid.
//     version_ids             Separated by blanks.
//     is_large_pack           1: for large blobs. This computer never keeps a copy of such a pack.
//     unknown                 1: no record explained the pack when the index was built. Its record may still come, so
//                             the file stays until somebody asks for a clean-up, the budget is exceeded, or space is
//                             short and lost files were given up. In unpacked_blobs this column is never read: such a
//                             blob is unknown while one of the next two columns is null.
//     stretch_encryption_key  Key sets of version 1 have two keys. 1: the salted one.
//     compression_type        0: none. 1: gzip. 2: LZ4.
//     backup_folder_uuid      "unused", but the loader enters trees with their folder. So one tree may have two rows.
//
//   ..._refs                  A row says: this tree or record refers, under this name, to that tree or blob. The blobs
//                             of a file have its name, and blob_index is their order. Names that end with "/acl" or
//                             "/xattrs" are for its ACL and its extended attributes.
//   absent_trees              A row says: this tree or record needs the file at this path, which was absent or damaged.
//                             Mostly it is the pack of a tree, or "directory/?" where nobody knows the pack. Without
//                             tree and record: the file could not be read for the moment. Rows outlast their trees and
//                             records.
//   given_up                  Lost files for which nobody waits any more, so that clean-up can go on. Outlasts a
//                             rebuild.
//   removed_records           Paths that backup_records once had. Outlasts a rebuild.
constexpr std::string_view kTables[] = {
    "CREATE TABLE IF NOT EXISTS initialized (id INTEGER PRIMARY KEY AUTOINCREMENT, value INTEGER NOT NULL)",

    "CREATE TABLE IF NOT EXISTS relative_dirs (id INTEGER PRIMARY KEY AUTOINCREMENT, path TEXT NOT NULL UNIQUE)",

    "CREATE TABLE IF NOT EXISTS unpacked_blobs ("
    "id INTEGER PRIMARY KEY AUTOINCREMENT, relative_dir_id INTEGER NOT NULL, filename TEXT NOT NULL, "
    "storage_class TEXT NOT NULL, blob_identifier TEXT NOT NULL, length INTEGER NOT NULL, "
    "stretch_encryption_key INTEGER, compression_type INTEGER, item_checksum TEXT, "
    "FOREIGN KEY (relative_dir_id) REFERENCES relative_dirs(id))",
    "CREATE UNIQUE INDEX IF NOT EXISTS unpacked_blobs_unique ON unpacked_blobs (relative_dir_id, filename)",
    "CREATE INDEX IF NOT EXISTS unpacked_blobs_identifier_storage_class "
    "ON unpacked_blobs (blob_identifier, storage_class)",

    "CREATE TABLE IF NOT EXISTS pack_files ("
    "id INTEGER PRIMARY KEY AUTOINCREMENT, relative_dir_id INTEGER NOT NULL, filename TEXT NOT NULL, "
    "storage_class TEXT NOT NULL, committed INTEGER NOT NULL, length INTEGER, item_checksum TEXT, "
    "FOREIGN KEY (relative_dir_id) REFERENCES relative_dirs(id))",
    "CREATE UNIQUE INDEX IF NOT EXISTS pack_files_blobs_unique ON pack_files (relative_dir_id, filename)",

    "CREATE TABLE IF NOT EXISTS packed_blobs ("
    "id INTEGER PRIMARY KEY AUTOINCREMENT, blob_identifier TEXT NOT NULL, pack_file_id INTEGER NOT NULL, "
    "offset INTEGER NOT NULL, length INTEGER NOT NULL, stretch_encryption_key INTEGER NOT NULL, "
    "compression_type INTEGER NOT NULL, backup_folder_uuid TEXT NOT NULL, "
    "FOREIGN KEY (pack_file_id) REFERENCES pack_files(id))",
    "CREATE UNIQUE INDEX IF NOT EXISTS packed_blobs_unique ON packed_blobs (pack_file_id, offset, length)",
    "CREATE INDEX IF NOT EXISTS packed_blobs_blob_identifier ON packed_blobs (blob_identifier)",

    "CREATE TABLE IF NOT EXISTS trees ("
    "id INTEGER PRIMARY KEY AUTOINCREMENT, pack_file_id INTEGER NOT NULL, blob_identifier TEXT NOT NULL, "
    "offset INTEGER NOT NULL, length INTEGER NOT NULL, backup_folder_uuid TEXT NOT NULL, "
    "FOREIGN KEY (pack_file_id) REFERENCES pack_files(id))",
    "CREATE UNIQUE INDEX IF NOT EXISTS trees_unique "
    "ON trees (pack_file_id, blob_identifier, offset, length, backup_folder_uuid)",
    "CREATE INDEX IF NOT EXISTS trees_blob_identifier ON trees (blob_identifier)",

    "CREATE TABLE IF NOT EXISTS backup_records ("
    "id INTEGER PRIMARY KEY AUTOINCREMENT, backup_folder_uuid TEXT NOT NULL, relative_path TEXT NOT NULL, "
    "date_created DATETIME NOT NULL, is_complete INTEGER NOT NULL, item_checksum TEXT)",
    "CREATE INDEX IF NOT EXISTS backup_records_relative_path ON backup_records(relative_path)",

    "CREATE TABLE IF NOT EXISTS names (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE)",

    "CREATE TABLE IF NOT EXISTS tree_tree_refs ("
    "referring_tree_id INTEGER REFERENCES trees(id), name_id INTEGER REFERENCES names(id), "
    "referred_to_tree_id INTEGER REFERENCES trees(id), "
    "PRIMARY KEY (referring_tree_id, name_id, referred_to_tree_id)) WITHOUT ROWID",
    "CREATE INDEX IF NOT EXISTS ttr_referred_to_tree_id ON tree_tree_refs (referred_to_tree_id)",

    "CREATE TABLE IF NOT EXISTS tree_unpacked_blob_refs ("
    "referring_tree_id INTEGER REFERENCES trees(id), name_id INTEGER REFERENCES names(id), blob_index INTEGER, "
    "referred_to_unpacked_blob_id INTEGER REFERENCES unpacked_blobs(id), "
    "PRIMARY KEY (referring_tree_id, name_id, blob_index, referred_to_unpacked_blob_id)) WITHOUT ROWID",
    "CREATE INDEX IF NOT EXISTS tubr_referred_to_blob_id ON tree_unpacked_blob_refs (referred_to_unpacked_blob_id)",

    "CREATE TABLE IF NOT EXISTS tree_packed_blob_refs ("
    "referring_tree_id INTEGER REFERENCES trees(id), name_id INTEGER REFERENCES names(id), blob_index INTEGER, "
    "referred_to_packed_blob_id INTEGER REFERENCES packed_blobs(id), "
    "PRIMARY KEY (referring_tree_id, name_id, blob_index, referred_to_packed_blob_id)) WITHOUT ROWID",
    "CREATE INDEX IF NOT EXISTS tpbr_referred_to_blob_id ON tree_packed_blob_refs (referred_to_packed_blob_id)",

    "CREATE TABLE IF NOT EXISTS backup_record_tree_refs ("
    "backup_record_id INTEGER REFERENCES backup_records(id), referred_to_tree_id INTEGER REFERENCES trees(id), "
    "PRIMARY KEY (backup_record_id, referred_to_tree_id)) WITHOUT ROWID",
    "CREATE INDEX IF NOT EXISTS brtr_tree_id ON backup_record_tree_refs (referred_to_tree_id)",

    "CREATE TABLE IF NOT EXISTS backup_record_unpacked_blob_refs ("
    "backup_record_id INTEGER REFERENCES backup_records(id), name_id INTEGER REFERENCES names(id), "
    "blob_index INTEGER, referred_to_unpacked_blob_id INTEGER REFERENCES unpacked_blobs(id), "
    "PRIMARY KEY (backup_record_id, name_id, blob_index, referred_to_unpacked_blob_id)) WITHOUT ROWID",
    "CREATE INDEX IF NOT EXISTS brubr_referred_to_blob_id "
    "ON backup_record_unpacked_blob_refs (referred_to_unpacked_blob_id)",

    "CREATE TABLE IF NOT EXISTS backup_record_packed_blob_refs ("
    "backup_record_id INTEGER REFERENCES trees(id), name_id INTEGER REFERENCES names(id), "
    "blob_index INTEGER, referred_to_packed_blob_id INTEGER REFERENCES packed_blobs(id), "
    "PRIMARY KEY (backup_record_id, name_id, blob_index, referred_to_packed_blob_id)) WITHOUT ROWID",
    "CREATE INDEX IF NOT EXISTS brpbr_referred_to_blob_id "
    "ON backup_record_packed_blob_refs (referred_to_packed_blob_id)",
};

constexpr std::string_view kRecordReferences[] = {"backup_record_tree_refs", "backup_record_unpacked_blob_refs",
                                                  "backup_record_packed_blob_refs"};

// Keeps the oldest row of each path, with the references of all its duplicates.
Result<> deleteDuplicateBackupRecords(Connection& db) {
  struct Duplicate {
    int64_t id, stays;
  };
  std::vector<Duplicate> duplicates;
  {
    auto rows = TRY(db.query("SELECT id, relative_path FROM backup_records ORDER BY relative_path, id"));
    std::optional<std::string> path;
    int64_t first = 0;
    while (TRY(rows.next())) {
      if (path == rows.textView(1)) {
        LOG_WARN("deleting duplicate backup record {}", *path);
        duplicates.push_back({rows.integer(0), first});
      } else {
        path = rows.text(1);
        first = rows.integer(0);
      }
    }
  }
  for (const auto& [id, stays] : duplicates) {
    for (const auto table : kRecordReferences) {
      TRY(db.execute(fmt::format("UPDATE OR IGNORE {} SET backup_record_id = ? WHERE backup_record_id = ?", table),
                     stays, id));
      TRY(db.execute(fmt::format("DELETE FROM {} WHERE backup_record_id = ?", table), id));
    }
    TRY(db.execute("DELETE FROM backup_records WHERE id = ?", id));
  }
  return {};
}

// Each column with the last schema version that lacks it.
constexpr std::pair<int64_t, std::string_view> kLaterColumns[] = {
    {2, "unpacked_blobs ADD COLUMN valid INTEGER NOT NULL DEFAULT 1"},
    {3, "packed_blobs ADD COLUMN valid INTEGER NOT NULL DEFAULT 1"},
    {4, "trees ADD COLUMN valid INTEGER NOT NULL DEFAULT 1"},
    {6, "unpacked_blobs ADD COLUMN locked_until DATETIME"},
    {7, "pack_files ADD COLUMN locked_until DATETIME"},
    {8, "unpacked_blobs ADD COLUMN is_deleted INTEGER NOT NULL DEFAULT 0"},
    {9, "unpacked_blobs ADD COLUMN version_ids TEXT"},
    {10, "pack_files ADD COLUMN is_deleted INTEGER NOT NULL DEFAULT 0"},
    {11, "pack_files ADD COLUMN version_ids TEXT"},
    {12, "pack_files ADD COLUMN is_large_pack INTEGER NOT NULL DEFAULT 0"},
    {13, "unpacked_blobs ADD COLUMN unknown INTEGER NOT NULL DEFAULT 0"},
    {14, "pack_files ADD COLUMN unknown INTEGER NOT NULL DEFAULT 0"},
    {17, "backup_records ADD COLUMN unreadable INTEGER NOT NULL DEFAULT 0"},
    {18, "backup_records ADD COLUMN contained_files_count INTEGER"},
    {18, "backup_records ADD COLUMN item_size INTEGER"},
    {20, "backup_records ADD COLUMN missing_since DATETIME"},
    {20, "initialized ADD COLUMN date DATETIME"},
    {21, "backup_records ADD COLUMN missing_seen DATETIME"},
};

// Gives the next version. Version 1 can't be upgraded: BackupSetDB::open() replaces such a file.
Result<int64_t> upgradeFrom(int64_t version, Connection& db, std::string_view storageLocationProviderType) {
  if (version == 0) {
    TRY(db.execute("CREATE TABLE IF NOT EXISTS index_schema (version INTEGER PRIMARY KEY)"));
    TRY(db.execute("INSERT INTO index_schema SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM index_schema)"));
    for (const std::string_view sql : kTables) TRY(db.execute(sql));
    return 2;
  }
  if (version < 2) return fail(kBackupSetDBErrorDomain, -1, fmt::format("unknown schema version {}", version));
  // Locations of these types gave checksums once, and don't any more.
  if (version == 5 && Provider::ofType(storageLocationProviderType).lacksChecksums)
    for (const auto table : {"unpacked_blobs", "pack_files", "backup_records"})
      TRY(db.execute(fmt::format("UPDATE {} SET item_checksum = NULL", table)));
  if (version == 15) TRY(deleteDuplicateBackupRecords(db));
  // This changes no file that began with kTables: the index of this name there is not unique, and paths may repeat.
  if (version == 16)
    TRY(db.execute("CREATE UNIQUE INDEX IF NOT EXISTS backup_records_relative_path ON backup_records (relative_path)"));
  if (version == 19) {
    TRY(db.execute("CREATE TABLE IF NOT EXISTS absent_trees "
                   "(tree_id INTEGER, backup_record_id INTEGER, directory TEXT NOT NULL)"));
    // Packs that no record explained may belong to trees that were absent, so such an index has to be built anew.
    TRY(db.execute("DELETE FROM initialized WHERE EXISTS (SELECT 1 FROM pack_files WHERE unknown = 1)"));
  }
  for (const auto& [since, column] : kLaterColumns)
    if (since == version) TRY(db.execute(fmt::format("ALTER TABLE {}", column)));
  if (version == 20) {
    // Nobody noted why a record was unreadable, and its data may have come since.
    const auto isComplete = TRY(db.execute("UPDATE initialized SET date = ? WHERE NOT EXISTS "
                                           "(SELECT 1 FROM backup_records WHERE unreadable = 1)",
                                           now()));
    if (!isComplete) TRY(forgetObjects(db));
  }
  if (version == 21) {
    // Nobody noted the names of absent packs, only their directories.
    TRY(db.execute("ALTER TABLE absent_trees RENAME COLUMN directory TO path"));
    TRY(db.execute("UPDATE absent_trees SET path = path || '/?'"));
    // Records that lack file data were unreadable, and can be loaded now.
    TRY(db.execute("DELETE FROM initialized WHERE EXISTS "
                   "(SELECT 1 FROM backup_records WHERE unreadable = 1 AND missing_since IS NULL)"));
    TRY(db.execute("CREATE TABLE IF NOT EXISTS given_up (path TEXT PRIMARY KEY) WITHOUT ROWID"));
  }
  if (version == 22)
    TRY(db.execute("CREATE TABLE IF NOT EXISTS removed_records (path TEXT PRIMARY KEY) WITHOUT ROWID"));
  return version + 1;
}

// Older files have indexes that other indexes make superfluous.
Result<> dropRedundantIndexes(Database& database) {
  std::vector<std::string> names;
  TRY(database.inDatabase([&](Connection& db) -> Result<> {
    auto rows = TRY(db.query("SELECT name FROM sqlite_master WHERE type = 'index' AND name IN ('names_name', "
                             "'packed_blobs_pack_file_id', 'trees_pack_file_id', 'ttr_referring_tree_id', "
                             "'brtr_backup_record_id')"));
    while (TRY(rows.next())) names.push_back(rows.text(0));
    return {};
  }));
  for (const auto& name : names) {
    LOG_INFO("dropping redundant index {} from {}", name, database.path());
    TRY(database.inDatabase([&](Connection& db) { return db.execute("DROP INDEX IF EXISTS " + name); }));
  }
  return {};
}

}  // namespace

Result<int64_t> schemaVersion(Connection& db) {
  auto table = TRY(db.query("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'index_schema'"));
  if (!TRY(table.next())) return 0;
  auto row = TRY(db.query("SELECT version FROM index_schema"));
  return TRY(row.next()) ? row.integer(0) : 0;
}

Result<> upgradeSchema(Database& database, std::string_view storageLocationProviderType) {
  // The lock is taken only when there is something to do: a rebuild on another connection may hold it for hours.
  int64_t version = TRY(database.inDatabase(schemaVersion));
  if (version == 0) {
    LOG_INFO("initializing backup set database");
    TRY(database.inDatabase([](Connection& db) -> Result<> {
      TRY(db.execute("PRAGMA auto_vacuum = INCREMENTAL"));
      TRY(db.execute("VACUUM"));
      return {};
    }));
  }
  while (version < kCurrentSchemaVersion) {
    version = TRY(database.inTransaction([&](Connection& db) -> Result<int64_t> {
      const int64_t current = TRY(schemaVersion(db));
      if (current >= kCurrentSchemaVersion) return current;
      const int64_t next = TRY(upgradeFrom(current, db, storageLocationProviderType));
      TRY(db.execute("UPDATE index_schema SET version = ?", next));
      return next;
    }));
    LOG_DEBUG("schema version updated to {}", version);
  }
  return dropRedundantIndexes(database);
}

Result<> setInitialized(Connection& db) {
  TRY(db.execute("INSERT INTO initialized (value, date) VALUES (1, ?)", now()));
  return {};
}

Result<> forgetObjects(Connection& db) {
  const auto tables =
      TRY(allRows(db.query("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT IN ('index_schema', "
                           "'backup_records', 'given_up', 'removed_records') AND name NOT LIKE 'sqlite_%'"),
                  [](const Statement& row) { return row.text(0); }));
  for (const auto& table : tables) TRY(db.execute("DELETE FROM " + table));
  TRY(db.execute("DELETE FROM backup_records WHERE missing_since = 0 OR unreadable = ?", kRecordIsBeingStored));
  TRY(db.execute("UPDATE backup_records SET unreadable = 1, missing_since = ifnull(missing_since, ?)", now()));
  return {};
}

}  // namespace kiv
