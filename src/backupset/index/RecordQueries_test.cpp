#include "backupset/index/TestIndex.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class RecordQueriesTest : public TestIndex {
 protected:
  void addRecords(const std::string& values) const {
    execute("INSERT INTO backup_records (backup_folder_uuid, relative_path, date_created, is_complete, unreadable, "
            "contained_files_count, item_size) VALUES " +
            values);
  }
};

TEST_F(RecordQueriesTest, GivesAFoldersRecordsNewestFirst) {
  addRecords(
      "('f', 'complete1', 1, 1, 0, 1, 10), ('f', 'incomplete4', 4, 0, 0, 1, 10), ('f', 'unreadable5', 5, 0, 1, 0, 0), "
      "('f', 'complete3', 3, 1, 0, 1, 10), ('f', 'incomplete2', 2, 0, 0, 1, 10), ('g', 'other6', 6, 1, 0, 1, 10)");
  EXPECT_THAT(db_->reverseChronoBackupRecordRelativePathsForBackupFolderUUID("f", WhichRecords::readable).value(),
              ElementsAre("incomplete4", "complete3", "incomplete2", "complete1"));
  EXPECT_THAT(db_->reverseChronoBackupRecordRelativePathsForBackupFolderUUID("f", WhichRecords::all).value(),
              ElementsAre("unreadable5", "incomplete4", "complete3", "incomplete2", "complete1"));
  EXPECT_THAT(db_->relativePathsOfIncompleteBackupRecordsForBackupFolderUUID("f", WhichRecords::all).value(),
              ElementsAre("unreadable5", "incomplete4", "incomplete2"));
  EXPECT_EQ(db_->relativePathOfLatestBackupRecordForBackupFolderUUID("f", WhichRecords::readable).value(),
            "incomplete4");
  EXPECT_EQ(db_->relativePathOfLatestCompleteBackupRecordForBackupFolderUUID("f", WhichRecords::readable).value(),
            "complete3");
  EXPECT_EQ(db_->relativePathOfLatestIncompleteBackupRecordForBackupFolderUUID("f", WhichRecords::all).value(),
            "unreadable5");
  EXPECT_EQ(db_->countOfUnreadableBackupRecords().value(), 1);

  EXPECT_THAT(db_->reverseChronoBackupRecordRelativePathsForBackupFolderUUID("none", WhichRecords::all).value(),
              IsEmpty());
  EXPECT_EQ(db_->relativePathOfLatestBackupRecordForBackupFolderUUID("none", WhichRecords::all).value(), std::nullopt);
}

TEST_F(RecordQueriesTest, ARecordOfTheFutureIsTheNewestOnlyWhenThereIsNoOther) {
  addRecords("('f', 'past1', 1, 1, 0, 1, 10), ('f', 'past2', 2, 1, 0, 2, 20), "
             "('f', 'future1', unixepoch() + 3600, 1, 0, 3, 30), ('f', 'future2', unixepoch() + 99999, 1, 0, 4, 40), "
             "('g', 'future3', unixepoch() + 3600, 1, 0, 5, 50)");
  EXPECT_THAT(db_->reverseChronoBackupRecordRelativePathsForBackupFolderUUID("f", WhichRecords::readable).value(),
              ElementsAre("past2", "past1", "future2", "future1"));
  EXPECT_EQ(db_->relativePathOfLatestCompleteBackupRecordForBackupFolderUUID("f", WhichRecords::readable).value(),
            "past2");
  EXPECT_EQ(db_->relativePathOfLatestCompleteBackupRecordForBackupFolderUUID("g", WhichRecords::readable).value(),
            "future3");
  EXPECT_EQ(db_->backupRecordTotals()->contents->totalSize, 70);
}

