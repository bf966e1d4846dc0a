/*
 * Builds an index of version 5 backups and checks that it leads to the content of the source
 * files, that wrong pack indexes are replaced, and that a lost or damaged pack costs only what was
 * in it. A test makes a set with backUpAndMigrate(), and load() then fills the database from the
 * set's records and trees. The helpers for searching and reading use the decryptor and index that
 * load() leaves in the fixture, so they work only after it. Search results arrive through the
 * delegate method that the fixture itself implements.
 */
#include <gmock/gmock.h>

#include "TestKiv5Set.h"
#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BlobIndex.h"
#include "backupset/index/Removal.h"
#include "backupset/index/Search.h"
#include "backupset/loader/BackupSetDBLoader.h"
#include "backupset/loader/Kiv5TreeSource.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// Sets that a plan has taken over: their records only name trees of version 5.
class Kiv5Index : public Kiv5Set, private BackupSetDBSearchDelegate {
 protected:
  // Adds a backup, as if it had been there when the set was taken over.
  Json backUpAndMigrate(const std::string& options) {
    const Json made = backUp(options + " --migrated whole");
    Json folders = BackupSetPaths(computer_).newBackupFolders();
    // Both directories are listed because the options of a backup decide where its objects go, for
    // instance into objects2/1.
    for (const char* name : {"objects", "objects2"})
      folders["standardObjectDirs"].push_back(fmt::format("/{}/{}", computer_, name));
    folders["s3GlacierObjectDirs"].push_back(fmt::format("/glacier/{}/objects", computer_));
    std::ofstream(location_.string() + BackupSetPaths(computer_).backupFoldersJSON()) << json::write(folders);
    return made;
  }

  Result<> load(OpDelegate* opDelegate = nullptr) {
    // The readers below get a plain pointer to the decryptor, so it must be in place before they
    // are made.
    decryptor_ = Decryptor::create(std::make_shared<const KeySet>(keySet())).value();
    const BackupRecordReader records(slfs_, computer_, decryptor_.get());
    BlobLocReader blobs(slfs_, computer_, decryptor_.get());
    // Closes the old database first. The assignment alone would open the directory a second time
    // while the first one is still open. Nothing is deleted, so a second load starts with what an
    // interrupted one has stored.
    index_.reset();
    index_ = BackupSetDB::open(directory_ / "index", "folder").value();
    BackupSetDBLoader loader(slfs_, computer_, *index_, records, blobs,
                             std::make_unique<Kiv5TreeSource>(slfs_, storageLocation_, keySet(), manager_));
    auto result = loader.loadWithDelegate(nullptr, opDelegate);
    // The counts are copied even if loading failed, because the loader ends with this method.
    loaded_ = loader.countOfLoadedBackupRecords();
    unreadable_ = loader.countOfUnreadableBackupRecords();
    return result;
  }

  // Where a search finds files of this name.
  std::vector<std::string> search(const std::string& name) {
    found_.clear();
    const BackupRecordReader records(slfs_, computer_, decryptor_.get());
    const auto read = [&](const std::string& path) { return records.backupRecordWithRelativePath(path, nullptr); };
    EXPECT_TRUE(searchFor(*index_, name, read, 7, *this));
    return found_;
  }

  // The content of a file, read at the places that the index knows.
  std::string indexedContent(const std::vector<BlobKey>& keys) {
    std::string content;
    BlobLocReader reader(slfs_, computer_, decryptor_.get());
    for (const BlobKey& key : keys) {
      std::optional<BlobLoc> loc;
      for (const char* storageClass : {"STANDARD", "GLACIER", "GLACIER_VAULT"}) {
        // A packed place replaces one found for an earlier storage class, while a blob that is a
        // file by itself is taken only if nothing has been found so far.
        if (const auto packed =
                index_->blobLocForNewestValidPackedBlobWithBlobIdentifier(key.sha1, storageClass).value())
          loc = packed->blobLoc;
        const auto alone = index_->inDatabase([&](Connection& db) {
          return selectDbIdForNewestValidUnpackedBlobWithBlobIdentifier(db, key.sha1, storageClass);
        });
        if (!loc && alone) loc = alone->blobLoc;
      }
      EXPECT_TRUE(loc) << key.description();
      if (!loc) continue;
      // Archived blobs can't be read through the storage location, so the test set supplies their
      // content.
      if (loc->relativePath->starts_with("glacier:")) {
        content += archivedBlob(*loc);
        continue;
      }
      const auto blob = reader.readBlob(*loc, buffers_, nullptr, nullptr);
      EXPECT_TRUE(blob) << blob.error().description();
      content += textOf(blob.value());
    }
    return content;
  }

  // Removes the files that clean-up would remove.
  void removeUnreferencedFiles() {
    // If this assertion fails, it leaves only this helper, and the calling test goes on.
    ASSERT_TRUE(index_->deleteUnreferencedPackedBlobs());
    for (const bool arePacks : {true, false}) {
      const auto files = arePacks ? index_->unreferencedPackFilesWithIncludeUnknown(true)
                                  : index_->unreferencedUnpackedBlobsWithIncludeUnknown(true);
      // The paths begin with a slash, so they are appended as text. The / operator of fs::path
      // would take them as absolute and drop the location.
      for (const auto& file : *files) fs::remove(location_.string() + file.relativePath);
    }
  }

