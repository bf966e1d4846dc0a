#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "backupset/index/TestIndex.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class SchemaTest : public TestIndex {
 protected:
  // The file as an agent of that time left it: without the later columns.
  void makeOlder(int version) {
    db_.reset();
    const std::pair<int, std::string> added[] = {
        {21, "backup_records DROP COLUMN missing_seen"},
        {21, "absent_trees RENAME COLUMN path TO directory"},
        {20, "backup_records DROP COLUMN missing_since"},
        {20, "initialized DROP COLUMN date"},
        {18, "backup_records DROP COLUMN item_size"},
        {18, "backup_records DROP COLUMN contained_files_count"},
        {17, "backup_records DROP COLUMN unreadable"},
        {14, "pack_files DROP COLUMN unknown"},
        {13, "unpacked_blobs DROP COLUMN unknown"},
        {12, "pack_files DROP COLUMN is_large_pack"},
        {11, "pack_files DROP COLUMN version_ids"},
        {10, "pack_files DROP COLUMN is_deleted"},
        {9, "unpacked_blobs DROP COLUMN version_ids"},
        {8, "unpacked_blobs DROP COLUMN is_deleted"},
        {7, "pack_files DROP COLUMN locked_until"},
        {6, "unpacked_blobs DROP COLUMN locked_until"},
        {4, "trees DROP COLUMN valid"},
        {3, "packed_blobs DROP COLUMN valid"},
        {2, "unpacked_blobs DROP COLUMN valid"},
    };
    std::string sql = "BEGIN; ";
    for (const auto& [from, change] : added)
      if (from >= version) sql += "ALTER TABLE " + change + "; ";
    execute(sql + "UPDATE index_schema SET version = " + std::to_string(version) + "; COMMIT");
  }

  std::vector<std::string> columns() const {
    return rows("SELECT t.name, group_concat(c.name || ' ' || c.type || iif(c.\"notnull\", ' NOT NULL', '') || "
                "ifnull(' ' || c.dflt_value, ''), ', ') FROM sqlite_master t, pragma_table_info(t.name) c "
                "WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite%' GROUP BY t.name ORDER BY t.name");
  }
};

