#include "backupset/loader/BackupSetDBLoader.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "backupset/read/CachedFile.h"
#include "backupset/read/TestCyclicTree.h"
#include "backupset/read/TestLocation.h"
#include "backupset/write/BackupSetCleaner.h"
#include "backupset/write/BackupSetWriter.h"
#include "core/codec/LZ4Compressor.h"

namespace kiv {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// All that an index tells, one line for each row, without row ids and what a listing can't know.
constexpr std::string_view kContent = R"(
  WITH pack AS (SELECT pf.*, rd.path || '/' || filename AS file FROM pack_files pf
                JOIN relative_dirs rd ON rd.id = relative_dir_id),
    standalone AS (SELECT ub.*, rd.path || '/' || filename AS place FROM unpacked_blobs ub
                   JOIN relative_dirs rd ON rd.id = relative_dir_id),
    packed AS (SELECT pb.*, file || ':' || offset AS place FROM packed_blobs pb JOIN pack ON pack.id = pack_file_id),
    tree AS (SELECT t.*, file || ':' || offset AS place FROM trees t JOIN pack ON pack.id = pack_file_id),
    record AS (SELECT *, relative_path AS place FROM backup_records)
  SELECT json_array('pack', file, is_large_pack, storage_class, length, committed, item_checksum, unknown, is_deleted)
  FROM pack UNION ALL
  SELECT json_array('standalone', place, storage_class, blob_identifier, length, stretch_encryption_key,
                    compression_type, item_checksum, valid, unknown, is_deleted) FROM standalone UNION ALL
  SELECT json_array('packed', place, blob_identifier, length, stretch_encryption_key, compression_type,
                    backup_folder_uuid, valid) FROM packed UNION ALL
  SELECT json_array('tree', place, blob_identifier, length, valid) FROM tree UNION ALL
  SELECT json_array('record', place, backup_folder_uuid, date_created, is_complete, unreadable, contained_files_count,
                    item_size) FROM record UNION ALL
  SELECT json_array('tree', a.place, name, b.place) FROM tree_tree_refs
    JOIN tree a ON a.id = referring_tree_id JOIN names n ON n.id = name_id JOIN tree b ON b.id = referred_to_tree_id
  UNION ALL SELECT json_array('tree', a.place, name, blob_index, b.place) FROM tree_packed_blob_refs
    JOIN tree a ON a.id = referring_tree_id JOIN names n ON n.id = name_id
    JOIN packed b ON b.id = referred_to_packed_blob_id
  UNION ALL SELECT json_array('tree', a.place, name, blob_index, b.place) FROM tree_unpacked_blob_refs
    JOIN tree a ON a.id = referring_tree_id JOIN names n ON n.id = name_id
    JOIN standalone b ON b.id = referred_to_unpacked_blob_id
  UNION ALL SELECT json_array('record', a.place, b.place) FROM backup_record_tree_refs
    JOIN record a ON a.id = backup_record_id JOIN tree b ON b.id = referred_to_tree_id
  UNION ALL SELECT json_array('record', a.place, name, blob_index, b.place) FROM backup_record_packed_blob_refs
    JOIN record a ON a.id = backup_record_id JOIN names n ON n.id = name_id
    JOIN packed b ON b.id = referred_to_packed_blob_id
  UNION ALL SELECT json_array('record', a.place, name, blob_index, b.place) FROM backup_record_unpacked_blob_refs
    JOIN record a ON a.id = backup_record_id JOIN names n ON n.id = name_id
    JOIN standalone b ON b.id = referred_to_unpacked_blob_id
  UNION ALL SELECT json_array('initialized', value) FROM initialized
  ORDER BY 1)";

std::vector<std::string> content(BackupSetDB& index) {
  return index
      .inDatabase(
          [](Connection& db) { return allRows(db.query(kContent), [](const Statement& row) { return row.text(0); }); })
      .value();
}

class BackupSetDBLoaderTest : public TestLocation, public BackupSetDBLoaderDelegate, public OpDelegate {
 protected:
  BackupSetDBLoaderTest() {
    store(BackupSetPaths(uuid_).backupFoldersJSON(), json::write(BackupSetPaths(uuid_).newBackupFolders()));
    index_ = openIndex("written");
    EXPECT_TRUE(index_->setInitialized());
  }

  std::string indexPath(const std::string& name) const {
    return fmt::format("{}/{}-{}", kTestRoot.directory, dbId_, name);
  }
  std::unique_ptr<BackupSetDB> openIndex(const std::string& name) const {
    return BackupSetDB::open(indexPath(name), "s3").value();
  }
  void store(const std::string& path, std::string_view text) {
    const ByteView bytes = bytesOf(text);
    fs_->files[path].assign(bytes.begin(), bytes.end());
  }

  // --- Writing ---

