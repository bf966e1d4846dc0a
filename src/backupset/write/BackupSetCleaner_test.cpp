/*
 * Puts blobs, trees and records into an in-memory set, deletes records, runs the cleaner and
 * compares the files and index rows that are left. The fixture's writer, cleaner and index share
 * one storage location, whose hooks let a test refuse a change or a read. Storage and index can be
 * altered separately, so that a test can make them disagree. Most expectations rest on a chain: a
 * record reaches its trees, these reach blobs, and a pack stays as long as something in it is
 * needed.
 */
#include "backupset/write/BackupSetCleaner.h"

#include <fstream>

#include "backupset/index/BlobIndex.h"
#include "backupset/index/Removal.h"
#include "backupset/read/CachedFile.h"
#include "backupset/write/TestWriter.h"

namespace kiv {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class BackupSetCleanerTest : public BackupSetWriterTest {
 protected:
  BackupSetCleanerTest() { startCleaner(); }

  // Begins with a new cleaner, as the next job does.
  void startCleaner(std::optional<int64_t> objectLockDays = {}) {
    // emplace destroys the previous cleaner first, so nothing it remembered carries over; index
    // and storage stay as they are.
    cleaner_.emplace(slfs_, BackupPlan{.planUUID = uuid_, .objectLockDays = objectLockDays}, decryptor_.get(), *db_);
  }
  using UnknownObjects = BackupSetCleaner::UnknownObjects;
  // A result has three outcomes: true when the removal ran, false when it was skipped, and an
  // error. The messages pile up in lines_ until a test clears them.
  Result<bool> clean(UnknownObjects unknownObjects = UnknownObjects::stay) {
    return cleaner_->deleteUnreferencedData(
        unknownObjects, [&](const std::string& line) { lines_.push_back(line); }, nullptr, 0);
  }
  size_t count(const std::string& table) const { return rows("SELECT 1 FROM " + table).size(); }
  // Puts a record of a folder with a file in a folder. All these records share one blob.
  BackupRecord putRecord(int number) {
    // The number makes the second blob unique, and through it both trees. Records 1 and 2 thus
    // come to three blobs ("shared", "1", "2") and four trees.
    const auto shared = put("shared").value().blobLoc, own = put(std::to_string(number)).value().blobLoc;
    const auto inner = putTree("file", {.dataBlobLocs = {shared, own}});
    const BackupRecord result = record(putTree("folder", {.treeBlobLoc = inner}), number);
    EXPECT_TRUE(writer_->putBackupRecord(result, {}));
    return result;
  }
  static Result<> refuse(std::string_view domain, int64_t code, ErrorInfo info = {}) {
    info[std::string(kDescriptionKey)] = "refused";
    return fail(Error(domain, code, std::move(info)));
  }
  // Only the rows go. The record files stay in storage, where a cleaner can find them again.
  void loseRecords() const { execute("DELETE FROM backup_records; DELETE FROM backup_record_tree_refs"); }
  // The hook copies the refusal, so a temporary may be passed. It replaces any earlier hook, and
  // changes other than "remove" go through.
  void refuseRemoval(const Result<>& refusal) {
    fs_->beforeChange = [=](std::string_view change, auto&) { return change == "remove" ? refusal : Result<>(); };
  }
  std::vector<std::string> lines_;
  std::optional<BackupSetCleaner> cleaner_;
  const Result<> s3Refusal_ = refuse("S3ServiceErrorDomain", -51002, {{"HTTPStatusCode", int64_t{403}}});
};

TEST_F(BackupSetCleanerTest, RemovesWhatNoRecordReaches) {
  const auto first = putRecord(1), second = putRecord(2);
  // An object of this size is stored standalone and gets a row in unpacked_blobs instead of a
  // place in a pack.
  ASSERT_TRUE(put(Bytes(20'000'001, 7)));  // in no record
  ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(first.relativePath(), nullptr).has_value());
  ASSERT_EQ(clean(), true);
  EXPECT_THAT(lines_, ElementsAre("Removing unreferenced data: removed 2 unreferenced folder listings",
                                  "Removing unreferenced data: deleting 1 unreferenced pack file(s)"));
  // Of three blobs only "1" has lost its last reference; "shared" is still reached through the
  // second record.
  EXPECT_EQ(count("packed_blobs"), 2);
  EXPECT_THAT(files(), SizeIs(4)) << "two packs of blobs, one of trees, one record";
  // Not being uploaded again shows that the index still knows the blob, and reading it shows that
  // its pack is really there.
  for (const std::string text : {"shared", "2"}) {
    const auto left = put(text).value();
    EXPECT_FALSE(left.uploaded);
    EXPECT_EQ(read(left.blobLoc), text);
  }

  ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(second.relativePath(), nullptr).has_value());
  ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(second.relativePath(), nullptr).has_value())
      << "gone already";
  ASSERT_EQ(clean(), true);
  EXPECT_THAT(files(), IsEmpty());
  EXPECT_EQ(count("pack_files"), 0);
  EXPECT_EQ(count("unpacked_blobs"), 0);
}

