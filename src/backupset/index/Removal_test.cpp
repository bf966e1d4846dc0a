#include "backupset/index/Removal.h"

#include <limits>

#include "backupset/index/NeededFiles.h"
#include "backupset/index/TestIndex.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr auto kTop = std::numeric_limits<int64_t>::max();

class RemovalTest : public TestIndex {
 protected:
  // Two records of one folder. Only the older needs trees 2 and 3, packed blob 1 with its pack, and standalone blob 1.
  // Tree 1 is in both.
  RemovalTest() {
    execute(R"(
      INSERT INTO relative_dirs VALUES (1, '/s/treepacks'), (2, '/s/blobpacks'), (3, '/s/objects');
      INSERT INTO names VALUES (1, 'a'), (2, 'b');
      INSERT INTO pack_files (id, relative_dir_id, filename, storage_class, committed, version_ids) VALUES
        (1, 1, 'trees', 'S', 1, NULL), (2, 2, 'old', 'S', 1, 'v1'), (3, 2, 'shared', 'S', 1, NULL);
      INSERT INTO packed_blobs (id, blob_identifier, pack_file_id, offset, length, stretch_encryption_key,
        compression_type, backup_folder_uuid) VALUES (1, 'p1', 2, 0, 9, 1, 2, 'f'), (2, 'p2', 3, 0, 9, 1, 2, 'f');
      INSERT INTO unpacked_blobs (id, relative_dir_id, filename, storage_class, blob_identifier, length,
        stretch_encryption_key, compression_type) VALUES (1, 3, 'u1', 'S', 'u1', 9, 1, 2), (2, 3, 'u2', 'S', 'u2', 9, 1, 2);
      INSERT INTO trees (id, pack_file_id, blob_identifier, offset, length, backup_folder_uuid) VALUES
        (1, 1, 't1', 0, 9, 'f'), (2, 1, 't2', 10, 9, 'f'), (3, 1, 't3', 20, 9, 'f'), (4, 1, 't4', 30, 9, 'f');
      INSERT INTO tree_tree_refs VALUES (2, 1, 1), (3, 1, 2), (4, 1, 1);
      INSERT INTO tree_packed_blob_refs VALUES (1, 2, 0, 2), (2, 2, 0, 1);
      INSERT INTO tree_unpacked_blob_refs VALUES (3, 2, 0, 1);
      INSERT INTO backup_records (id, backup_folder_uuid, relative_path, date_created, is_complete) VALUES
        (1, 'f', '/r1', 1, 1), (2, 'f', '/r2', 2, 1);
      INSERT INTO backup_record_tree_refs VALUES (1, 3), (2, 4);
      INSERT INTO backup_record_unpacked_blob_refs VALUES (2, 2, 0, 2);)");
  }

  // Removes unreferenced data as BackupSetCleaner does, in pages of one tree. Gives the files whose objects go.
  std::vector<std::string> cleanUp() {
    bool found = true;
    while (found) {
      found = false;
      auto page = db_->unreferencedTreeBlobLocsBelowTreeDbId(kTop, 1).value();
      while (!page.blobLocs.empty()) {
        found = true;
        EXPECT_TRUE(db_->deleteTreesWithBlobLocs(page.blobLocs));
        page = db_->unreferencedTreeBlobLocsBelowTreeDbId(page.highestTreeDbId, 1).value();
      }
    }
    EXPECT_TRUE(db_->deleteUnreferencedPackedBlobs());
    std::vector<std::string> removed;
    const auto packFiles = db_->unreferencedPackFilesWithIncludeUnknown(false).value();
    for (const auto& file : packFiles) {
      removed.push_back(file.relativePath + file.versionIds.value_or(""));
      EXPECT_TRUE(db_->deletePackFileWithRelativePath(file.relativePath));
    }
    const auto blobs = db_->unreferencedUnpackedBlobsWithIncludeUnknown(false).value();
    for (const auto& file : blobs) {
      removed.push_back(file.relativePath);
      EXPECT_TRUE(db_->deleteUnpackedBlobWithRelativePath(file.relativePath));
    }
    return removed;
  }

  std::string ids(const std::string& table) const { return rows("SELECT group_concat(id) FROM " + table).front(); }
};

