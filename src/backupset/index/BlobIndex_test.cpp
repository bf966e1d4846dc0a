/*
 * Checks which copy of a blob each lookup chooses and what repeated inserts do to a row that
 * exists. The tests use both the methods of db_ and, through run, the free functions inside a
 * transaction. Many expected values are row ids such as 1 and 2, so they count on an empty
 * database and on the order of the inserts.
 */
#include "backupset/index/BlobIndex.h"

#include "backupset/index/TestIndex.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class BlobIndexTest : public TestIndex {
 protected:
  // Follows the order a real pack needs: the pack comes first because its blobs need its id, and
  // the commit comes last. Every pack gets size 100 and the same lock date.
  int64_t insertPack(const std::string& path, const std::string& storageClass, const std::vector<BlobLoc>& blobs) {
    const auto dbId = db_->insertUncommittedPackFileWithRelativePath(path, false, storageClass).value();
    for (const auto& blob : blobs) EXPECT_TRUE(db_->insertPackedBlobLoc(blob, dbId));
    EXPECT_TRUE(db_->commitPackFileWithDbId(dbId, 100, {}, dateFromSeconds(1e9)));
    EXPECT_TRUE(db_->makeDurable());
    return dbId;
  }
  // Hands on the block's own Result, so a test can look at the value or the error.
  template <class Block>
  auto run(Block&& block) {
    return db_->inTransaction(block);
  }
};

TEST_F(BlobIndexTest, FindsTheNewestValidPackedBlobOfAStorageClass) {
  insertPack("/p/1.pack", "STANDARD", {packed("a", "/p/1.pack", 0), packed("a", "/p/1.pack", 10)});
  insertPack("/p/2.pack", "GLACIER", {packed("a", "/p/2.pack", 0)});
  const auto find = [&](const std::string& storageClass) {
    return db_->blobLocForNewestValidPackedBlobWithBlobIdentifier("a", storageClass).value();
  };
  // Both blobs lie in the same pack; the one at offset 10 was added later and has the higher id.
  const auto newest = find("STANDARD");
  ASSERT_TRUE(newest);
  EXPECT_EQ(newest->blobLoc, packed("a", "/p/1.pack", 10));
  EXPECT_TRUE(newest->packFileIsCommitted);
  EXPECT_EQ(newest->lockedUntil, dateFromSeconds(1e9));
  EXPECT_EQ(find("GLACIER")->blobLoc, packed("a", "/p/2.pack", 0));
  EXPECT_FALSE(find("STANDARD_IA"));

  ASSERT_TRUE(db_->setValidForPackedBlobDbId(false, newest->packedBlobDbId));
  EXPECT_EQ(find("STANDARD")->blobLoc, packed("a", "/p/1.pack", 0));
  // If the first lookup missed the row, TRY would end the block with an error and value() would
  // fail below. So this proves that the row is still there and only the valid lookup passes it
  // over.
  const auto isNotFound = run([&](Connection& db) -> Result<bool> {
    TRY(selectDbIdForNewestPackedBlobLoc(db, newest->blobLoc));
    return selectDbIdForNewestValidPackedBlobLoc(db, newest->blobLoc).error().isNotFound();
  });
  EXPECT_TRUE(isNotFound.value());
}

TEST_F(BlobIndexTest, APlaceInAPackHoldsOneBlob) {
  const auto pack = insertPack("/p/1.pack", "STANDARD", {packed("a", "/p/1.pack", 0)});
  const auto insert = [&](const BlobLoc& blobLoc) {
    return run([&](Connection& db) { return insertPackedBlobLoc(db, blobLoc, pack); });
  };
  EXPECT_EQ(insert(packed("a", "/p/1.pack", 0)).value(), 1);
  // Another blob at offset 0 with the same length clashes with the first one.
  EXPECT_EQ(insert(packed("b", "/p/1.pack", 0)).error().code(), -1);
}

TEST_F(BlobIndexTest, APathHoldsOnePackFile) {
  EXPECT_EQ(insertPack("/p/1.pack", "STANDARD", {}), 1);
  // Row id 2 is free, so the path alone must cause the failure.
  EXPECT_FALSE(run([](Connection& db) { return insertUncommittedPackFile(db, 2, "/p/1.pack", false, "STANDARD"); }));
  const auto insert = [&](const std::string& path) {
    return run([&](Connection& db) {
      return insertCommittedPackFileWithRelativePath(db, path, true, "GLACIER", 7, "md5:1", {}, "v1 v2");
    });
  };
  EXPECT_EQ(insert("/p/1.pack").value(), 1);
  ASSERT_TRUE(insert("glacier:vault:id"));
  ASSERT_TRUE(insert("/x"));
  // The first row took only the length 7 and the committed flag from the second insert. The other
  // two show how paths split: without a slash the directory is empty, and "/x" lies in "/".
  EXPECT_THAT(rows("SELECT path, filename, storage_class, length, is_large_pack, committed, item_checksum, version_ids "
                   "FROM pack_files p, relative_dirs d WHERE d.id = relative_dir_id ORDER BY p.id"),
              ElementsAre("/p|1.pack|STANDARD|7|0|1|-|-", "|glacier:vault:id|GLACIER|7|1|1|md5:1|v1 v2",
                          "/|x|GLACIER|7|1|1|md5:1|v1 v2"));
}