TEST_F(BackupSetCleanerTest, LeavesOnlyWhatLiesWhereTheDiskIsDamaged) {
  for (const int number : {1, 2, 3}) {
    const auto record = putRecord(number);
    ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(record.relativePath(), nullptr).has_value());
  }
  // The directory of the first file stands for the damaged part of the disk. Everything in it
  // fails with EIO, for reads and changes alike.
  const std::string damaged = stringByDeletingLastPathComponent(files().front());
  fs_->beforeChange = fs_->beforeRead = [&](std::string_view, const std::string& path) -> Result<> {
    return path.starts_with(damaged) ? fail(posixError(EIO, path)) : Result<>();
  };
  // An EIO on single files doesn't end the removal, unlike the refusal in TriesAgainWhatFailed,
  // which makes the whole call fail.
  EXPECT_EQ(clean(), true);
  EXPECT_THAT(files(), Each(testing::StartsWith(damaged)));
  // Each also holds for an empty list, so this makes sure that something was left at all.
  EXPECT_THAT(files(), testing::Not(IsEmpty()));
}

TEST_F(BackupSetCleanerTest, LooksForUnreferencedDataOnlyAfterChanges) {
  const auto first = putRecord(1), second = putRecord(2);
  ASSERT_EQ(clean(), true);
  execute("DELETE FROM tree_packed_blob_refs");  // a change that the index doesn't notice
  ASSERT_EQ(clean(), true);
  // With the references gone, a search would have found all three blobs unreferenced. That they
  // are still there proves that no search took place.
  EXPECT_EQ(count("packed_blobs"), 3);
  // Deleting a record counts as a change. The search now runs on the emptied table, so even the
  // blobs of the second record go.
  ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(first.relativePath(), nullptr).has_value());
  ASSERT_EQ(clean(), true);
  EXPECT_EQ(count("packed_blobs"), 0);
  // Adding a blob counts as a change, too.
  ASSERT_TRUE(put("in no record"));
  ASSERT_EQ(clean(), true);
  EXPECT_EQ(count("packed_blobs"), 0);
}

// Each hour, a folder with many messages gets a new one, and a new folder is added.
TEST_F(BackupSetCleanerTest, KeepsNoOldListingsOfALargeFolder) {
  std::vector<Tree::Child> messages, folders;
  uint64_t listingLength = 0;
  std::optional<BackupRecord> last;
  for (int hour = 0; hour < 24; ++hour) {
    // The first hour fills the list up to 5000 messages. After that the body runs once an hour, so
    // the last listing has 5023.
    do messages.push_back({std::to_string(messages.size()), std::make_shared<const Node>()});
    while (messages.size() < 5000);
    const BlobLoc listing = writer_->putTree(Tree(messages), "A", buffers_, {}).value();
    listingLength = listing.length;
    // Later records still need each of these small trees. If one shared a pack with the big
    // listing of its hour, it would keep that outdated listing in storage.
    folders.push_back({std::to_string(hour),
                       std::make_shared<const Node>(Node{.treeBlobLoc = putTree(fmt::format("file {}", hour), {})})});
    auto all = folders;
    all.push_back({"messages", std::make_shared<const Node>(Node{.treeBlobLoc = listing})});
    const auto next = record(writer_->putTree(Tree(all), "A", buffers_, {}).value(), hour);
    ASSERT_TRUE(writer_->putBackupRecord(next, {}));
    // The old record goes only after the new one is stored, so there is one record left at each
    // cleaning.
    if (last) {
      ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(last->relativePath(), nullptr).has_value());
    }
    ASSERT_EQ(clean(), true);
    last = next;
  }
  uint64_t stored = 0;
  for (const auto& [path, contents] : fs_->files)
    if (path.starts_with(at("treepacks/"))) stored += contents.size();
  // 24 listings of nearly the same size were written. Without the removal of old ones, the tree
  // packs would hold about 24 times this length.
  EXPECT_LT(stored, 4 * listingLength);
}