  // What the runs of a plan have in common.
  BackupSetWriter writer() {
    BackupPlan plan{.planUUID = uuid_};
    for (const auto* folder : {"A", "B"})
      plan.backupFolderPlansByUUID[folder] = {.backupFolderUUID = folder, .blobStorageClass = storageClass_};
    return BackupSetWriter(slfs_, plan, nullptr, nullptr, 2, *index_, false);
  }
  Node file(BackupSetWriter& writer, const std::string& content, size_t length = 10) {
    std::string bytes = content;
    bytes.resize(length);
    return {.dataBlobLocs = {writer.putBlob(bytesOf(bytes), "test", "A", buffers_, {}).value().blobLoc},
            .itemSize = length,
            .containedFilesCount = 1};
  }
  Node directory(BackupSetWriter& writer, std::map<std::string, Node> children) {
    std::vector<Tree::Child> nodes;
    for (auto& [name, node] : children) nodes.push_back({name, std::make_shared<const Node>(std::move(node))});
    return {.treeBlobLoc = writer.putTree(Tree(std::move(nodes)), "A", buffers_, {}).value()};
  }
  BackupRecord record(Node root, const std::string& folder = "A") {
    return {.isComplete = true,
            .backupFolderUUID = folder,
            .backupPlanUUID = uuid_,
            .creationDate = dateFromSeconds(++second_),
            .localPath = "/home/x",
            .storageClass = storageClass_,
            .node = std::make_shared<const Node>(std::move(root))};
  }
  bool isUploaded(std::string content) {  // false when the set has the content already
    content.resize(10);
    return writer().putBlob(bytesOf(content), "test", "A", buffers_, {}).value().uploaded;
  }
  // Backs up a directory with this content in its file "new". Returns the path of the record.
  std::string backUp(const std::string& content) {
    BackupSetWriter writer = this->writer();
    const auto record = this->record(directory(
        writer, {{"new", file(writer, content)}, {"same", directory(writer, {{"old", file(writer, "old")}})}}));
    EXPECT_TRUE(writer.putBackupRecord(record, {}));
    return record.relativePath();
  }
  BackupSetCleaner cleaner() { return {slfs_, {.planUUID = uuid_}, nullptr, *index_}; }
  void clean() {
    EXPECT_TRUE(cleaner().deleteUnreferencedData(BackupSetCleaner::UnknownObjects::stay, {}, nullptr, 0).has_value());
  }

  // --- Loading ---

  enum class What { all, missingRecords };
  Result<> load(BackupSetDB& index, What what = What::all) {
    EXPECT_TRUE(CachedFile::removeCacheDirForStorageLocationDbId(dbId_, uuid_));
    errors_.clear();
    const BackupRecordReader records(slfs_, uuid_, decryptor_.get());
    BlobLocReader blobs(slfs_, uuid_, decryptor_.get());
    BackupSetDBLoader loader(slfs_, uuid_, index, records, blobs);
    const auto result = what == What::all ? loader.loadWithDelegate(this, this)
                                          : loader.loadMissingBackupRecordsWithDelegate(this, this);
    counts_ = {loader.countOfBackupRecords(), loader.countOfLoadedBackupRecords(),
               loader.countOfUnreadableBackupRecords(), loader.unknownUnpackedBlobs().count};
    return result;
  }
  std::vector<std::string> rebuilt() {
    const auto index = openIndex("rebuilt");
    EXPECT_TRUE(load(*index));
    return content(*index);
  }

  void backupSetDBLoaderDidProcessItems(uint64_t, uint64_t loaded, uint64_t count) override {
    EXPECT_LE(loaded, count);
  }
  void backupRecordDidEncounterError(const BackupRecord&, const Error& error) override {
    errors_.push_back(error.description());
    if (stopsAfterError_) asksUntilStop_ = 0;
  }
  void directoryIsDamaged(const std::string& relativePath) override { errors_.push_back(relativePath); }
  Result<> opShouldContinue() override {
    if (asksUntilStop_ == 0) return fail("Test", -7, "stop requested");
    --asksUntilStop_;
    return {};
  }

  std::unique_ptr<BackupSetDB> index_;  // the writer's
  std::unique_ptr<Decryptor> decryptor_;
  BufferSet buffers_{"test"};
  std::string storageClass_ = "STANDARD";  // of the folders
  int64_t second_ = 1'700'000'000;
  int asksUntilStop_ = -1;
  bool stopsAfterError_ = false;
  std::vector<std::string> errors_;
  std::vector<uint64_t> counts_;  // found, loaded, unreadable records; unknown standalone blobs
};