TEST_F(BlobIndexTest, StandaloneBlobsOfAListingAreCompletedLater) {
  const auto list = [&](const std::string& path) {
    return run([&](Connection& db) {
             return insertValidUnpackedBlobWithBlobIdentifier(db, "a", path, "STANDARD", 10, "md5:1");
           })
        .value();
  };
  const auto find = [&] {
    return run([](Connection& db) {
             return selectDbIdForNewestValidUnpackedBlobWithBlobIdentifier(db, "a", "STANDARD");
           })
        .value();
  };
  ASSERT_EQ(list("/o/1"), 1);
  ASSERT_EQ(list("/o/2"), 2);
  // Listing a path again finds its row and adds none, so row 2 remains the newest.
  EXPECT_EQ(list("/o/1"), 1);
  EXPECT_EQ(find().dbId, 2);
  EXPECT_FALSE(find().blobLoc);

  // A node refers to the older copy, and tells its encryption and compression. A second node can't change them.
  auto blobLoc = standalone("a", "/o/1");
  blobLoc.compressionType = BlobLoc::kGzip;
  // The call with false comes first and fills in the row; the one with true must leave it alone,
  // though it gives the same id.
  for (const bool stretchEncryptionKey : {false, true}) {
    blobLoc.stretchEncryptionKey = stretchEncryptionKey;
    EXPECT_EQ(run([&](Connection& db) { return updateNewestValidUnpackedBlobWithBlobLoc(db, blobLoc); }).value(), 1);
  }
  blobLoc.stretchEncryptionKey = false;
  // Row 1 is older but complete, so it is preferred to row 2.
  EXPECT_EQ(find().dbId, 1);
  EXPECT_EQ(find().blobLoc, blobLoc);

  // Sets the flag on both rows, so that the check below can show that only row 2 is cleared.
  execute("UPDATE unpacked_blobs SET unknown = 1");
  ASSERT_TRUE(db_->updateUnpackedBlobWithDbId(2, true, BlobLoc::kLZ4));
  EXPECT_EQ(find().blobLoc, standalone("a", "/o/2"));
  EXPECT_THAT(rows("SELECT unknown FROM unpacked_blobs"), ElementsAre("1", "0"));
  EXPECT_EQ(db_->updateUnpackedBlobWithDbId(3, true, BlobLoc::kLZ4).error().code(), -1);
}

TEST_F(BlobIndexTest, StoringAStandaloneBlobAgainMakesItsRowValid) {
  ASSERT_TRUE(db_->insertValidUnpackedBlobLoc(standalone("a", "/o/1"), "STANDARD", "md5:1", {}, "v1"));
  ASSERT_TRUE(db_->insertValidUnpackedBlobLoc(standalone("a", "/o/2"), "STANDARD", {}, {}, {}));
  const auto find = [&] { return db_->validUnpackedBlobWithBlobIdentifier("a", "STANDARD").value(); };
  // Row 1 is chosen although row 2 is valid too, as this lookup goes from the oldest up.
  EXPECT_EQ(find()->relativePath, "/o/1") << "the oldest";
  EXPECT_EQ(find()->itemChecksum, "md5:1");

  ASSERT_TRUE(db_->setValidForUnpackedBlobWithRelativePath(false, "/o/1"));
  EXPECT_EQ(find()->relativePath, "/o/2");
  ASSERT_TRUE(db_->setValidForUnpackedBlobDbId(false, find()->unpackedBlobDbId));
  EXPECT_FALSE(find());

  // Path "/o/1" gets another blob, and its row takes over every value but keeps id 1. The old
  // version id is gone as well, since none was passed.
  ASSERT_TRUE(db_->insertValidUnpackedBlobLoc(standalone("b", "/o/1", 20), "GLACIER", "md5:2", dateFromSeconds(5), {}));
  EXPECT_THAT(rows("SELECT id, blob_identifier, storage_class, length, item_checksum, locked_until, version_ids, valid "
                   "FROM unpacked_blobs"),
              ElementsAre("1|b|GLACIER|20|md5:2|5|-|1", "2|a|STANDARD|10|-|-|-|0"));
  EXPECT_EQ(db_->setValidForUnpackedBlobWithRelativePath(false, "/elsewhere/1").error().code(), -1);
  // The failed update must not leave a new directory row behind.
  EXPECT_THAT(rows("SELECT 1 FROM relative_dirs WHERE path = '/elsewhere'"), IsEmpty());
}

}  // namespace
}  // namespace kiv