TEST_F(BackupSetCleanerTest, SparesTheDataOfRecordsThatTheIndexLacks) {
  putRecord(1);
  const auto before = files();
  loseRecords();  // the power went between the record's upload and its row
  startCleaner();
  ASSERT_EQ(clean(), true);
  EXPECT_EQ(files(), before);
  // The cleaner has read the record from storage and put its row back, which is why its data
  // counted as needed.
  EXPECT_EQ(count("backup_records"), 1);
  EXPECT_THAT(lines_, IsEmpty());

  // Nobody knows what the records in these two cases need, so everything stays.
  ASSERT_TRUE(put("unreferenced"));
  for (int reason : {1, 2}) {
    // Without its trees the index can't take the record back, since a record that names an unknown
    // tree is refused.
    if (reason == 1) loseRecords(), execute("DELETE FROM trees");
    if (reason == 2)
      execute("INSERT INTO backup_records (backup_folder_uuid, relative_path, date_created, is_complete, unreadable) "
              "VALUES ('A', '/x', 1, 1, 1)");
    startCleaner();
    lines_.clear();
    // This is false and not an error: the job can go on, but nothing was removed.
    EXPECT_EQ(clean(), false);
    EXPECT_EQ(files(), before);
    EXPECT_THAT(lines_, ElementsAre(HasSubstr("skipped"))) << reason;
  }
}

TEST_F(BackupSetCleanerTest, ARecordThatCannotBeReadEndsTheRemoval) {
  const auto record = putRecord(1);
  loseRecords();
  fs_->files[record.relativePath()].resize(10);
  // A copy in the cache would still be whole and could hide the damage.
  CachedFile(slfs_, uuid_, record.relativePath()).removeCachedFile();
  startCleaner();
  // Unlike a row marked unreadable, which only skips the removal, a record file that fails to be
  // read now is an error.
  EXPECT_FALSE(clean().has_value());
  EXPECT_EQ(count("trees"), 2);
}

TEST_F(BackupSetCleanerTest, RemovesNothingByADamagedIndex) {
  const auto first = putRecord(1);
  putRecord(2);
  ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(first.relativePath(), nullptr).has_value());
  const auto before = files();
  const int64_t page = std::stoll(rows("SELECT rootpage FROM sqlite_master WHERE name = 'tree_tree_refs'")[0]);
  // Cleaner and writer use the index, so they go first. The database must be closed before its
  // file is changed, or its cached pages could hide the damage.
  cleaner_.reset();
  writer_.reset();
  db_.reset();
  {
    std::fstream index(BackupSetDB::dbPath(cacheDir_), std::ios::in | std::ios::out | std::ios::binary);
    // SQLite counts pages from 1, so page N ends at byte N * 4096. For page 5 this zeroes bytes
    // 20380 to 20479, the end of the page, where SQLite puts the first rows.
    index.seekp(page * 4096 - 100);
    index << std::string(100, '\0');
  }

  // Opening succeeds in spite of the damage, which shows only when the page is read.
  db_ = open().value();
  startCleaner();
  const auto cleaned = clean();
  ASSERT_FALSE(cleaned.has_value());
  // The error must come through. If unreadable references passed for missing ones, trees that the
  // second record needs would look unreferenced.
  EXPECT_TRUE(cleaned.error().isErrorWithDomain(kSQLiteErrorDomain, SQLITE_CORRUPT)) << cleaned.error().description();
  EXPECT_EQ(files(), before);
}