// Other programs read these files.
TEST_F(SchemaTest, HasTheAgreedTablesAndIndexes) {
  EXPECT_THAT(
      columns(),
      ElementsAre(
          "absent_trees|tree_id INTEGER, backup_record_id INTEGER, path TEXT NOT NULL",
          "backup_record_packed_blob_refs|backup_record_id INTEGER NOT NULL, name_id INTEGER NOT NULL, "
          "blob_index INTEGER NOT NULL, referred_to_packed_blob_id INTEGER NOT NULL",
          "backup_record_tree_refs|backup_record_id INTEGER NOT NULL, referred_to_tree_id INTEGER NOT NULL",
          "backup_record_unpacked_blob_refs|backup_record_id INTEGER NOT NULL, name_id INTEGER NOT NULL, "
          "blob_index INTEGER NOT NULL, referred_to_unpacked_blob_id INTEGER NOT NULL",
          "backup_records|id INTEGER, backup_folder_uuid TEXT NOT NULL, relative_path TEXT NOT NULL, "
          "date_created DATETIME NOT NULL, is_complete INTEGER NOT NULL, item_checksum TEXT, "
          "unreadable INTEGER NOT NULL 0, contained_files_count INTEGER, item_size INTEGER, "
          "missing_since DATETIME, missing_seen DATETIME",
          "given_up|path TEXT NOT NULL", "index_schema|version INTEGER",
          "initialized|id INTEGER, value INTEGER NOT NULL, date DATETIME", "names|id INTEGER, name TEXT NOT NULL",
          "pack_files|id INTEGER, relative_dir_id INTEGER NOT NULL, filename TEXT NOT NULL, "
          "storage_class TEXT NOT NULL, committed INTEGER NOT NULL, length INTEGER, item_checksum TEXT, "
          "locked_until DATETIME, is_deleted INTEGER NOT NULL 0, version_ids TEXT, "
          "is_large_pack INTEGER NOT NULL 0, unknown INTEGER NOT NULL 0",
          "packed_blobs|id INTEGER, blob_identifier TEXT NOT NULL, pack_file_id INTEGER NOT NULL, "
          "offset INTEGER NOT NULL, length INTEGER NOT NULL, stretch_encryption_key INTEGER NOT NULL, "
          "compression_type INTEGER NOT NULL, backup_folder_uuid TEXT NOT NULL, valid INTEGER NOT NULL 1",
          "relative_dirs|id INTEGER, path TEXT NOT NULL", "removed_records|path TEXT NOT NULL",
          "tree_packed_blob_refs|referring_tree_id INTEGER NOT NULL, name_id INTEGER NOT NULL, "
          "blob_index INTEGER NOT NULL, referred_to_packed_blob_id INTEGER NOT NULL",
          "tree_tree_refs|referring_tree_id INTEGER NOT NULL, name_id INTEGER NOT NULL, "
          "referred_to_tree_id INTEGER NOT NULL",
          "tree_unpacked_blob_refs|referring_tree_id INTEGER NOT NULL, name_id INTEGER NOT NULL, "
          "blob_index INTEGER NOT NULL, referred_to_unpacked_blob_id INTEGER NOT NULL",
          "trees|id INTEGER, pack_file_id INTEGER NOT NULL, blob_identifier TEXT NOT NULL, offset INTEGER NOT NULL, "
          "length INTEGER NOT NULL, backup_folder_uuid TEXT NOT NULL, valid INTEGER NOT NULL 1",
          "unpacked_blobs|id INTEGER, relative_dir_id INTEGER NOT NULL, filename TEXT NOT NULL, "
          "storage_class TEXT NOT NULL, blob_identifier TEXT NOT NULL, length INTEGER NOT NULL, "
          "stretch_encryption_key INTEGER, compression_type INTEGER, item_checksum TEXT, "
          "valid INTEGER NOT NULL 1, locked_until DATETIME, is_deleted INTEGER NOT NULL 0, version_ids TEXT, "
          "unknown INTEGER NOT NULL 0"));
  EXPECT_THAT(
      rows("SELECT i.name, iif(l.\"unique\", 'unique', ''), group_concat(c.name) "
           "FROM sqlite_master i, pragma_index_list(i.tbl_name) l, pragma_index_info(i.name) c "
           "WHERE i.type = 'index' AND i.sql IS NOT NULL AND l.name = i.name GROUP BY i.name ORDER BY i.name"),
      ElementsAre(
          "backup_records_relative_path||relative_path", "brpbr_referred_to_blob_id||referred_to_packed_blob_id",
          "brtr_tree_id||referred_to_tree_id", "brubr_referred_to_blob_id||referred_to_unpacked_blob_id",
          "pack_files_blobs_unique|unique|relative_dir_id,filename", "packed_blobs_blob_identifier||blob_identifier",
          "packed_blobs_unique|unique|pack_file_id,offset,length",
          "tpbr_referred_to_blob_id||referred_to_packed_blob_id", "trees_blob_identifier||blob_identifier",
          "trees_unique|unique|pack_file_id,blob_identifier,offset,length,backup_folder_uuid",
          "ttr_referred_to_tree_id||referred_to_tree_id", "tubr_referred_to_blob_id||referred_to_unpacked_blob_id",
          "unpacked_blobs_identifier_storage_class||blob_identifier,storage_class",
          "unpacked_blobs_unique|unique|relative_dir_id,filename"));
  EXPECT_THAT(rows("SELECT journal_mode, auto_vacuum FROM pragma_journal_mode, pragma_auto_vacuum"),
              ElementsAre("wal|2"));
}

TEST_F(SchemaTest, UpgradesEveryOlderVersion) {
  const auto current = columns();
  ASSERT_TRUE(db_->setInitialized());
  execute("INSERT INTO unpacked_blobs (relative_dir_id, filename, storage_class, blob_identifier, length, "
          "item_checksum) VALUES (1, 'f', 'STANDARD', 'a', 5, 'md5:1')");
  for (const std::string providerType : {"s3", "sftp"}) {
    for (int version = 21; version >= 2; --version) {
      SCOPED_TRACE(version);
      makeOlder(version);
      execute("CREATE INDEX names_name ON names (name)");
      db_ = open(providerType).value();
      EXPECT_FALSE(db_->recreatedAfterOpenError());
      EXPECT_EQ(columns(), current);
      EXPECT_THAT(rows("SELECT version FROM index_schema"), ElementsAre("23"));
      EXPECT_THAT(rows("SELECT name FROM sqlite_master WHERE name = 'names_name'"), IsEmpty());
      const bool cleared = providerType == "sftp" && version <= 5;
      EXPECT_THAT(rows("SELECT blob_identifier, valid, item_checksum FROM unpacked_blobs"),
                  ElementsAre(cleared ? "a|1|-" : "a|1|md5:1"));
    }
  }
}