TEST_F(BackupSetDBLoaderTest, GivesTheTablesThatTheWriterLeftHoweverOftenItIsInterrupted) {
  const auto first = backUp("first");
  backUp("second");
  {
    BackupSetWriter writer = this->writer();
    Node attributes = file(writer, "content");
    attributes.aclBlobLoc = file(writer, "acl").dataBlobLocs[0];
    attributes.xattrsBlobLocs = {file(writer, "x").dataBlobLocs[0], file(writer, "y").dataBlobLocs[0]};
    Node pieces = file(writer, "a", 20'000'001);
    pieces.dataBlobLocs.push_back(file(writer, "b", 256'001).dataBlobLocs[0]);
    pieces.dataBlobLocs.push_back(file(writer, "old").dataBlobLocs[0]);
    Node root = directory(writer, {{"attributes", attributes}, {"pieces", pieces}, {"empty", directory(writer, {})}});
    root.aclBlobLoc = attributes.aclBlobLoc;
    ASSERT_TRUE(writer.putBackupRecord(record(root, "B"), {}));
    ASSERT_TRUE(writer.putBackupRecord(record(attributes, "B"), {}));
    ASSERT_TRUE(cleaner().deleteBackupRecordWithRelativePath(first, nullptr).has_value());
  }
  clean();
  const auto written = content(*index_);
  EXPECT_EQ(rebuilt(), written);
  EXPECT_THAT(counts_, ElementsAre(3, 3, 0, 0));

  const auto resumed = openIndex("resumed");
  int stops = 0;
  for (asksUntilStop_ = 0; !load(*resumed); asksUntilStop_ = ++stops) {
    ASSERT_EQ(asksUntilStop_, 0);
    ASSERT_FALSE(resumed->isInitialized().value());
  }
  EXPECT_GT(stops, 10);
  EXPECT_EQ(content(*resumed), written);
}

TEST_F(BackupSetDBLoaderTest, ARecordWhoseBlobsAreLostKeepsAllElse) {
  backUp("lost");
  const auto found = std::ranges::find_if(fs_->files, [](auto& file) { return file.first.contains("/blobpacks/"); });
  backUp("kept");
  fs_->files.erase(found);
  const auto files = fs_->files;

  index_.reset();
  index_ = openIndex("rebuilt");
  asksUntilStop_ = -1;
  ASSERT_TRUE(load(*index_));
  // The second backup refers to "old" in that pack.
  EXPECT_THAT(counts_, ElementsAre(2, 2, 0, 0));
  EXPECT_EQ(index_->relativePathsOfBlobPacks(BlobPacks::lost)->size(), 1U);
  EXPECT_TRUE(index_->relativePathsOfWholeBackupRecordsForBackupFolderUUID("A")->empty());
  clean();
  EXPECT_EQ(fs_->files, files);
  EXPECT_EQ(index_->isAsAfterRemoval(), true) << "clean-up need not wait";
}

TEST_F(BackupSetDBLoaderTest, ABlobThatWasAwayIsWholeInNewBackups) {
  const auto store = [this] {
    BackupSetWriter writer = this->writer();
    const Node large = file(writer, "large", 20'000'001);
    EXPECT_TRUE(writer.putBackupRecord(record(directory(writer, {{"large", large}})), {}));
    return large.dataBlobLocs[0];
  };
  const BlobLoc stored = store();
  const auto whole = fs_->files;
  fs_->files.erase(*stored.relativePath);
  index_.reset();
  index_ = openIndex("rebuilt");
  ASSERT_TRUE(load(*index_));
  fs_->files = whole;
  EXPECT_EQ(store(), stored);
}

TEST_F(BackupSetDBLoaderTest, AResumedLoadTriesUnreadableRecordsAgain) {
  const auto path = backUp("x");
  const auto written = content(*index_);
  const auto whole = fs_->files;
  store(path, "damaged");
  const auto index = openIndex("rebuilt");
  const auto unreadable = fmt::format(R"(["record","{}","A",{},1,1,null,null])", path, second_);
  stopsAfterError_ = true;
  for (int time = 0; time < 2; ++time) {
    EXPECT_EQ(load(*index).error().description(), "stop requested");
    EXPECT_THAT(counts_, ElementsAre(1, 0, 1, 0));
    EXPECT_EQ(std::ranges::count(content(*index), unreadable), 1);
    asksUntilStop_ = -1;
  }
  fs_->files = whole;
  ASSERT_TRUE(load(*index));
  EXPECT_THAT(counts_, ElementsAre(1, 1, 0, 0));
  EXPECT_EQ(content(*index), written);
}

TEST_F(BackupSetDBLoaderTest, ALostTreeIsLeftOutOfItsParent) {
  BackupSetWriter writer = this->writer();
  const Node lost = directory(writer, {{"a", file(writer, "a")}});
  ASSERT_TRUE(writer.putBackupRecord(record(lost), {}));  // stores its pack
  const Node root = directory(writer, {{"lost", lost}, {"kept", directory(writer, {{"b", file(writer, "b")}})}});
  ASSERT_TRUE(writer.putBackupRecord(record(root), {}));
  fs_->files.erase(*lost.treeBlobLoc->relativePath);

  const auto index = openIndex("rebuilt");
  ASSERT_TRUE(load(*index));
  EXPECT_THAT(counts_, ElementsAre(2, 2, 0, 0));
  const auto rows = content(*index);
  EXPECT_THAT(rows, Contains(HasSubstr(R"("kept")")));
  EXPECT_THAT(rows, Not(Contains(HasSubstr(R"("lost")"))));
}

// While a record is marked as unreadable, nothing can be cleaned up. So that is done only when the record itself is at
// fault.
TEST_F(BackupSetDBLoaderTest, OnlyItsOwnFaultMakesARecordUnreadable) {
  backUp("x");
  const Error s3("S3ServiceErrorDomain", -51002, "refused");
  const std::vector<std::tuple<Error, bool, bool>> cases = {
      // What reading a tree fails with, whether the location can still be listed, whether the load succeeds.
      {Error("Test", 1, "can't be read now"), true, true},
      {Error("Test", -2, "not found, though it was listed"), true, true},
      {Error("Test", 1, "the disk was pulled out"), false, false},
      {Error(kPosixErrorDomain, posix::kETIMEDOUT, "timed out"), true, false},
      {s3.with("HTTPStatusCode", int64_t{403}), true, true},
      {s3.with("HTTPStatusCode", int64_t{429}), true, false},
      {s3.with("HTTPStatusCode", int64_t{500}), true, false},
      {Error("PCloudErrorDomain", 503, "busy"), true, false},
      {Error("Test", -7, "stop requested"), true, false},
      {Error(kSQLiteErrorDomain, 13, "disk full"), true, false},
  };
  for (size_t i = 0; i < cases.size(); ++i) {
    const auto& [error, canBeListed, succeeds] = cases[i];
    SCOPED_TRACE(error.description());
    bool failed = false;
    fs_->beforeRead = [&](std::string_view request, const std::string& path) -> Result<> {
      if (!path.contains("/treepacks/") || request == "list")
        return failed && !canBeListed ? Result<>(fail("Test", 2, "not mounted")) : Result<>();
      failed = true;
      return fail(error);
    };
    const auto index = openIndex(std::to_string(i));
    EXPECT_EQ(load(*index).has_value(), succeeds);
    EXPECT_EQ(index->isInitialized().value(), succeeds);
    EXPECT_EQ(index->countOfUnreadableBackupRecords().value(), error.isNotFound());
    if (!succeeds) continue;
    fs_->beforeRead = {};
    ASSERT_TRUE(load(*index, What::missingRecords));
    EXPECT_EQ(index->relativePathsOfBackupRecords()->size(), 1) << "the next run has tried again";
  }
}

TEST_F(BackupSetDBLoaderTest, ADamagedDirectoryCostsOnlyWhatLiesInIt) {
  backUp("1");
  backUp("2");
  {
    BackupSetWriter writer = this->writer();
    ASSERT_TRUE(writer.putBackupRecord(record(file(writer, "large", 20'000'001), "B"), {}));
  }
  const auto files = fs_->files;
  for (const auto& [damaged, _] : files) {
    if (!BackupSetPaths(uuid_).isInObjectDirectory(damaged)) continue;
    SCOPED_TRACE(damaged);
    const std::string directory = stringByDeletingLastPathComponent(damaged);
    bool isWakingUp = true;
    fs_->beforeRead = [&](std::string_view, const std::string& path) -> Result<> {
      const bool fails = path.starts_with(directory) || (isWakingUp && path.contains("/temp/"));
      return fails ? fail(posixError(EIO, path)) : Result<>();
    };
    index_ = openIndex(lastPathComponent(damaged));
    EXPECT_THAT(load(*index_).error().description(), HasSubstr(directory)) << "nothing can be read now";
    isWakingUp = false;
    fs_->beforeChange = [](auto, auto& path) -> Result<> { return fail(posixError(EIO, path)); };
    EXPECT_THAT(load(*index_).error().description(), HasSubstr(directory)) << "the whole disk fails";
    fs_->beforeChange = nullptr;
    ASSERT_TRUE(load(*index_));
    EXPECT_THAT(errors_, ElementsAre(directory));
    EXPECT_THAT(counts_, ElementsAre(3, 3, 0, 0));
    ASSERT_TRUE(load(*index_, What::missingRecords));
    EXPECT_EQ(counts_[0], 0U) << "nothing to do";
    clean();
    EXPECT_EQ(fs_->files, files);
    for (const char* content : {"1", "2"}) {
      if (directory.contains("/treepacks/")) continue;  // nobody knows what a tree needed
      const bool liesThere = std::ranges::any_of(files, [&](const auto& file) {
        return file.first.starts_with(directory) && textOf(file.second).contains(content);
      });
      EXPECT_EQ(isUploaded(content), liesThere && directory.contains("/blobpacks/"));
    }

    fs_->beforeRead = nullptr;
    ASSERT_TRUE(load(*index_, What::missingRecords));
    ASSERT_TRUE(writer().findLostPacks(nullptr));
    EXPECT_EQ(index_->relativePathsOfWholeBackupRecordsForBackupFolderUUID("A")->size(), 2U);
    clean();
    EXPECT_EQ(fs_->files, files);
  }
}

TEST_F(BackupSetDBLoaderTest, ADamagedRecordFileCostsOnlyItself) {
  backUp("x");
  const auto path = backUp("y");
  const auto whole = std::exchange(fs_->files[path], {});
  backUp("z");
  const auto index = openIndex("rebuilt");
  ASSERT_TRUE(load(*index));
  EXPECT_THAT(counts_, ElementsAre(3, 2, 1, 0));
  EXPECT_TRUE(index->isInitialized().value());
  EXPECT_TRUE(index->relativePathsOfIncompleteBackupRecordsForBackupFolderUUID("A", WhichRecords::all)->empty());
  ASSERT_TRUE(load(*index, What::missingRecords));
  EXPECT_EQ(index->countOfUnreadableBackupRecords(), 1U);
  fs_->files[path] = whole;  // it was still being copied
  ASSERT_TRUE(load(*index, What::missingRecords));
  EXPECT_EQ(index->countOfUnreadableBackupRecords(), 0U);
}

// A client deletes a record while the index is built, which may take hours, or the storage location still lists a
// deleted record.
TEST_F(BackupSetDBLoaderTest, ARecordThatGoesMeanwhileIsLeftOut) {
  for (const What what : {What::all, What::missingRecords}) {
    backUp("1");
    const auto deleted = backUp("2");
    const auto index = openIndex(what == What::all ? "rebuilt" : "written");
    EXPECT_EQ(index->deleteBackupRecordWithRelativePath(deleted).has_value(), what == What::missingRecords);
    fs_->beforeRead = [&](std::string_view request, const std::string& path) -> Result<> {
      if (request == "contents" && path == deleted) fs_->files.erase(path);
      return {};
    };
    ASSERT_TRUE(load(*index, what));
    EXPECT_EQ(counts_[2], 0U);
    EXPECT_THAT(index->relativePathsOfBackupRecords().value(), testing::Not(Contains(deleted)));
  }
}

TEST_F(BackupSetDBLoaderTest, LoadsTreesThatAreDeeperThanStacks) {
  {
    BackupSetWriter writer = this->writer();
    Node node = file(writer, "deep");
    for (int level = 0; level < 50'000; ++level) node = directory(writer, {{"d", node}});
    ASSERT_TRUE(writer.putBackupRecord(record(node), {}));
  }
  EXPECT_EQ(rebuilt(), content(*index_));

  asksUntilStop_ = 100'000;  // while the deep trees are loaded
  EXPECT_FALSE(load(*openIndex("stopped")));
}

TEST_F(BackupSetDBLoaderTest, ATreeThatContainsItselfIsDamaged) {
  const auto keys = std::make_shared<const KeySet>(KeySet::withRandomKeys(SecretBytes(72, 1)));
  const auto encryptor = Encryptor::create(keys).value();
  decryptor_ = Decryptor::create(keys).value();
  const auto record = this->record(storeCyclicTree(at("treepacks/AB/C.pack"), *encryptor, fs_->files));
  const Bytes object = LZ4Compressor::lz4Deflate(bytesOf(json::write(record.toJSON()))).value();
  fs_->files[record.relativePath()] = encryptor->encrypt(object, true).value();
  ASSERT_TRUE(load(*openIndex("rebuilt")));
  EXPECT_THAT(errors_, ElementsAre("/home/x:/again contains itself"));
}

// --- An index in use ---

TEST_F(BackupSetDBLoaderTest, EntersARecordThatACrashKeptFromTheIndex) {
  backUp("1");
  const auto path = backUp("2");
  const auto written = content(*index_);
  fs_->beforeRead = [](std::string_view, const std::string& path) -> Result<> {
    if (path.contains("packs") || path.contains("objects")) return fail("Test", 1, "no need for " + path);
    return {};
  };
  ASSERT_TRUE(load(*index_, What::missingRecords));
  EXPECT_EQ(counts_[0], 0U) << "nothing to do";

  ASSERT_TRUE(index_->deleteBackupRecordWithRelativePath(path).has_value());
  ASSERT_TRUE(load(*index_, What::missingRecords));
  EXPECT_THAT(counts_, ElementsAre(2, 2, 0, 0));
  EXPECT_EQ(content(*index_), written);
}

// Somebody copies the set, or a disk of a pool is away.
TEST_F(BackupSetDBLoaderTest, KeepsWhatMissingRecordsNeed) {
  const std::vector<std::string> records{backUp("1"), backUp("2"), backUp("3")};
  const auto files = fs_->files;
  for (const What what : {What::missingRecords, What::all})
    for (const std::set<size_t>& away : std::vector<std::set<size_t>>{{1}, {0, 1}, {2}, {0, 1, 2}}) {
      SCOPED_TRACE(
          fmt::format("{} of {} records away", away.size(), what == What::all ? "a new index's" : "the index's"));
      for (const size_t i : away) fs_->files.erase(records[i]);
      const auto left = fs_->files;
      for (int run = 0; run < 2; ++run) {
        ASSERT_TRUE(load(*index_, what));
        EXPECT_EQ(index_->relativePathsOfMissingBackupRecords()->size(), away.size());
        for (const size_t i : away) EXPECT_EQ(cleaner().deleteBackupRecordWithRelativePath(records[i], nullptr), false);
        clean();
      }
      EXPECT_EQ(fs_->files, left);

      fs_->files = files;
      ASSERT_TRUE(load(*index_, What::missingRecords));
      EXPECT_EQ(index_->reverseChronoBackupRecordRelativePathsForBackupFolderUUID("A", WhichRecords::readable)->size(),
                3U);
      clean();
      EXPECT_EQ(fs_->files, files);
    }
}

// Another disk has taken the place of the one from which the index was being built.
TEST_F(BackupSetDBLoaderTest, MissesRecordsThatWentWhileItsLoadWasInterrupted) {
  const auto gone = backUp("1");
  backUp("2");
  const auto index = openIndex("rebuilt");
  for (int stops = 1; index->relativePathsOfBackupRecords()->empty(); ++stops) {
    asksUntilStop_ = stops;
    ASSERT_FALSE(load(*index));
  }
  fs_->files.erase(gone);
  asksUntilStop_ = -1;
  ASSERT_TRUE(load(*index));
  EXPECT_THAT(index->relativePathsOfMissingBackupRecords().value(), ElementsAre(gone));
}

TEST_F(BackupSetDBLoaderTest, TheDataOfARecordThatCameLateGoWithIt) {
  backUp("1");
  const auto before = fs_->files;
  const auto late = backUp("2");
  const auto record = fs_->files.extract(late);
  index_ = openIndex("rebuilt");
  ASSERT_TRUE(load(*index_));
  fs_->files[late] = record.mapped();
  ASSERT_TRUE(load(*index_, What::missingRecords));
  ASSERT_TRUE(cleaner().deleteBackupRecordWithRelativePath(late, nullptr).has_value());
  clean();
  EXPECT_EQ(fs_->files, before);
}

// What only missing records need may be gone as well, so the next backup must not rely on it.
TEST_F(BackupSetDBLoaderTest, ReusesNothingThatOnlyMissingRecordsNeed) {
  backUp("1");
  fs_->files.erase(backUp("2"));
  backUp("3");
  ASSERT_TRUE(load(*index_, What::missingRecords));
  EXPECT_TRUE(isUploaded("2"));
  for (const char* content : {"1", "3", "old"}) EXPECT_FALSE(isUploaded(content)) << content;
}

TEST_F(BackupSetDBLoaderTest, ForgetsRecordsThatItsAgentDeletedOrThatStayAway) {
  second_ = wholeSecondsSince1970(now()) - 100;
  backUp("1");
  const auto deleted = backUp("2"), away = backUp("3");
  backUp("4");
  const auto knows = [&](const std::string& path) {
    EXPECT_TRUE(load(*index_, What::missingRecords));
    return std::ranges::count(index_->relativePathsOfBackupRecords().value(), path) > 0;
  };
  // The agent ended before the removal of the file, and then after it.
  ASSERT_EQ(index_->markBackupRecordForDeletion(deleted), true);
  EXPECT_TRUE(knows(deleted));
  EXPECT_EQ(index_->reverseChronoBackupRecordRelativePathsForBackupFolderUUID("A", WhichRecords::readable)->size(), 4U);
  ASSERT_EQ(index_->markBackupRecordForDeletion(deleted), true);
  fs_->files.erase(deleted);
  EXPECT_FALSE(knows(deleted));

  fs_->files.erase(away);
  // The clock jumps ahead by years, which counts for a month each time.
  for (const auto& [days, daysWithoutARun] : {std::pair(0, 0), {0, 4000}, {0, 4000}, {27, 0}, {2, 0}}) {
    EXPECT_TRUE(knows(away));
    index_
        ->inDatabase([&](Connection& db) {
          return db.execute("UPDATE backup_records SET missing_since = missing_since - ?1 - ?2, "
                            "missing_seen = missing_seen - ?2",
                            days * 86'400, daysWithoutARun * 86'400);
        })
        .value();
  }
  EXPECT_FALSE(knows(away));
  const auto count = fs_->files.size();
  clean();
  EXPECT_LT(fs_->files.size(), count);
}

// The agent ended, or the line broke, while a record was being stored.
TEST_F(BackupSetDBLoaderTest, ARecordBeingStoredKeepsItsDataUntilItIsKnownWhetherItIsThere) {
  second_ = wholeSecondsSince1970(now()) - 100;
  backUp("1");
  for (const bool isStored : {true, false}) {
    std::string path;
    BackupSetWriter writer = this->writer();
    const auto record = this->record(directory(writer, {{"new", file(writer, isStored ? "2" : "3")}}));
    fs_->beforeChange = [&](std::string_view, const std::string& changed) -> Result<> {
      if (!changed.ends_with(".backuprecord")) return {};
      path = changed;
      return fail("Test", 1, "no reply");
    };
    EXPECT_FALSE(writer.putBackupRecord(record, {}));
    fs_->beforeChange = nullptr;
    const auto files = fs_->files;

    // The service doesn't list the record yet, or never will.
    ASSERT_TRUE(load(*index_, What::missingRecords));
    clean();
    EXPECT_EQ(fs_->files, files);
    EXPECT_EQ(index_->countOfUnreadableBackupRecords(), 1U);

    if (isStored) {
      fs_->files[path] = LZ4Compressor::lz4Deflate(bytesOf(json::write(record.toJSON()))).value();
      ASSERT_TRUE(load(*index_, What::missingRecords));
      const auto content = kiv::content(*index_);
      EXPECT_EQ(rebuilt(), content);
    } else {
      index_
          ->inDatabase([&](Connection& db) {
            return db.execute("UPDATE backup_records SET relative_path = replace(relative_path, ?, '1000000')",
                              lastPathComponent(path).substr(0, 7));
          })
          .value();
      ASSERT_TRUE(load(*index_, What::missingRecords));
      clean();
      EXPECT_LT(fs_->files.size(), files.size());
    }
    EXPECT_EQ(index_->countOfUnreadableBackupRecords(), 0U);
  }
}

// The set was still being copied when the index was built.
TEST_F(BackupSetDBLoaderTest, KnowsWhenWhatARecordNeedsHasCome) {
  backUp("1");
  {
    BackupSetWriter writer = this->writer();
    ASSERT_TRUE(writer.putBackupRecord(record(file(writer, "large", 20'000'001), "B"), {}));
  }
  const auto written = content(*index_);
  const auto files = fs_->files;
  int copies = 0;
  for (const std::string_view object : {"/treepacks/", "/blobpacks/", "/standardobjects/"})
    for (const bool isCutShort : {false, true}) {
      if (isCutShort && object != "/treepacks/") continue;  // only trees are read, so only there a cut is noticed
      SCOPED_TRACE(object);
      const auto found = std::ranges::find_if(fs_->files, [&](auto& file) { return file.first.contains(object); });
      ASSERT_NE(found, fs_->files.end());
      if (isCutShort)
        found->second.resize(10);
      else
        fs_->files.erase(found);
      index_ = openIndex(fmt::format("copy{}", ++copies));
      ASSERT_TRUE(load(*index_));
      ASSERT_TRUE(load(*index_, What::missingRecords));
      EXPECT_EQ(counts_[0], 0U) << "nothing to do";
      fs_->files = files;
      ASSERT_TRUE(load(*index_, What::missingRecords));
      ASSERT_TRUE(writer().findLostPacks(nullptr));
      EXPECT_EQ(content(*index_), written);
    }
}

// The power went before the removal of the record's file was on the disk.
TEST_F(BackupSetDBLoaderTest, EntersADeletedRecordThatIsBack) {
  BackupSetWriter writer = this->writer();
  const auto tree = directory(writer, {{"a", file(writer, "a")}});
  const auto path = record(tree).relativePath();
  second_--;
  ASSERT_TRUE(writer.putBackupRecord(record(tree), {}));
  const auto files = fs_->files;
  backUp("new");
  ASSERT_TRUE(cleaner().deleteBackupRecordWithRelativePath(path, nullptr).has_value());
  clean();
  for (const bool treeIsBack : {false, true}) {
    fs_->files[path] = files.at(path);
    if (treeIsBack) fs_->files[*tree.treeBlobLoc->relativePath] = files.at(*tree.treeBlobLoc->relativePath);
    ASSERT_TRUE(load(*index_, What::missingRecords));
    EXPECT_THAT(index_->relativePathsOfBackupRecords().value(), Contains(path));
    EXPECT_EQ(index_->countOfUnreadableBackupRecords().value(), 0U);
    ASSERT_TRUE(load(*index_, What::missingRecords));
    EXPECT_EQ(counts_[0], 0U) << "nothing to do";
    ASSERT_TRUE(cleaner().deleteBackupRecordWithRelativePath(path, nullptr).has_value()) << "as retention does";
  }
}

// A computer that was set back to an earlier day has an index from then. It lacks new objects and has some that may be
// gone: what a new backup would find there could not be restored.
TEST_F(BackupSetDBLoaderTest, CompletesAnIndexThatIsOlderThanTheSet) {
  for (const bool hasNewObjects : {true, false}) {
    const auto old = backUp("old"), deleted = backUp("deleted");
    backUp("same");
    ASSERT_TRUE(index_->deleteBackupRecordWithRelativePath(deleted).has_value());
    fs_->files.erase(deleted);
    index_.reset();
    std::filesystem::copy(indexPath("written"), indexPath("copy"));
    index_ = openIndex("written");
    backUp(hasNewObjects ? "new" : "same");
    EXPECT_TRUE(hasNewObjects || cleaner().deleteBackupRecordWithRelativePath(old, nullptr).has_value());

    index_ = openIndex("copy");
    ASSERT_TRUE(load(*index_, What::missingRecords));
    EXPECT_EQ(index_->relativePathsOfMissingBackupRecords()->size(), hasNewObjects ? 0U : 1U);
    EXPECT_EQ(index_->countOfUnreadableBackupRecords(), 0U);
    EXPECT_TRUE(isUploaded("deleted"));
    for (const char* content : {"same", "new"}) EXPECT_FALSE(isUploaded(content)) << content;
    index_ = openIndex("written");
    std::filesystem::remove_all(indexPath("copy"));
  }
}

TEST_F(BackupSetDBLoaderTest, FindsContentAgainWhateverStorageClassIsListed) {
  storageClass_ = "STANDARD_IA";
  backUp("first");
  index_ = openIndex("rebuilt");
  ASSERT_TRUE(load(*index_));
  for (const char* content : {"first", "old"}) EXPECT_FALSE(isUploaded(content)) << content;
}

// Otherwise clean-up would have to wait on both disks.
TEST_F(BackupSetDBLoaderTest, KnowsWhatTheRecordsOnTwoDisksNeedThatTakeTurns) {
  backUp("1");
  auto other = fs_->files;
  backUp("2");
  for (const What what : {What::all, What::missingRecords, What::missingRecords}) {
    std::swap(fs_->files, other);
    ASSERT_TRUE(load(*index_, what));
    EXPECT_EQ(index_->relativePathsOfMissingBackupRecords()->size(), 1U);
    EXPECT_EQ(index_->countOfUnreadableBackupRecords(), what == What::all ? 1U : 0U);
    if (what == What::all) backUp("3");
  }
}

// --- Earlier formats ---

TEST_F(BackupSetDBLoaderTest, FindsTheObjectsOfEarlierFormats) {
  const std::string glacier = uuid_ + "-glacier";
  const BackupSetPaths paths(glacier);
  store(paths.backupFoldersJSON(), R"({"s3GlacierObjectDirs": ["/other/objects"], "standardObjectDirs": []})");
  store("/other/objects/ab/cdef", "1");
  store("/glacier/" + uuid_ + "/objects/123", "12");
  const std::vector<std::string> packs = {
      "/" + glacier + "/packsets/F-trees/1.pack",       "/glacier/" + glacier + "/packsets/F-blobs/2.pack",
      "/glacier/" + uuid_ + "/packsets/F-blobs/3.pack", paths.backupFolder("F") + "/blobpacks/ab/4.pack",
      paths.backupFolder("F") + "/treepacks/ab/5.pack", paths.backupFolder("F") + "/largeblobpacks/ab/6.pack"};
  for (const auto& pack : packs) store(pack, "pack");
  store(paths.backupFolder("F") + "/blobpacks/ab/4.index", "no pack");

  // A record of version 5, one of nothing, and one that names what lies in a vault.
  const auto put = [&](BackupRecord record) {
    record.backupPlanUUID = glacier;
    const auto text = json::write(record.toJSON());
    Buffer compressed("test");
    const auto length = LZ4Compressor::lz4Deflate(bytesOf(text), compressed).value();
    store(record.relativePath(), textOf(compressed.first(length)));
  };
  auto version5 = record({}, "F");
  version5.node.reset();
  put(version5);
  version5.creationDate = dateFromSeconds(++second_);
  version5.kiv5TreeBlobKey = {{"sha1", "x"}};
  put(version5);
  const BlobLoc packed{
      .blobIdentifier = "p", .isPacked = true, .relativePath = "glacier:v:1", .offset = 1, .length = 2};
  const BlobLoc standalone{.blobIdentifier = "s", .relativePath = "glacier:v:2", .length = 3};
  put(record({.dataBlobLocs = {packed, standalone, packed}}, "F"));

  const BackupRecordReader records(slfs_, glacier, nullptr);
  BlobLocReader blobs(slfs_, glacier, nullptr);
  const auto index = openIndex("rebuilt");
  BackupSetDBLoader loader(slfs_, glacier, *index, records, blobs);
  ASSERT_TRUE(loader.loadWithDelegate(this, nullptr));
  EXPECT_THAT(errors_, ElementsAre(testing::StartsWith("backup record does not contain node or kiv5TreeBlobKey: "),
                                   "this backup set has no records of version 5"));
  EXPECT_EQ(loader.countOfLoadedBackupRecords(), 1U);
  EXPECT_EQ(loader.unknownUnpackedBlobs().totalSize, 3U);

  const auto rows = content(*index);
  for (const auto& pack : packs)
    EXPECT_THAT(rows, Contains(testing::StartsWith(
                          fmt::format(R"(["pack","{}",{},"STANDARD",4,1,)", pack, pack.contains("large") ? 1 : 0))));
  EXPECT_THAT(rows,
              Contains(testing::StartsWith(R"(["standalone","/other/objects/ab/cdef","GLACIER","abcdef",1,null)")));
  EXPECT_THAT(rows, Contains(HasSubstr(R"(/objects/123","GLACIER","123",2,null)")));
  EXPECT_THAT(rows, Contains(testing::StartsWith(R"(["pack","/glacier:v:1",0,"GLACIER_VAULT",0,1,)")));
  EXPECT_THAT(rows, Contains(testing::StartsWith(R"(["standalone","/glacier:v:2","GLACIER_VAULT","s",3,1,2,)")));
  EXPECT_EQ(std::ranges::count_if(rows, [](auto& row) { return row.starts_with("[\"pack\""); }), 7);
}

TEST(BackupSetDBLoader, PageCacheFitsTheMemory) {
  constexpr uint64_t kMiB = 1 << 20;
  for (const auto& [memory, cache] :
       {std::pair(256, 64), {2048, 256}, {4096, 256}, {6144, 384}, {8192, 512}, {65536, 512}})
    EXPECT_EQ(BackupSetDBLoader::pageCacheSizeForMemory(memory * kMiB), cache * 1024) << memory;
}

}  // namespace
}  // namespace kiv