TEST_F(BackupSetCleanerTest, KeepsWhatIsLocked) {
  const auto record = putRecord(1), deleted = putRecord(2);
  ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(deleted.relativePath(), nullptr).has_value());
  refuseRemoval(s3Refusal_);
  EXPECT_EQ(cleaner_->deleteBackupRecordWithRelativePath(record.relativePath(), nullptr).error().description(),
            "Unable to remove backup record " + record.relativePath() + ": refused")
      << "there are no locks";
  startCleaner(30);
  // With object lock in the plan, the same refusal counts as a lock and no longer as a failure.
  // The record's row stays, so that its trees and blobs remain referenced.
  EXPECT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(record.relativePath(), nullptr).has_value());
  EXPECT_EQ(count("backup_records"), 1) << "its data must stay too";

  const Bytes large(20'000'001, 7);
  ASSERT_TRUE(put(large));
  const size_t packs = count("pack_files");
  ASSERT_EQ(clean(), true);
  EXPECT_THAT(rows("SELECT valid FROM unpacked_blobs"), ElementsAre("1"));
  EXPECT_EQ(count("pack_files"), packs);
  // The locked object is still valid in the index, so the same content is reused and not stored
  // twice.
  EXPECT_FALSE(put(large).value().uploaded);

  // The first "until" has no date after it, so the search must go on to the second. That date is
  // 2524608000 (start of 2050) + 86400 + 11045.5 = 2524705445.5 seconds since 1970.
  const std::string text = "retained until then, until 2050-01-02T03:04:05.5Z.";
  refuseRemoval(refuse("GoogleCloudStorageErrorDomain", -12, {{"errorMessage", text}}));
  ASSERT_TRUE(put("new"));  // without a change, the cleaner tries again only a day later
  ASSERT_EQ(clean(), true);
  EXPECT_THAT(rows("SELECT valid, locked_until FROM unpacked_blobs"), ElementsAre("1|2524705445.5"));
  EXPECT_THAT(rows("SELECT locked_until FROM pack_files WHERE locked_until IS NOT NULL"), Each("2524705445.5"));
}

TEST_F(BackupSetCleanerTest, SparesUnknownFilesThatMayBelongToAnUnlistedRecord) {
  putRecord(1);
  const std::string old = at("treepacks/AB/old.pack"), young = at("blobpacks/AB/new.pack"),
                    earlier = at("packsets/F-trees/1.pack"), standalone = at("standardobjects/AB/CD");
  ASSERT_TRUE(db_->inTransaction([&](Connection& db) -> Result<> {
    for (const auto& path : {old, young, earlier})
      TRY(insertCommittedPackFileWithRelativePath(db, path, false, "STANDARD", 10, {}, {}, {}));
    TRY(insertValidUnpackedBlobWithBlobIdentifier(db, "ABCD", standalone, "STANDARD", 10, {}));
    return markUnreferencedPackFilesAsUnknown(db);
  }));
  const auto before = files();
  for (const auto& path : {old, young, earlier, standalone}) fs_->files[path] = Bytes(10, 1);
  // Only this file gets a recent date. A file this new may belong to a record that isn't listed
  // yet.
  fs_->dates[young] = now() - std::chrono::minutes(2);
  const auto left = [&](UnknownObjects unknownObjects) {
    EXPECT_TRUE(clean(unknownObjects).has_value());
    auto left = files();
    // Files of the first record are left out, so that only the four added ones are compared.
    std::erase_if(left, [&](const auto& path) { return std::ranges::find(before, path) != before.end(); });
    return left;
  };
  EXPECT_THAT(left(UnknownObjects::stay), SizeIs(4));
  // Each call works on what the one before has left. Here the files in treepacks and
  // standardobjects go, while the one in packsets needs the wider mode below.
  EXPECT_THAT(left(UnknownObjects::ofThisVersionGo), ElementsAre(young, earlier));
  EXPECT_THAT(left(UnknownObjects::go), ElementsAre(young));
  // Without its recent date the last file is no longer spared, so its age alone had kept it.
  fs_->dates.clear();
  EXPECT_THAT(left(UnknownObjects::go), IsEmpty());
}

