#include <fstream>
#include <future>

#include "backupset/index/TestIndex.h"
#include "core/sqlite/TestDisk.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class BackupSetDBTest : public TestIndex {
 protected:
  void damage() const { std::ofstream(BackupSetDB::dbPath(cacheDir_)) << std::string(10'000, 'x'); }
  bool marked() const { return BackupSetDB::recreatedAfterOpenErrorMarkerExists(cacheDir_); }
  bool found(BackupSetDB& db, const std::string& identifier) const {
    return db.blobLocForNewestValidPackedBlobWithBlobIdentifier(identifier, "STANDARD").value().has_value();
  }
};

TEST_F(BackupSetDBTest, RemembersThatItIsComplete) {
  EXPECT_FALSE(db_->isInitialized().value());
  ASSERT_TRUE(db_->setInitialized());
  db_.reset();
  db_ = open().value();
  EXPECT_TRUE(db_->isInitialized().value());
}

TEST_F(BackupSetDBTest, ReplacesADamagedFileAndSaysSo) {
  for (const bool isCutShort : {true, false}) {
    ASSERT_TRUE(db_->setInitialized());
    db_.reset();
    const std::string path = BackupSetDB::dbPath(cacheDir_);
    if (isCutShort)
      std::filesystem::resize_file(path, std::filesystem::file_size(path) - 100);
    else
      damage();
    db_ = open().value();
    EXPECT_TRUE(db_->recreatedAfterOpenError());
    EXPECT_TRUE(marked());
    EXPECT_FALSE(db_->isInitialized().value());
  }

  db_.reset();
  db_ = open().value();
  EXPECT_FALSE(db_->recreatedAfterOpenError());
  EXPECT_TRUE(marked());
  BackupSetDB::removeRecreatedAfterOpenErrorMarker(cacheDir_);
  EXPECT_FALSE(marked());
}

TEST_F(BackupSetDBTest, StartsAnewFromVersion1) {
  ASSERT_TRUE(db_->setInitialized());
  execute("UPDATE index_schema SET version = 1");
  db_.reset();
  db_ = open().value();
  EXPECT_FALSE(db_->isInitialized().value());
  EXPECT_FALSE(db_->recreatedAfterOpenError());
  EXPECT_FALSE(marked());
}

TEST_F(BackupSetDBTest, KeepsWhatAnEmptyFileWouldNotMend) {
  db_.reset();
  std::filesystem::remove_all(cacheDir_);
  std::filesystem::create_directories(cacheDir_ + "/backupset.db/in the way");
  EXPECT_FALSE(open());
  EXPECT_FALSE(marked());
  EXPECT_TRUE(std::filesystem::exists(cacheDir_ + "/backupset.db/in the way"));
}

TEST_F(BackupSetDBTest, AFileInUseIsNeverDeleted) {
  ASSERT_TRUE(db_->setInitialized());
  EXPECT_FALSE(BackupSetDB::deleteFiles(cacheDir_));
  execute("UPDATE index_schema SET version = 1");
  EXPECT_FALSE(open());
  execute("ALTER TABLE index_schema RENAME COLUMN version TO other");  // looks damaged
  EXPECT_FALSE(open());
  EXPECT_FALSE(marked());
  EXPECT_TRUE(db_->isInitialized().value());

  db_.reset();
  EXPECT_TRUE(BackupSetDB::deleteFiles(cacheDir_));
  EXPECT_TRUE(std::filesystem::is_empty(cacheDir_));
  EXPECT_TRUE(BackupSetDB::deleteFiles(cacheDir_));
}

TEST_F(BackupSetDBTest, ManyMayOpenANewFileAtOnce) {
  db_.reset();
  ASSERT_TRUE(BackupSetDB::deleteFiles(cacheDir_));
  std::vector<std::future<bool>> openings;
  for (int i = 0; i < 8; ++i)
    openings.push_back(std::async(std::launch::async, [&] {
      const auto db = open();
      return db && !(*db)->recreatedAfterOpenError() && (*db)->setInitialized();
    }));
  for (auto& opening : openings) EXPECT_TRUE(opening.get());
  db_ = open().value();
  EXPECT_THAT(rows("SELECT COUNT(*) FROM initialized"), ElementsAre("8"));
}

TEST_F(BackupSetDBTest, OpensWhileAnotherInstanceWrites) {
  const auto opened = db_->inTransaction([&](Connection&) -> Result<bool> {
    return std::async(std::launch::async, [&] { return open().value()->isInitialized(); }).get();
  });
  EXPECT_FALSE(opened.value());
}

// Blobs of a pack that is still in memory are found by this instance, and reach the file with the next transaction.
TEST_F(BackupSetDBTest, BlobsOfOpenPacksWait) {
  const auto other = open().value();
  const auto pack = db_->insertUncommittedPackFileWithRelativePath("/p/1.pack", false, "STANDARD").value();
  ASSERT_TRUE(db_->insertPackedBlobLoc(packed("a", "/p/1.pack", 0), pack));
  ASSERT_TRUE(db_->insertPackedBlobLoc(packed("b", "/p/1.pack", 10), pack));

  const auto entry = db_->blobLocForNewestValidPackedBlobWithBlobIdentifier("b", "STANDARD").value();
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->blobLoc, packed("b", "/p/1.pack", 10));
  EXPECT_FALSE(entry->packFileIsCommitted);
  EXPECT_FALSE(db_->blobLocForNewestValidPackedBlobWithBlobIdentifier("b", "GLACIER").value());
  EXPECT_FALSE(found(*other, "b"));

  // A failed commit takes nothing away from the waiting blobs.
  EXPECT_FALSE(db_->commitPackFileWithDbId(pack + 1, 20, {}, {}));
  EXPECT_TRUE(found(*db_, "a"));
  ASSERT_TRUE(db_->commitPackFileWithDbId(pack, 20, "md5:1", {}));
  ASSERT_TRUE(db_->makeDurable());
  const auto stored = other->blobLocForNewestValidPackedBlobWithBlobIdentifier("b", "STANDARD").value();
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->blobLoc, packed("b", "/p/1.pack", 10));
  EXPECT_TRUE(stored->packFileIsCommitted);
  EXPECT_THAT(rows("SELECT blob_identifier, offset FROM packed_blobs"), ElementsAre("a|0", "b|10"));

  EXPECT_FALSE(db_->insertPackedBlobLoc(packed("c", "/p/1.pack", 20), pack)) << "it is stored";
}

