/*
 * Checks which rows trees and backup records leave in the index, and which rows their references
 * lead to. The tests insert through BackupSetDB and then read the tables with plain SQL, so an
 * expected string such as "2|sub|1" is one row with its columns joined by "|". References are
 * resolved to row ids before a tree is inserted, so what a tree needs has to be there first: blobs
 * come from the fixture, and a child goes in before its parent. The expected ids follow from the
 * order of the inserts.
 */
#include "backupset/index/TreeIndex.h"

#include "backupset/index/TestIndex.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// One pack holds "a" at offset 0 and "b" at 10, and the blob "u" is stored twice, first at /u1 and
// then at /u2. As the first rows of their tables, "a" and "u1" have row id 1, which some expected
// strings rely on. The two copies of "u" show which one a reference picks.
class TreeIndexTest : public TestIndex {
 protected:
  TreeIndexTest() : pack_(db_->insertUncommittedPackFileWithRelativePath("/p", false, "STANDARD").value()) {
    EXPECT_TRUE(db_->insertPackedBlobLoc(packed("a", "/p", 0), pack_));
    EXPECT_TRUE(db_->insertPackedBlobLoc(packed("b", "/p", 10), pack_));
    EXPECT_TRUE(db_->insertValidUnpackedBlobLoc(standalone("u", "/u1"), "STANDARD", {}, {}, {}));
    EXPECT_TRUE(db_->insertValidUnpackedBlobLoc(standalone("u", "/u2"), "STANDARD", {}, {}, {}));
  }

  // The size of 7 and the count of one file come back as "1|7" in the row that
  // ARecordRefersToItsRoot expects.
  static Tree::Child file(const std::string& name, std::vector<BlobLoc> blobs) {
    return {name,
            std::make_shared<Node>(Node{.dataBlobLocs = std::move(blobs), .itemSize = 7, .containedFilesCount = 1})};
  }
  // No blob is stored at offset 99. If the data blobs of a directory were looked up as well, the
  // tree would be refused, so a successful insert also shows that they are left out.
  static Tree::Child directory(const std::string& name, const BlobLoc& tree) {
    return {name, std::make_shared<Node>(Node{.treeBlobLoc = tree, .dataBlobLocs = {packed("ignored", "/p", 99)}})};
  }
  // When a reference can't be resolved, TRY returns that error before anything is inserted.
  Result<> insertTree(const std::string& identifier, uint64_t offset, std::vector<Tree::Child> children) {
    auto references = TRY(db_->referencesOfTree(Tree(std::move(children)), "STANDARD"));
    return db_->insertTree(packed(identifier, "/p", offset), pack_, std::move(references));
  }
  static BackupRecord record(std::shared_ptr<const Node> node) {
    BackupRecord record{.isComplete = true, .backupFolderUUID = "F", .backupPlanUUID = "P"};
    // The fraction shows that date_created keeps whole seconds: 1000.9 is stored as 1000.
    record.creationDate = dateFromSeconds(1000.9);
    record.storageClass = "STANDARD";
    record.node = std::move(node);
    return record;
  }
  const int64_t pack_;
};

TEST_F(TreeIndexTest, ATreeRefersToAllItsChildrenNeed) {
  // The child gets row id 1, so the parent is row 2 in the results below.
  ASSERT_TRUE(insertTree("child", 20, {}));
  auto decorated = directory("sub", packed("child", "/p", 20));
  auto node = *decorated.node;
  node.aclBlobLoc = packed("a", "/p", 0);
  node.xattrsBlobLocs = {packed("b", "/p", 10), standalone("u", "/u1")};
  decorated.node = std::make_shared<Node>(node);
  // blob_index is the position in the node's whole list, which packed and unpacked blobs share.
  // For "f" that makes "a" 0, "u" 1 and "b" 2, so one table has 0 and 2 and the other has 1.
  ASSERT_TRUE(insertTree(
      "parent", 30, {decorated, file("f", {packed("a", "/p", 0), standalone("u", "/u2"), packed("b", "/p", 10)})}));

  EXPECT_THAT(rows("SELECT referring_tree_id, name, referred_to_tree_id FROM tree_tree_refs, names WHERE id = name_id"),
              ElementsAre("2|sub|1"));
  EXPECT_THAT(
      rows("SELECT referring_tree_id, name, blob_index, blob_identifier FROM tree_packed_blob_refs, names n, "
           "packed_blobs b WHERE n.id = name_id AND b.id = referred_to_packed_blob_id ORDER BY name, blob_index"),
      ElementsAre("2|f|0|a", "2|f|2|b", "2|sub/acl|0|a", "2|sub/xattrs|0|b"));
  EXPECT_THAT(rows("SELECT referring_tree_id, name, blob_index, filename FROM tree_unpacked_blob_refs, names n, "
                   "unpacked_blobs b WHERE n.id = name_id AND b.id = referred_to_unpacked_blob_id ORDER BY name"),
              ElementsAre("2|f|1|u2", "2|sub/xattrs|1|u1"));
}