TEST_F(RecordQueriesTest, KnowsRecordsThatLackTreesOrData) {
  addRecords(
      "('f', 'whole', 1, 1, 0, 1, 10), ('f', 'lacks root', 2, 1, 0, 1, 10), "
      "('f', 'lacks tree', 3, 1, 0, 1, 10), ('f', 'unreadable', 4, 1, 1, 1, 10), "
      "('f', 'lost tree', 5, 1, 0, 1, 10), ('f', 'lost data', 6, 1, 0, 1, 10), ('f', 'lost file', 7, 1, 0, 1, 10)");
  execute(R"(
    INSERT INTO relative_dirs VALUES (1, '/packs');
    INSERT INTO pack_files (id, relative_dir_id, filename, storage_class, committed) VALUES
      (1, 1, 'kept', 'S', 1), (2, 1, 'trees', 'S', 1), (3, 1, 'blobs', 'S', 1);
    INSERT INTO packed_blobs (id, pack_file_id, blob_identifier, offset, length, stretch_encryption_key,
      compression_type, backup_folder_uuid) VALUES (1, 3, 'blob', 0, 1, 1, 1, 'f');
    INSERT INTO trees (id, pack_file_id, blob_identifier, offset, length, backup_folder_uuid) VALUES
      (1, 1, 'child', 0, 1, 'f'), (2, 1, 'root', 1, 1, 'f'), (3, 1, 'other root', 2, 1, 'f'), (5, 2, 'lost', 0, 1, 'f'),
      (6, 1, 'data', 3, 1, 'f');
    INSERT INTO tree_tree_refs VALUES (2, 1, 1);
    INSERT INTO tree_packed_blob_refs VALUES (6, 1, 0, 1);
    INSERT INTO backup_record_tree_refs VALUES (1, 3), (3, 2), (5, 5), (6, 6);
    INSERT INTO backup_record_packed_blob_refs VALUES (7, 1, 0, 1);
    INSERT INTO absent_trees VALUES (1, NULL, ''), (NULL, 2, '');)");
  const auto whole = [&] { return db_->relativePathsOfWholeBackupRecordsForBackupFolderUUID("f").value(); };
  EXPECT_THAT(whole(), ElementsAre("lost file", "lost data", "lost tree", "whole"));
  for (const char* pack : {"/packs/trees", "/packs/blobs"})
    ASSERT_TRUE(db_->setInvalidForPackFileWithRelativePath(pack));
  EXPECT_THAT(whole(), ElementsAre("whole"));
}

TEST_F(RecordQueriesTest, AddsUpTheNewestCompleteRecordOfEachFolder) {
  auto totals = db_->backupRecordTotals().value();
  EXPECT_EQ(totals.backupRecordCount, 0);
  EXPECT_EQ(totals.contents->totalSize, 0);

  addRecords("('f', '1', 1, 1, 0, NULL, NULL), ('f', '2', 2, 1, 0, 3, 30), ('f', '3', 3, 0, 0, 9, 90), "
             "('f', '4', 4, 1, 1, NULL, NULL), ('g', '5', 1, 1, 0, 4, 40)");
  totals = db_->backupRecordTotals().value();
  EXPECT_EQ(totals.backupRecordCount, 5);
  EXPECT_EQ(totals.contents->containedFilesCount, 7);
  EXPECT_EQ(totals.contents->totalSize, 70);

  addRecords("('h', '6', 1, 1, 0, 1, NULL)");
  totals = db_->backupRecordTotals().value();
  EXPECT_EQ(totals.backupRecordCount, 6);
  EXPECT_FALSE(totals.contents);
}

TEST_F(RecordQueriesTest, AddsUpWhatIsStored) {
  EXPECT_EQ(db_->totalStoredBytes().value(), 0);
  execute(R"(
    INSERT INTO relative_dirs VALUES (1, '/s');
    INSERT INTO pack_files (relative_dir_id, filename, storage_class, committed, length) VALUES
      (1, 'a', 'S', 1, 100), (1, 'b', 'T', 1, 20), (1, 'c', 'S', 0, NULL);
    INSERT INTO packed_blobs (pack_file_id, blob_identifier, offset, length, stretch_encryption_key, compression_type,
      backup_folder_uuid) VALUES (1, 'a', 0, 1, 1, 1, 'f');
    INSERT INTO unpacked_blobs (relative_dir_id, filename, storage_class, blob_identifier, length) VALUES
      (1, 'd', 'S', 'd', 3);)");
  EXPECT_EQ(db_->totalStoredBytes().value(), 123);
  EXPECT_EQ(db_->totalStoredBytesForStorageClass("S").value(), 103);
  EXPECT_EQ(db_->totalStoredBytesForStorageClass("T").value(), 20);
  for (const char* lost : {"/s/a", "/s/b", "/s/d"}) EXPECT_TRUE(db_->setInvalidForPackFileWithRelativePath(lost));
  EXPECT_EQ(db_->totalStoredBytes().value(), 20) << "the pack without blobs may only be damaged";
}

}  // namespace
}  // namespace kiv
