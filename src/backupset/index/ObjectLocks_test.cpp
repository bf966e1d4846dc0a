#include "backupset/index/ObjectLocks.h"

#include "backupset/index/TestIndex.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Locks end at 100, later ones at 300, and some are not known.
class ObjectLocksTest : public TestIndex {
 protected:
  ObjectLocksTest() {
    execute(R"(
      INSERT INTO relative_dirs VALUES (1, '/s');
      INSERT INTO pack_files (id, relative_dir_id, filename, storage_class, committed, locked_until) VALUES
        (1, 1, 'p1', 'S', 1, 100), (2, 1, 'p2', 'S', 1, NULL), (3, 1, 'p3', 'S', 1, 300), (4, 1, 'other', 'S', 1, 100);
      INSERT INTO packed_blobs (id, blob_identifier, pack_file_id, offset, length, stretch_encryption_key,
        compression_type, backup_folder_uuid) VALUES
        (1, 'a', 1, 0, 9, 1, 2, 'f'), (2, 'b', 1, 9, 9, 1, 2, 'f'), (3, 'c', 2, 0, 9, 1, 2, 'f'), (4, 'd', 3, 0, 9, 1, 2, 'f');
      INSERT INTO unpacked_blobs (id, relative_dir_id, filename, storage_class, blob_identifier, length, locked_until,
        valid) VALUES (1, 1, 'u1', 'S', 'e', 9, 100, 1), (2, 1, 'u2', 'S', 'f', 9, NULL, 1), (3, 1, 'u3', 'S', 'g', 9, 300, 1),
        (4, 1, 'invalid', 'S', 'h', 9, 100, 0);
      INSERT INTO trees (id, pack_file_id, blob_identifier, offset, length, backup_folder_uuid) VALUES
        (1, 1, 't1', 20, 9, 'f'), (2, 3, 't2', 20, 9, 'f');
      INSERT INTO backup_record_packed_blob_refs VALUES (7, 1, 0, 1), (7, 1, 1, 2), (7, 1, 2, 4);
      INSERT INTO backup_record_unpacked_blob_refs VALUES (7, 1, 0, 1), (7, 1, 1, 3);
      INSERT INTO backup_record_tree_refs VALUES (7, 2);
      INSERT INTO tree_packed_blob_refs VALUES (2, 1, 0, 1), (2, 1, 1, 2), (2, 2, 0, 3), (2, 3, 0, 4);
      INSERT INTO tree_unpacked_blob_refs VALUES (2, 1, 0, 1), (2, 2, 0, 2), (2, 3, 0, 3);
      INSERT INTO tree_tree_refs VALUES (2, 1, 1), (2, 2, 1);)");
  }

  template <class Function, class... Args>
  auto run(Function function, Args... args) {
    return db_->inDatabase([&](Connection& db) { return function(db, args...); });
  }
};

TEST_F(ObjectLocksTest, FindsTheObjectsWhoseLockEndsTooSoon) {
  const Date before = dateFromSeconds(300);
  EXPECT_THAT(run(packFileRelativePathsForBackupRecordPackedBlobsWithLockedUntilBefore, before, 7).value(),
              ElementsAre("/s/p1"));
  EXPECT_THAT(run(relativePathsForBackupRecordUnpackedBlobsWithLockedUntilBefore, before, 7).value(),
              ElementsAre("/s/u1"));
  EXPECT_THAT(run(dbIdsForBackupRecordTreesWithBackupRecordDbId, 7).value(), ElementsAre(2));
  EXPECT_THAT(run(packFileRelativePathsForPackedBlobsForTreeWithDbId, 2, before).value(),
              UnorderedElementsAre("/s/p1", "/s/p2"));
  EXPECT_THAT(run(relativePathsForUnpackedBlobsForTreeWithDbId, 2, before).value(),
              UnorderedElementsAre("/s/u1", "/s/u2"));
  EXPECT_THAT(run(referredToTreeDbIdsForTreeDbId, 2).value(), ElementsAre(1));
  EXPECT_EQ(run(packFileRelativePathForTreeWithDbId, 1, before).value(), "/s/p1");
  EXPECT_EQ(run(packFileRelativePathForTreeWithDbId, 2, before).value(), std::nullopt);
  EXPECT_THAT(run(referredToTreeDbIdsForTreeDbId, 1).value(), IsEmpty());
}

TEST_F(ObjectLocksTest, RemembersRenewedLocks) {
  const Date later = dateFromSeconds(400), earlier = dateFromSeconds(50);
  EXPECT_TRUE(run(updateLockedUntilForPackFileWithRelativePath, "/s/p1", later));
  EXPECT_TRUE(run(updateLockedUntilForBlobLoc, packed("c", "/s/p2", 0), later));
  EXPECT_TRUE(run(updateLockedUntilForBlobLoc, standalone("e", "/s/u1"), later));
  EXPECT_TRUE(run(updateLockedUntilForUnpackedBlobWithRelativePath, "/s/u3", earlier));
  EXPECT_TRUE(run(updateLockedUntilForUnpackedBlobWithRelativePath, "/s/invalid", later));
  EXPECT_THAT(rows("SELECT filename, locked_until FROM pack_files"),
              ElementsAre("p1|400", "p2|400", "p3|300", "other|100"));
  EXPECT_THAT(rows("SELECT filename, locked_until FROM unpacked_blobs"),
              ElementsAre("u1|400", "u2|-", "u3|50", "invalid|400"));

  EXPECT_EQ(run(updateLockedUntilForPackFileWithRelativePath, "/s/none", later).error().code(), -2);
  EXPECT_EQ(run(updateLockedUntilForUnpackedBlobWithRelativePath, "/s/none", later).error().code(), -2);
}

}  // namespace
}  // namespace kiv