TEST_F(TreeIndexTest, ATreeThatNamesSomethingUnknownIsRefused) {
  // A good child stands before the bad one. The empty tables further down show that nothing of a
  // refused tree stays behind, not even the name "good".
  const auto refused = [&](Tree::Child child) {
    const auto inserted = insertTree("t", 20, {file("good", {packed("a", "/p", 0)}), std::move(child)});
    EXPECT_EQ(inserted.error().code(), -50);
    return inserted.error().description();
  };
  EXPECT_THAT(refused(directory("sub", packed("child", "/p", 20))), HasSubstr("ID for child directory 'sub' ("));
  // The identifier "a" is known, but at offset 0. A packed blob has to match by its place too, so
  // the second one fails, and the message gives its number, 1.
  EXPECT_THAT(refused(file("f", {packed("a", "/p", 0), packed("a", "/p", 1)})),
              HasSubstr("ID for packed data blob 1 of node 'f' ("));
  EXPECT_THAT(refused(file("f", {standalone("v", "/u1")})), HasSubstr("ID for unpacked data blob 0 of node 'f' ("));
  EXPECT_THAT(rows("SELECT * FROM trees"), IsEmpty());
  EXPECT_THAT(rows("SELECT * FROM tree_packed_blob_refs"), IsEmpty());
  EXPECT_THAT(rows("SELECT * FROM names"), IsEmpty());
  EXPECT_EQ(insertTree("", 20, {}).error().code(), -50);
}

TEST_F(TreeIndexTest, WhatWasDeletedIsNotReferredToAnyMore) {
  const auto blob = file("f", {packed("a", "/p", 0)});
  // Nothing is inserted with these references, so "a" stays unreferenced and the clean-up takes
  // it. The same lookup must fail afterwards: an answer remembered from here would be the id of a
  // deleted row.
  ASSERT_TRUE(db_->referencesOfTree(Tree({blob}), "STANDARD"));
  ASSERT_TRUE(db_->deleteUnreferencedPackedBlobs());
  EXPECT_EQ(db_->referencesOfTree(Tree({blob}), "STANDARD").error().code(), -50);
  // The same blob comes back at another offset, and a new reference must lead to the new row.
  ASSERT_TRUE(db_->insertPackedBlobLoc(packed("a", "/p", 40), pack_));
  ASSERT_TRUE(insertTree("t", 50, {file("f", {packed("a", "/p", 40)})}));
  EXPECT_THAT(rows("SELECT offset FROM packed_blobs, tree_packed_blob_refs WHERE id = referred_to_packed_blob_id"),
              ElementsAre("40"));
}

// Deduplication hands out the oldest copy, so a reference must hold that one and not the newest.
TEST_F(TreeIndexTest, AReferenceHoldsTheCopyThatIsUsed) {
  const auto referredTo = [&](const BlobLoc& blobLoc, const std::string& storageClass) {
    // The tree of the previous call has to go first. Inserted again at the same place it would
    // keep its old references, and the result would be that of the call before.
    execute("DELETE FROM trees; DELETE FROM tree_unpacked_blob_refs");
    auto references = db_->referencesOfTree(Tree({file("f", {blobLoc})}), storageClass).value();
    EXPECT_TRUE(db_->insertTree(packed("t", "/p", 20), pack_, std::move(references)));
    return rows("SELECT filename FROM unpacked_blobs b, tree_unpacked_blob_refs WHERE b.id = "
                "referred_to_unpacked_blob_id")
        .at(0);
  };
  EXPECT_EQ(referredTo(standalone("u", "/u1"), "STANDARD"), "u1");
  EXPECT_EQ(referredTo(standalone("u", "/u1"), "GLACIER"), "u1") << "the folder's class has changed since";
  EXPECT_EQ(referredTo(standalone("u", "/gone"), "STANDARD"), "u2") << "the newest";
  ASSERT_TRUE(db_->setValidForUnpackedBlobWithRelativePath(false, "/u1"));
  EXPECT_EQ(referredTo(standalone("u", "/u1"), "STANDARD"), "u1") << "which files may still name";

  // Neither the path nor the storage class matches in this case, so the identifier alone leads to
  // the copy.
  ASSERT_TRUE(db_->insertValidUnpackedBlobLoc(standalone("g", "glacier:v:1"), "GLACIER_VAULT", {}, {}, {}));
  EXPECT_EQ(referredTo(standalone("g", "glacier:v:2"), "STANDARD"), "glacier:v:1");
}