// Earlier versions didn't note which trees were absent when the index was built, nor which blobs.
TEST_F(SchemaTest, AnOldIndexThatMayLackSomethingIsToBeBuiltAnew) {
  const std::string unknownPack =
      "INSERT INTO pack_files (relative_dir_id, filename, storage_class, committed, unknown) VALUES (1, 'p', '', 1, 1)";
  const std::string record =
      "INSERT INTO backup_records (backup_folder_uuid, relative_path, date_created, is_complete, unreadable) VALUES "
      "('F', '/a', 0, 1, ";
  const std::tuple<int, std::string, bool> cases[] = {{19, unknownPack, true},
                                                      {20, unknownPack, false},
                                                      {20, record + "0)", false},
                                                      {21, record + "1)", true},
                                                      {20, record + "1)", true}};
  for (const auto& [version, row, isBuiltAnew] : cases) {
    db_.reset();
    ASSERT_TRUE(BackupSetDB::deleteFiles(cacheDir_));
    db_ = open().value();
    ASSERT_TRUE(db_->setInitialized());
    execute(row);
    makeOlder(version);
    db_ = open().value();
    EXPECT_EQ(db_->isInitialized(), !isBuiltAnew) << version << row;
    EXPECT_EQ(rows("SELECT 1 FROM pack_files").empty(), isBuiltAnew || row != unknownPack);
  }
  EXPECT_THAT(rows("SELECT relative_path, missing_since > 0 FROM backup_records"), ElementsAre("/a|1"));
}

TEST_F(SchemaTest, DoesWithoutTheIndexOfALaterRelease) {
  ASSERT_TRUE(db_->setInitialized());
  db_.reset();
  execute("UPDATE index_schema SET version = 25; DROP TABLE absent_trees");
  db_ = open().value();
  EXPECT_EQ(db_->isInitialized(), false);
  EXPECT_THAT(rows("SELECT version FROM index_schema"), ElementsAre("23"));
}

TEST_F(SchemaTest, DuplicateRecordsLeaveTheirReferencesToTheOneThatStays) {
  ASSERT_TRUE(db_->setInitialized());
  makeOlder(15);
  execute("INSERT INTO backup_records (id, backup_folder_uuid, relative_path, date_created, is_complete) "
          "VALUES (1, 'F', '/a', 0, 1), (2, 'F', '/b', 0, 1), (3, 'F', '/a', 0, 1), (4, 'F', '/a', 0, 1)");
  execute("INSERT INTO backup_record_tree_refs VALUES (1, 10), (2, 20), (3, 10), (3, 30), (4, 40)");
  execute("INSERT INTO backup_record_packed_blob_refs VALUES (3, 1, 0, 50)");
  db_ = open().value();
  EXPECT_THAT(rows("SELECT id FROM backup_records"), ElementsAre("1", "2"));
  EXPECT_THAT(rows("SELECT * FROM backup_record_tree_refs ORDER BY 2"), ElementsAre("1|10", "2|20", "1|30", "1|40"));
  EXPECT_THAT(rows("SELECT * FROM backup_record_packed_blob_refs"), ElementsAre("1|1|0|50"));
}

TEST_F(SchemaTest, GoesOnWhereAKilledUpgradeStopped) {
  const auto current = columns();
  execute("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 500) "
          "INSERT INTO backup_records (backup_folder_uuid, relative_path, date_created, is_complete) "
          "SELECT 'F', '/' || i, 0, 1 FROM n");
  int killedHalfWay = 0;
  for (int version = 3; version < 19; version += 3) {
    makeOlder(2);
    const pid_t child = fork();
    if (child == 0) {
      const auto opened = open();
      _exit(0);
    }
    bool isRunning = true;
    while (isRunning && std::stoi(rows("SELECT version FROM index_schema").at(0)) < version)
      isRunning = waitpid(child, nullptr, WNOHANG) == 0;
    if (isRunning) {
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
    }
    if (rows("SELECT version FROM index_schema").at(0) != "23") ++killedHalfWay;

    db_ = open().value();
    EXPECT_FALSE(db_->recreatedAfterOpenError());
    EXPECT_EQ(columns(), current);
    EXPECT_THAT(rows("SELECT COUNT(*) FROM backup_records"), ElementsAre("500"));
  }
  EXPECT_GT(killedHalfWay, 0);
}

}  // namespace
}  // namespace kiv