TEST_F(RemovalTest, TakesWhatNoRecordNeedsAndNothingElse) {
  EXPECT_THAT(cleanUp(), IsEmpty());

  ASSERT_TRUE(db_->deleteBackupRecordWithRelativePath("/r1").has_value());
  EXPECT_THAT(cleanUp(), UnorderedElementsAre("/s/blobpacks/oldv1", "/s/objects/u1"));
  EXPECT_EQ(ids("backup_records"), "2");
  EXPECT_EQ(ids("trees"), "1,4");
  EXPECT_EQ(ids("packed_blobs"), "2");
  EXPECT_EQ(ids("pack_files"), "1,3");
  EXPECT_EQ(ids("unpacked_blobs"), "2");
  EXPECT_THAT(rows("SELECT * FROM tree_tree_refs"), ElementsAre("4|1|1"));
  EXPECT_THAT(rows("SELECT * FROM tree_packed_blob_refs"), ElementsAre("1|2|0|2"));
  EXPECT_THAT(rows("SELECT * FROM tree_unpacked_blob_refs"), IsEmpty());
  EXPECT_THAT(rows("SELECT * FROM backup_record_tree_refs"), ElementsAre("2|4"));

  ASSERT_TRUE(db_->deleteBackupRecordWithRelativePath("/r2").has_value());
  EXPECT_THAT(cleanUp(), UnorderedElementsAre("/s/treepacks/trees", "/s/blobpacks/shared", "/s/objects/u2"));
}

TEST_F(RemovalTest, IsForeseenByNeededFiles) {
  execute("UPDATE pack_files SET length = id; UPDATE unpacked_blobs SET length = 10 * id");
  const auto sizes = [](const Result<std::vector<NeededFiles::File>>& files) {
    std::vector<uint64_t> sizes;
    for (const auto& file : files.value()) sizes.push_back(file.length);
    return sizes;
  };
  NeededFiles neededFiles(*db_);
  EXPECT_THAT(sizes(neededFiles.firstNeededBy("/r2", nullptr)), UnorderedElementsAre(1, 3, 20));
  EXPECT_THAT(sizes(neededFiles.firstNeededBy("/r1", nullptr)), UnorderedElementsAre(2, 10));
  execute("UPDATE pack_files SET locked_until = unixepoch() + 60");
  EXPECT_THAT(sizes(NeededFiles(*db_).firstNeededBy("/r1", nullptr)), ElementsAre(10));
}

TEST_F(RemovalTest, SaysWhatIsNotThere) {
  EXPECT_EQ(db_->deleteBackupRecordWithRelativePath("/r3").error().code(), -2);
  EXPECT_EQ(db_->deleteTreesWithBlobLocs({packed("t9", "/s/treepacks/trees", 0, 9)}).error().code(), -2);
  EXPECT_EQ(db_->deleteUnpackedBlobWithRelativePath("/s/objects/u9").error().code(), -1);
  EXPECT_TRUE(db_->deletePackFileWithRelativePath("/s/blobpacks/p9"));
  const auto none = db_->unreferencedTreeBlobLocsBelowTreeDbId(7, 10).value();
  EXPECT_THAT(none.blobLocs, IsEmpty());
  EXPECT_EQ(none.highestTreeDbId, 7);
}

TEST_F(RemovalTest, KeepsTheOfTwoTreesAtOnePlaceThatIsInUse) {
  execute("INSERT INTO trees SELECT 5, pack_file_id, blob_identifier, offset, length, 'g', 1 FROM trees WHERE id = 4");
  EXPECT_THAT(cleanUp(), IsEmpty());
  EXPECT_EQ(ids("trees"), "1,2,3,4");

  execute("INSERT INTO trees SELECT 5, pack_file_id, blob_identifier, offset, length, 'g', 1 FROM trees WHERE id = 4;"
          "UPDATE backup_record_tree_refs SET referred_to_tree_id = 5 WHERE backup_record_id = 2");
  EXPECT_THAT(cleanUp(), IsEmpty());
  EXPECT_EQ(ids("trees"), "1,2,3,5");
}

TEST_F(RemovalTest, ListsNeitherLockedNorUnknownObjects) {
  execute(R"(
    INSERT INTO pack_files (relative_dir_id, filename, storage_class, committed, locked_until, unknown) VALUES
      (2, 'free', 'S', 1, NULL, 0), (2, 'expired', 'S', 1, unixepoch() - 60, 0), (2, 'locked', 'S', 1, unixepoch() + 60, 0),
      (2, 'unknown', 'S', 1, NULL, 1);
    INSERT INTO unpacked_blobs (relative_dir_id, filename, storage_class, blob_identifier, length, locked_until,
      stretch_encryption_key, compression_type) VALUES
      (3, 'free', 'S', 'x', 9, NULL, 1, 2), (3, 'expired', 'S', 'x', 9, unixepoch() - 60, 1, 2),
      (3, 'locked', 'S', 'x', 9, unixepoch() + 60, 1, 2), (3, 'noKey', 'S', 'x', 9, NULL, NULL, 2),
      (3, 'noType', 'S', 'x', 9, NULL, 1, NULL);)");
  const auto names = [](const Result<std::vector<UnreferencedFile>>& files) {
    std::vector<std::string> names;
    for (const auto& file : files.value()) names.push_back(file.relativePath.substr(file.relativePath.rfind('/') + 1));
    return names;
  };
  EXPECT_THAT(names(db_->unreferencedPackFilesWithIncludeUnknown(false)), UnorderedElementsAre("free", "expired"));
  EXPECT_THAT(names(db_->unreferencedPackFilesWithIncludeUnknown(true)),
              UnorderedElementsAre("free", "expired", "unknown"));
  EXPECT_THAT(names(db_->unreferencedUnpackedBlobsWithIncludeUnknown(false)), UnorderedElementsAre("free", "expired"));
  EXPECT_THAT(names(db_->unreferencedUnpackedBlobsWithIncludeUnknown(true)),
              UnorderedElementsAre("free", "expired", "noKey", "noType"));
}