TEST_F(TreeIndexTest, TheSameTreeAtTheSamePlaceIsOneRow) {
  ASSERT_TRUE(insertTree("t", 20, {file("f", {packed("a", "/p", 0)})}));
  // Repeating an insert succeeds, but adds neither a second tree nor a second reference. The
  // "unused" in the row is kUnusedFolderUUID.
  ASSERT_TRUE(insertTree("t", 20, {file("f", {packed("a", "/p", 0)})}));
  EXPECT_THAT(rows("SELECT * FROM trees"), ElementsAre("1|1|t|20|10|unused|1"));
  EXPECT_THAT(rows("SELECT referring_tree_id FROM tree_packed_blob_refs"), ElementsAre("1"));
}

TEST_F(TreeIndexTest, AnInvalidTreeIsNotFoundForReuse) {
  const auto find = [&] { return db_->blobLocForNewestValidTreeWithBlobIdentifier("t").value(); };
  const auto tree = packed("t", "/p", 20);
  // With no row to mark yet, the call fails instead of silently doing nothing.
  EXPECT_EQ(db_->setValidForTreeWithBlobLoc(false, tree).error().code(), -2);
  ASSERT_TRUE(insertTree("t", 20, {}));
  EXPECT_EQ(find(), tree);
  // A rebuild adds a row of its own for the same place.
  ASSERT_TRUE(db_->inTransaction([&](Connection& db) { return insertTreeWithBlobLoc(db, tree, pack_, "F", {}); }));
  // Two rows now share this place, one with "unused" and one with "F". Both must become invalid in
  // this one call, or find() would return the other.
  ASSERT_TRUE(db_->setValidForTreeWithBlobLoc(false, tree));
  EXPECT_FALSE(find());
  EXPECT_TRUE(insertTree("parent", 30, {directory("sub", tree)})) << "but may still be referred to";
}

TEST_F(TreeIndexTest, ARecordRefersToItsRoot) {
  ASSERT_TRUE(insertTree("root", 20, {}));
  const auto ofDirectory = record(directory(".", packed("root", "/p", 20)).node);
  ASSERT_TRUE(db_->insertBackupRecord(ofDirectory, "md5:1"));
  // The second checksum is dropped: the row below still has md5:1.
  ASSERT_TRUE(db_->insertBackupRecord(ofDirectory, "md5:2")) << "it is there already";
  // A file as root has no tree, so the record refers to the blobs themselves, "a" with index 0 and
  // "u" with index 1.
  auto ofFile = record(file(".", {packed("a", "/p", 0), standalone("u", "/u1")}).node);
  ofFile.backupFolderUUID = "G";
  ASSERT_TRUE(db_->insertBackupRecord(ofFile, {}));

  EXPECT_THAT(rows("SELECT id, backup_folder_uuid, date_created, is_complete, item_checksum, unreadable, "
                   "contained_files_count, item_size FROM backup_records"),
              ElementsAre("1|F|1000|1|md5:1|0|0|0", "2|G|1000|1|-|0|1|7"));
  EXPECT_THAT(rows("SELECT * FROM backup_record_tree_refs"), ElementsAre("1|1"));
  EXPECT_THAT(rows("SELECT backup_record_id, name, blob_index, referred_to_packed_blob_id "
                   "FROM backup_record_packed_blob_refs, names WHERE id = name_id"),
              ElementsAre("2|.|0|1"));
  EXPECT_THAT(rows("SELECT backup_record_id, name, blob_index, referred_to_unpacked_blob_id "
                   "FROM backup_record_unpacked_blob_refs, names WHERE id = name_id"),
              ElementsAre("2|.|1|1"));
  EXPECT_EQ(db_->dbIdForBackupRecordWithRelativePath(ofFile.relativePath()).value(), 2);
  EXPECT_TRUE(db_->dbIdForBackupRecordWithRelativePath("/elsewhere").error().isNotFound());
}

TEST_F(TreeIndexTest, AnImportedRecordRefersToItsStoredTree) {
  // Without a node there is nothing to resolve references from, so the caller has to pass the
  // stored tree. The key set below doesn't replace it.
  auto imported = record(nullptr);
  EXPECT_EQ(db_->insertBackupRecord(imported, {}).error().code(), -1);
  imported.kiv5TreeBlobKey = {{"sha1", "x"}};
  EXPECT_EQ(db_->insertBackupRecord(imported, {}).error().code(), -1);
  const auto tree = packed("root", "/p", 20);
  EXPECT_FALSE(db_->insertBackupRecord(imported, {}, &tree)) << "it isn't there";
  ASSERT_TRUE(insertTree("root", 20, {}));
  ASSERT_TRUE(db_->insertBackupRecord(imported, {}, &tree));
  EXPECT_THAT(rows("SELECT * FROM backup_record_tree_refs"), ElementsAre("1|1"));
  // The counts come from the node, so they are null here, while the record of a directory above
  // has 0.
  EXPECT_THAT(rows("SELECT contained_files_count, item_size FROM backup_records"), ElementsAre("-|-"));
}

}  // namespace
}  // namespace kiv