TEST_F(BackupSetDBTest, NotTooManyBlobsWait) {
  const auto pack = db_->insertUncommittedPackFileWithRelativePath("/p/1.pack", false, "STANDARD").value();
  for (int i = 0; i < 10'000; ++i)
    ASSERT_TRUE(db_->insertPackedBlobLoc(packed(std::to_string(i), "/p/1.pack", 10 * i), pack));
  const auto other = open().value();
  for (int i = 0; i < 100 && !found(*other, "9000"); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_TRUE(found(*other, "9000"));
  for (int i = 0; i < 10'000; ++i) ASSERT_TRUE(found(*db_, std::to_string(i)));
}

TEST_F(BackupSetDBTest, BlobsComeWhileOthersAreWritten) {
  const auto pack = db_->insertUncommittedPackFileWithRelativePath("/p/1.pack", false, "STANDARD").value();
  std::jthread writer([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) EXPECT_TRUE(db_->isInitialized().has_value());
  });
  for (int i = 0; i < 2'000; ++i) {
    ASSERT_TRUE(db_->insertPackedBlobLoc(packed(std::to_string(i), "/p/1.pack", 10 * i), pack));
    for (const int known : {i, i / 2})
      ASSERT_TRUE(db_->blobLocForNewestValidPackedBlobWithBlobIdentifier(std::to_string(known), "STANDARD").value());
  }
}

// If an object were written first, a kill could leave it without its pack, and another pack would get that row id.
TEST_F(BackupSetDBTest, NoObjectIsWrittenBeforeItsPack) {
  const auto other = open().value();
  const auto addPack = [&](const std::string& path) {
    const auto pack = db_->insertUncommittedPackFileWithRelativePath(path, false, "STANDARD").value();
    EXPECT_TRUE(db_->insertPackedBlobLoc(packed(path, path, 0), pack));
    return pack;
  };
  ASSERT_TRUE(db_->packFileWillBeStored(addPack("/p/1.pack")));
  std::future<Result<bool>> writing;
  ASSERT_TRUE(other->inTransaction([&](Connection&) -> Result<> {
    writing = std::async(std::launch::async, [&] { return db_->isInitialized(); });
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // the writer waits now for this transaction
    addPack("/p/2.pack");
    return {};
  }));
  ASSERT_TRUE(writing.get().has_value());
  EXPECT_THAT(rowsOf(cacheDir_, "SELECT blob_identifier, p.id IS NULL FROM packed_blobs b LEFT JOIN pack_files p "
                                "ON p.id = pack_file_id"),
              ElementsAre("/p/1.pack|0"));
}

TEST_F(BackupSetDBTest, EndsAlthoughItCanNotWrite) {
  const auto pack = db_->insertUncommittedPackFileWithRelativePath("/p/1.pack", false, "STANDARD").value();
  rowsOf(cacheDir_, "ALTER TABLE pack_files RENAME TO other");  // as damage does
  ASSERT_TRUE(db_->insertPackedBlobLoc(packed("a", "/p/1.pack", 0), pack));
  EXPECT_FALSE(db_->isInitialized().has_value());
  ASSERT_TRUE(db_->insertPackedBlobLoc(packed("b", "/p/1.pack", 10), pack));
  db_.reset();
}

// The operating system tells of a failed write once, and then takes the lost data for written.
TEST_F(BackupSetDBTest, RemembersThatTheDiskFailed) {
  ASSERT_TRUE(db_->makeDurable());
  diskFails = true;
  EXPECT_FALSE(db_->makeDurable());
  diskFails = false;
  EXPECT_FALSE(db_->makeDurable());
  db_ = nullptr;
  db_ = open().value();
  EXPECT_TRUE(db_->makeDurable());
}

// The next step at the storage location relies on some changes. Waiting for the disk after all others, too, would hold
// up a first backup.
TEST_F(BackupSetDBTest, WhatStorageReliesOnSurvivesAPowerCut) {
  db_.reset();
  survivors = directory_ + "/survivors";
  std::filesystem::copy(cacheDir_, survivors);
  db_ = open().value();
  const auto survives = [&](const Result<>& changed, const std::string& sql) {
    EXPECT_TRUE(changed);
    const auto copy = directory_ + "/copy";
    std::filesystem::remove_all(copy);
    std::filesystem::copy(survivors, copy);
    return !rowsOf(copy, sql).empty();
  };

  const auto pack = db_->insertUncommittedPackFileWithRelativePath("/p/1.pack", false, "STANDARD").value();
  BackupRecord record{.backupFolderUUID = "F", .backupPlanUUID = "P", .creationDate = Date()};
  record.storageClass = "STANDARD";
  record.node = std::make_shared<Node>();
  ASSERT_TRUE(db_->packFileWillBeStored(pack));
  const int before = syncs;
  ASSERT_TRUE(db_->insertPackedBlobLoc(packed("a", "/p/1.pack", 0), pack));
  ASSERT_TRUE(db_->insertTree(packed("t", "/p/1.pack", 10), pack, {}));
  ASSERT_TRUE(db_->insertValidUnpackedBlobLoc(standalone("u", "/u"), "STANDARD", {}, {}, {}));
  EXPECT_EQ(syncs, before);

  ASSERT_TRUE(db_->commitPackFileWithDbId(pack, 20, {}, {}));
  EXPECT_TRUE(survives(db_->makeDurable(),
                       "SELECT 1 FROM pack_files, packed_blobs, trees, unpacked_blobs WHERE committed = 1"));
  EXPECT_TRUE(survives(db_->insertBackupRecord(record, {}), "SELECT 1 FROM backup_records"));
  EXPECT_TRUE(survives(db_->setValidForUnpackedBlobWithRelativePath(false, "/u"),
                       "SELECT 1 FROM unpacked_blobs WHERE valid = 0"));
  EXPECT_FALSE(
      survives(db_->deleteBackupRecordWithRelativePath(record.relativePath()), "SELECT 1 FROM backup_records"));
  EXPECT_TRUE(survives(db_->setInitialized(), "SELECT 1 FROM initialized"));
  ASSERT_TRUE(db_->deleteTreesWithBlobLocs({packed("t", "/p/1.pack", 10)}));
  ASSERT_TRUE(db_->deleteUnreferencedPackedBlobs());
  EXPECT_EQ(db_->unreferencedPackFilesWithIncludeUnknown(false).value().size(), 1U);
  EXPECT_FALSE(survives({}, "SELECT 1 FROM packed_blobs UNION SELECT 1 FROM trees"));
  survivors.clear();
}

}  // namespace
}  // namespace kiv