// Somebody can change the set's unencrypted files, its records among them, so that they name files of another set.
TEST_F(BackupSetCleanerTest, RemovesNothingOfAnotherSet) {
  BackupRecord record = putRecord(1);
  record.backupPlanUUID = "ANOTHER";
  // The last two differ only in the set's name: one belongs to uuid_, the other to a set whose
  // name begins with the same text. A comparison must therefore take in the whole directory name.
  const std::string pack = "/ANOTHER/blobpacks/AB/1.pack", standalone = "/ANOTHER/standardobjects/AB/CD",
                    shared = "/glacier" + at("objects/1"), own = "/glacier/" + uuid_ + "-glacier/objects/2";
  ASSERT_TRUE(db_->inTransaction([&](Connection& db) -> Result<> {
    TRY(insertCommittedPackFileWithRelativePath(db, pack, false, "STANDARD", 10, {}, {}, {}));
    for (const auto& path : {standalone, shared, own})
      TRY(insertValidUnpackedBlobWithBlobIdentifier(db, path, path, "STANDARD", 10, {}));
    return {};
  }));
  ASSERT_TRUE(db_->insertBackupRecord(record, {}));
  for (const auto& path : {pack, standalone, shared, own, record.relativePath()}) fs_->files[path] = Bytes(10, 1);
  // A false value, not an error: the record is passed over and its file stays.
  EXPECT_EQ(cleaner_->deleteBackupRecordWithRelativePath(record.relativePath(), nullptr), false);
  const auto before = fs_->files;

  const auto cleanAs = [&](const std::string& set) {
    fs_->files[fmt::format("/{}/backupfolders.json", set)] = {'{', '}'};
    cleaner_.emplace(slfs_, BackupPlan{.planUUID = set}, decryptor_.get(), *db_);
    EXPECT_EQ(clean(UnknownObjects::go), true);
  };
  cleanAs(uuid_ + "-glacier");
  // The snapshot also holds the packs and the record of uuid_, so this shows that cleaning one set
  // leaves the other's files alone.
  for (const auto& [path, contents] : before) EXPECT_EQ(fs_->files.contains(path), path != own) << path;
  cleanAs(uuid_);
  EXPECT_FALSE(fs_->files.contains(shared));
  for (const auto& path : {pack, standalone, record.relativePath()}) EXPECT_TRUE(fs_->files.contains(path)) << path;
}

TEST_F(BackupSetCleanerTest, TriesAgainWhatFailed) {
  const auto record = putRecord(1);
  ASSERT_TRUE(put(Bytes(20'000'001, 7)));
  ASSERT_TRUE(cleaner_->deleteBackupRecordWithRelativePath(record.relativePath(), nullptr).has_value());
  refuseRemoval(refuse("Test", 1));
  EXPECT_FALSE(clean().has_value());
  // One pack of blobs and one of trees. Their rows must outlive the failure, or nobody would know
  // of the files any more.
  EXPECT_EQ(count("pack_files"), 2);
  refuseRemoval(refuse("Test", -2));  // somebody else has removed them
  // Nothing has changed since the failed call, yet the removal runs again. A failure must not
  // count as a finished search.
  EXPECT_EQ(clean(), true);
  EXPECT_EQ(count("pack_files"), 0);
  EXPECT_EQ(count("unpacked_blobs"), 0);
}

TEST_F(BackupSetCleanerTest, RemovesAFolderWithoutRecords) {
  const auto record = putRecord(1);
  const std::string info = at("backupfolders/A/backupfolder.json");
  const auto removeFolder = [&] { return cleaner_->deleteBackupFolderIfEmpty("A", nullptr); };
  fs_->files[info];
  EXPECT_EQ(removeFolder(), false) << "a record is listed";
  loseRecords();
  EXPECT_EQ(removeFolder(), false) << "a record is there";
  fs_->files.erase(record.relativePath());
  const std::string records = at("backupfolders/A/backuprecords/");
  // A file that isn't known to be worthless keeps the folder, and is itself kept.
  fs_->files[records + "stray"];
  EXPECT_EQ(removeFolder(), false);
  EXPECT_TRUE(fs_->files.contains(records + "stray"));
  fs_->files.erase(records + "stray");
  fs_->files[records + ".DS_Store"];
  // The test changes nothing between this call and the one that succeeds. This one clears away the
  // .DS_Store, and only the next finds the folder empty.
  EXPECT_EQ(removeFolder(), false);
  EXPECT_TRUE(fs_->files.contains(info));
  EXPECT_EQ(removeFolder(), true);
  EXPECT_FALSE(fs_->files.contains(info));
}

}  // namespace
}  // namespace kiv