  std::unique_ptr<Decryptor> decryptor_;
  std::unique_ptr<BackupSetDB> index_;
  uint64_t loaded_ = 0, unreadable_ = 0;

 private:
  Result<> backupSetDBSearchResultFound(SearchResult result) override {
    found_.push_back(std::move(result.relativePath));
    return {};
  }
  std::vector<std::string> found_;
};

class Kiv5Indexes : public Kiv5Index, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(, Kiv5Indexes,
                         testing::Values("--packs twice,texts --objects objects2/1", "--keys 1 --packed 1000",
                                         "--type 2 --packed 1000", "--type 3 --packed 1000"));

// The second backup differs from the first by one file. That is why "small" and "directory" are
// found twice, but "new" only once.
TEST_P(Kiv5Indexes, HasAllThatRecordsNeed) {
  backUp(GetParam());
  write("directory/new", content("new"));
  const Json made = backUpAndMigrate(GetParam());
  ASSERT_EQ(files(*open(made)), sourceFiles());

  // The first load is interrupted and has to say so with code -7. The next one works on the same
  // database and must still arrive at both records.
  StopAfter soon(30);
  EXPECT_EQ(load(&soon).error().code(), -7);
  const auto loaded = load();
  ASSERT_TRUE(loaded) << loaded.error().description();
  EXPECT_EQ(loaded_, 2);
  EXPECT_EQ(unreadable_, 0);
  EXPECT_THAT(search("small"), ElementsAre("/small", "/small"));
  EXPECT_THAT(search("new"), ElementsAre("/directory/new"));
  EXPECT_THAT(search("directory"), SizeIs(2));
  // Clean-up comes before reading: content that can still be read afterwards shows that the index
  // marked nothing as unreferenced that a record needs.
  removeUnreferencedFiles();
  for (const auto& [path, content] : sourceFiles()) EXPECT_EQ(indexedContent(keys_[path]), content) << path;
}

TEST_F(Kiv5Index, WrongIndexesAreMadeAnew) {
  const Json made = backUpAndMigrate("--packs noindex");
  ASSERT_EQ(files(*open(made)), sourceFiles());
  std::map<std::string, Bytes> indexes;
  for (const auto& entry : fs::recursive_directory_iterator(location_))
    if (entry.path().extension() == ".index2") indexes[entry.path()] = contentsOfFile(entry.path()).value();
  // Without this check, the loops below could pass without having looked at a single index.
  ASSERT_THAT(indexes, SizeIs(2));
  const auto makeWrong = [&] {
    for (const auto& [path, file] : indexes) {
      PackIndex index = PackIndex::parse("", file, false).value();
      // An object at offset 100 is now listed at 104, so reading there gives the wrong bytes
      // although the index itself can be parsed.
      for (auto& entry : index.entries) entry.offset += 4;  // as if the pack began with a longer count
      std::ofstream(path) << textOf(index.file());
    }
  };
  makeWrong();
  // Without the copies on this computer, the wrong indexes in the storage location have to be
  // read.
  fs::remove_all(fs::path(KivAgentConstants::shared().applicationSupportDir) / "cache.noindex");
  EXPECT_EQ(files(*open(made)), sourceFiles());
  // Reading the files is not enough: the index in the storage location must be written again, byte
  // for byte as it was.
  for (const auto& [path, file] : indexes) EXPECT_EQ(contentsOfFile(path).value(), file);
}

TEST_F(Kiv5Index, LostPacksCostNoMoreThanTheirTrees) {
  const Json first = backUp("--packs noindex");
  write("small", content("new"));
  const Json second = backUpAndMigrate("--packs noindex");
  // Finds the pack file with the root tree of a backup, by way of the tree key in its commit.
  const auto packOfRoot = [&](const Json& made) {
    const auto loc = open(made)->treeBlobLoc(BlobKey::fromJSON(made["commits"][0]["treeBlobKey"])).value();
    return fs::path(location_.string() + *loc.relativePath);
  };
  const fs::path pack = packOfRoot(first);
  // If both root trees were in one pack, damaging it would hit the second backup too, and the
  // counts below would mean nothing.
  ASSERT_NE(pack, packOfRoot(second));

  // The pack is damaged: nobody knows what was in it, and clean-up must wait.
  const Bytes whole = contentsOfFile(pack).value();
  fs::remove_all(fs::path(KivAgentConstants::shared().applicationSupportDir) / "cache.noindex");
  fs::resize_file(pack, 20);
  ASSERT_TRUE(load());
  // Each of the two records is counted once, as loaded or as unreadable.
  EXPECT_EQ(loaded_ + unreadable_, 2);
  EXPECT_GE(unreadable_, 1);

  // A pack that is gone is a final loss, unlike a damaged one. Both records count as loaded, and
  // the search finds only the file of the second backup.
  fs::remove(pack);
  ASSERT_TRUE(load());
  EXPECT_EQ(loaded_, 2);
  EXPECT_THAT(search("small"), ElementsAre("/small"));

  // With the pack back in its place, the next load into the same database must find the first
  // backup's file again. The loss must not have been remembered for good.
  std::ofstream(pack) << textOf(whole);
  ASSERT_TRUE(load());
  EXPECT_EQ(loaded_, 2);
  EXPECT_THAT(search("small"), ElementsAre("/small", "/small"));
}

}  // namespace
}  // namespace kiv