// After a crash, tree 5 is stored, but neither its blob nor its child.
TEST_F(RemovalTest, NothingNewComesToNeedWhatWasNeverStored) {
  execute(R"(
    INSERT INTO pack_files (id, relative_dir_id, filename, storage_class, committed) VALUES
      (4, 2, 'lostBlobs', 'S', 0), (5, 1, 'lostTrees', 'S', 0);
    INSERT INTO packed_blobs (id, blob_identifier, pack_file_id, offset, length, stretch_encryption_key,
      compression_type, backup_folder_uuid) VALUES (3, 'p3', 4, 0, 9, 1, 2, 'f'), (4, 'noPack', 7, 0, 9, 1, 2, 'f');
    INSERT INTO trees (id, pack_file_id, blob_identifier, offset, length, backup_folder_uuid) VALUES
      (5, 1, 'blobIsLost', 40, 9, 'f'), (6, 1, 'grandchildIsLost', 50, 9, 'f'), (7, 5, 'lost', 0, 9, 'f'),
      (8, 1, 'childIsLost', 60, 9, 'f'), (9, 1, 'complete', 70, 9, 'f'), (10, 1, 'blobHasNoPack', 80, 9, 'f');
    INSERT INTO tree_packed_blob_refs VALUES (5, 2, 0, 3), (9, 2, 0, 2), (10, 2, 0, 4);
    INSERT INTO tree_tree_refs VALUES (6, 1, 5), (8, 1, 7), (9, 1, 1);)");
  ASSERT_TRUE(db_->setUncommittedInvalid());

  EXPECT_THAT(rows("SELECT blob_identifier FROM trees WHERE valid = 0"),
              UnorderedElementsAre("blobIsLost", "grandchildIsLost", "lost", "childIsLost", "blobHasNoPack"));
  EXPECT_THAT(rows("SELECT blob_identifier FROM packed_blobs WHERE valid = 0"), ElementsAre("p3", "noPack"));

  // The objects may have been stored just before the crash.
  EXPECT_THAT(cleanUp(), UnorderedElementsAre("/s/blobpacks/lostBlobs", "/s/treepacks/lostTrees"));
  EXPECT_EQ(ids("trees"), "1,2,3,4");
  EXPECT_GT(db_->insertUncommittedPackFileWithRelativePath("/s/blobpacks/new", false, "S").value(), 7);
}

TEST_F(RemovalTest, MarksWhatARebuildCannotExplain) {
  execute(R"(
    INSERT INTO pack_files (relative_dir_id, filename, storage_class, committed, locked_until) VALUES
      (2, 'empty', 'S', 1, unixepoch() + 60);
    INSERT INTO unpacked_blobs (relative_dir_id, filename, storage_class, blob_identifier, length,
      stretch_encryption_key, compression_type) VALUES (3, 'x', 'S', 'x', 5, NULL, NULL), (3, 'y', 'S', 'y', 6, 1, NULL);)");
  const auto unknown = db_->inDatabase(countOfUnpackedBlobsWithNullColumnsWithTotalSize).value();
  EXPECT_EQ(unknown.count, 2);
  EXPECT_EQ(unknown.totalSize, 11);
  EXPECT_THAT(db_->inDatabase(selectUnpackedBlobsWithNullColumns).value(), ElementsAre("/s/objects/x", "/s/objects/y"));
  EXPECT_THAT(db_->inDatabase(selectPackFilesWithNullColumns).value(), ElementsAre("/s/blobpacks/empty"));

  ASSERT_TRUE(db_->inTransaction(markUnreferencedUnpackedBlobsAsUnknown));
  ASSERT_TRUE(db_->inTransaction(markUnreferencedPackFilesAsUnknown));
  EXPECT_THAT(rows("SELECT filename FROM unpacked_blobs WHERE unknown = 1"), ElementsAre("x", "y"));
  EXPECT_THAT(rows("SELECT filename FROM pack_files WHERE unknown = 1"), ElementsAre("empty"));

  ASSERT_TRUE(db_->inTransaction(deleteUnpackedBlobsWithNullColumns));
  EXPECT_EQ(db_->inDatabase(countOfUnpackedBlobsWithNullColumnsWithTotalSize).value().totalSize, 6);
}

}  // namespace
}  // namespace kiv
