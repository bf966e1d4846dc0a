#include "backupset/write/BackupSetWriter.h"

#include <gmock/gmock.h>

#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/TestLocation.h"
#include "backupset/write/MemoryIndex.h"

namespace kiv {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using testing::SizeIs;
using testing::StartsWith;

class BackupSetWriterTest : public TestLocation {
 protected:
  BackupSetWriterTest() { start(); }

  // A new writer, as the next job has one.
  void start(bool validate = false, std::optional<int64_t> objectLockDays = {}) {
    BackupPlan plan{.planUUID = uuid_, .objectLockDays = objectLockDays};
    plan.backupFolderPlansByUUID = {{"A", {.backupFolderUUID = "A", .blobStorageClass = "STANDARD"}},
                                    {"B", {.backupFolderUUID = "B", .blobStorageClass = "STANDARD"}},
                                    {"G", {.backupFolderUUID = "G", .blobStorageClass = "GLACIER"}},
                                    {"X", {.backupFolderUUID = "X", .blobStorageClass = "unheard of"}}};
    writer_.emplace(slfs_, plan, encryptor_.get(), decryptor_.get(), 2, index_, validate);
  }
  Result<BackupSetWriter::PutBlob> put(ByteView blob, const std::string& folder = "A") {
    return writer_->putBlob(blob, "test", folder, buffers_, {});
  }
  Result<BackupSetWriter::PutBlob> put(std::string_view text, const std::string& folder = "A") {
    return put(bytesOf(text), folder);
  }
  BlobLoc putTree(std::string name, Node node, const std::string& folder = "A") {
    const Tree tree({{std::move(name), std::make_shared<const Node>(std::move(node))}});
    return writer_->putTree(tree, folder, buffers_, {}).value();
  }
  BackupRecord record(const BlobLoc& root, int seconds = 0, const std::string& folder = "A") const {
    return {.isComplete = true,
            .backupFolderUUID = folder,
            .backupPlanUUID = uuid_,
            .creationDate = dateFromSeconds(1'700'000'000 + seconds),
            .storageClass = "STANDARD",
            .node = std::make_shared<const Node>(Node{.treeBlobLoc = root})};
  }
  Result<> clean() {
    return writer_->deleteUnreferencedData(
        false, [&](const std::string& line) { lines_.push_back(line); }, nullptr, 0);
  }
  std::string read(const BlobLoc& blobLoc) {
    BlobLocReader reader(slfs_, uuid_, decryptor_.get());
    const auto bytes = reader.readBlob(blobLoc, buffers_, nullptr, nullptr);
    return bytes ? std::string(textOf(*bytes)) : bytes.error().description();
  }
  std::vector<std::string> files() const {
    std::vector<std::string> paths;
    for (const auto& [path, contents] : fs_->files) paths.push_back(path);
    return paths;
  }

  const std::shared_ptr<const KeySet> keySet_ =
      std::make_shared<const KeySet>(KeySet::withRandomKeys(SecretBytes(72, 1)));
  std::unique_ptr<Encryptor> encryptor_ = Encryptor::create(keySet_).value();
  std::unique_ptr<Decryptor> decryptor_ = Decryptor::create(keySet_).value();
  BufferSet buffers_{"test"};
  MemoryIndex index_;
  std::vector<std::string> lines_;
  std::optional<BackupSetWriter> writer_;
};

// --- Storing ---

TEST_F(BackupSetWriterTest, PutsABlobWhereItsLengthBelongs) {
  const std::vector<std::pair<size_t, std::string>> cases = {{0, "blobpacks/"},
                                                             {256'000, "blobpacks/"},
                                                             {256'001, "largeblobpacks/"},
                                                             {20'000'000, "largeblobpacks/"},
                                                             {20'000'001, "standardobjects/"}};
  for (const auto& [length, directory] : cases) {
    const Bytes zeros(length);
    const auto blob = put(zeros).value();
    EXPECT_THAT(*blob.blobLoc.relativePath, StartsWith(at(directory))) << length;
    EXPECT_EQ(blob.blobLoc.isPacked, length <= 20'000'000);
    EXPECT_TRUE(blob.uploaded);
    const auto again = put(zeros, "B").value();
    EXPECT_EQ(again.blobLoc, blob.blobLoc) << "in whatever folder";
    EXPECT_FALSE(again.uploaded);
  }
  const Bytes large(20'000'001, 1);
  EXPECT_THAT(*put(large, "G").value().blobLoc.relativePath, StartsWith(at("s3glacierobjects/")));
  EXPECT_EQ(put(large, "X").error().description(), "unknown storage class: unheard of");
  EXPECT_TRUE(put("small", "X"));
  EXPECT_FALSE(put("small", "not in the plan"));
}

TEST_F(BackupSetWriterTest, StoresARecordAfterAllThatItNeeds) {
  const auto shared = put("shared", "B").value().blobLoc;
  const auto root = putTree("file", {.dataBlobLocs = {put("shared", "A").value().blobLoc}});

  // Folder B's pack can't be stored, so the record of folder A must wait.
  fs_->beforeChange = [&](auto, const std::string& path) -> Result<> {
    if (path == *shared.relativePath) return fail("Test", 1, "line dropped");
    return {};
  };
  EXPECT_EQ(writer_->putBackupRecord(record(root), {}).error().description(), "line dropped");
  EXPECT_THAT(files(), Not(Contains(HasSubstr("backuprecord"))));

  fs_->beforeChange = [&](auto, const std::string& path) -> Result<> {
    if (!path.ends_with(".backuprecord")) return {};
    for (const auto& [id, pack] : index_.packFiles) EXPECT_TRUE(pack.committed);
    return {};
  };
  ASSERT_TRUE(writer_->putBackupRecord(record(root), {}));
  EXPECT_EQ(read(shared), "shared");
  const BackupRecordReader reader(slfs_, uuid_, decryptor_.get());
  const auto stored = reader.latestCompleteBackupRecordForBackupFolderUUID("A", nullptr).value();
  EXPECT_EQ(*stored.node->treeBlobLoc, root);
  EXPECT_THAT(index_.records, ElementsAre(Pair(stored.relativePath(), testing::_)));
}

TEST_F(BackupSetWriterTest, LocksWhatItStores) {
  const UploadOptions options{.objectLockDays = 10, .objectLockUpdateIntervalDays = 5};
  const auto days = std::chrono::duration_cast<std::chrono::hours>(*options.lockUntil() - now()).count() / 24.0;
  EXPECT_NEAR(days, 15, 0.1);
  ASSERT_TRUE(writer_->putBlob(bytesOf("x"), "test", "A", buffers_, options));
  const auto root = putTree("file", {});
  ASSERT_TRUE(writer_->putBackupRecord(record(root), options));
  for (const auto& [id, pack] : index_.packFiles) EXPECT_TRUE(pack.lockedUntil);
}

TEST_F(BackupSetWriterTest, WorksWithAnyKeys) {
  const std::string password = "password of an early release";
  const auto versionOne = std::make_shared<const KeySet>(1, secretBytes(bytesOf(password)), SecretBytes(),
                                                         SecretBytes(8, 5), SecretBytes(72, 1));
  for (const auto& keySet : {keySet_, versionOne, std::shared_ptr<const KeySet>()}) {
    encryptor_ = keySet ? Encryptor::create(keySet).value() : nullptr;
    decryptor_ = keySet ? Decryptor::create(keySet).value() : nullptr;
    start(true);
    const std::string text = "a blob of its own " + std::to_string(keySet ? keySet->encryptionVersion() : 0);
    const auto blob = put(text).value().blobLoc;
    EXPECT_TRUE(blob.stretchEncryptionKey);
    EXPECT_EQ(blob.compressionType, BlobLoc::kLZ4);
    const auto tree = putTree(text, {.dataBlobLocs = {blob}});
    ASSERT_TRUE(writer_->putBackupRecord(record(tree), {}));
    EXPECT_EQ(read(blob), text);
    EXPECT_FALSE(put(text).value().uploaded) << "read back and found good";
    EXPECT_EQ(putTree(text, {.dataBlobLocs = {blob}}), tree);
  }
}

// --- Validating ---

class BackupSetWriterValidationTest : public BackupSetWriterTest {
 protected:
  // Stores all that was put, and goes on with a writer that validates.
  void storeAndValidate() {
    ASSERT_TRUE(writer_->putBackupRecord(record(putTree("any", {})), {}));
    start(true);
    fs_->requests.clear();
  }
  void damage(const BlobLoc& blobLoc) { fs_->files[*blobLoc.relativePath][blobLoc.offset + blobLoc.length - 1] ^= 1; }

  const Bytes large_ = Bytes(20'000'001, 7);
};

TEST_F(BackupSetWriterValidationTest, ReplacesDamagedObjects) {
  const Node node{.itemSize = 1};
  const auto blob = put("small").value().blobLoc, archived = put("archived", "G").value().blobLoc;
  const auto tree = putTree("file", node), standalone = put(large_).value().blobLoc;
  storeAndValidate();
  EXPECT_EQ(put("small").value().blobLoc, blob);
  EXPECT_EQ(putTree("file", node), tree);

  for (const auto& each : {blob, archived, tree, standalone}) damage(each);
  EXPECT_EQ(put("archived", "G").value().blobLoc, archived) << "never read";
  const auto newBlob = put("small").value();
  EXPECT_TRUE(newBlob.uploaded);
  EXPECT_NE(newBlob.blobLoc, blob);
  EXPECT_EQ(put("small").value().blobLoc, newBlob.blobLoc) << "not stored yet, and good";
  const auto newTree = putTree("file", node);
  EXPECT_NE(newTree, tree);
  EXPECT_EQ(putTree("file", node), newTree);

  // The provider's checksum counts for a standalone object, so this damage is not seen...
  EXPECT_FALSE(put(large_).value().uploaded);
  EXPECT_EQ(requests("range " + *standalone.relativePath), 1) << "the header";
  // ...unless there is none, or it is another one.
  for (const auto& checksum : {std::optional<std::string>(), std::optional<std::string>("md5:00")}) {
    index_.unpackedBlobs.begin()->second.entry.itemChecksum = checksum;
    EXPECT_TRUE(put(large_).value().uploaded);
    EXPECT_FALSE(put(large_).value().uploaded);
  }
}

TEST_F(BackupSetWriterValidationTest, ChecksWhatOnlyAListingKnows) {
  const auto standalone = put(large_).value().blobLoc;
  auto& entry = index_.unpackedBlobs.begin()->second.entry;
  const auto forget = [&] { entry.stretchEncryptionKey.reset(), entry.compressionType.reset(); };
  forget();
  EXPECT_EQ(put(large_).value().blobLoc, standalone);
  EXPECT_EQ(entry.compressionType, BlobLoc::kLZ4) << "known from now on";

  forget();
  entry.itemChecksum = "md5:00";
  EXPECT_TRUE(put(large_).value().uploaded);
  forget();
  ++entry.length;
  EXPECT_TRUE(put(large_).value().uploaded);
}

// --- Removing ---

class BackupSetWriterRemovalTest : public BackupSetWriterTest {
 protected:
  // A record of a folder with a file in a folder. Both records share one blob.
  BackupRecord putRecord(int number) {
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
  void refuseRemoval(const Result<>& refusal) {
    fs_->beforeChange = [=](std::string_view change, auto&) { return change == "remove" ? refusal : Result<>(); };
  }
  const Result<> s3Refusal_ = refuse("S3ServiceErrorDomain", -51002, {{"HTTPStatusCode", int64_t{403}}});
};

TEST_F(BackupSetWriterRemovalTest, RemovesWhatNoRecordReaches) {
  const auto first = putRecord(1), second = putRecord(2);
  ASSERT_TRUE(put(Bytes(20'000'001, 7)));  // in no record
  ASSERT_TRUE(writer_->deleteBackupRecordWithRelativePath(first.relativePath(), nullptr));
  ASSERT_TRUE(clean());
  EXPECT_THAT(lines_, ElementsAre("Removing unreferenced data: removed 2 unreferenced folder listings",
                                  "Removing unreferenced data: deleting 1 unreferenced pack file(s)"));
  const auto left = index_.packedBlobs;
  EXPECT_THAT(left, SizeIs(2));
  EXPECT_THAT(files(), SizeIs(4)) << "two packs of blobs, one of trees, one record";
  for (const auto& [id, blob] : left) EXPECT_THAT(read(blob.blobLoc), testing::AnyOf("shared", "2"));

  ASSERT_TRUE(writer_->deleteBackupRecordWithRelativePath(second.relativePath(), nullptr));
  ASSERT_TRUE(writer_->deleteBackupRecordWithRelativePath(second.relativePath(), nullptr)) << "gone already";
  ASSERT_TRUE(clean());
  EXPECT_THAT(files(), IsEmpty());
  EXPECT_THAT(index_.packFiles, IsEmpty());
  EXPECT_THAT(index_.unpackedBlobs, IsEmpty());
}

TEST_F(BackupSetWriterRemovalTest, SparesTheDataOfRecordsThatTheIndexLacks) {
  putRecord(1);
  const auto before = files();
  index_.records.clear();  // the power went between the record's upload and its row
  start();
  ASSERT_TRUE(clean());
  EXPECT_EQ(files(), before);
  EXPECT_THAT(index_.records, SizeIs(1));
  EXPECT_THAT(lines_, IsEmpty());

  // Nobody knows what such a record needs, so everything stays.
  ASSERT_TRUE(put("unreferenced"));
  for (int reason : {1, 2}) {
    if (reason == 1) index_.records.clear(), index_.trees.clear();
    if (reason == 2) index_.unreadableRecords = 1;
    start();
    lines_.clear();
    ASSERT_TRUE(clean());
    EXPECT_EQ(files(), before);
    EXPECT_THAT(lines_, ElementsAre(HasSubstr("skipped"))) << reason;
  }
}

TEST_F(BackupSetWriterRemovalTest, ARecordThatCannotBeReadEndsTheRemoval) {
  const auto record = putRecord(1);
  index_.records.clear();
  fs_->files[record.relativePath()].resize(10);
  CachedFile(slfs_, uuid_, record.relativePath()).removeCachedFile();
  start();
  EXPECT_FALSE(clean());
  EXPECT_THAT(index_.trees, SizeIs(2));
}

TEST_F(BackupSetWriterRemovalTest, KeepsWhatIsLocked) {
  const auto record = putRecord(1);
  refuseRemoval(s3Refusal_);
  EXPECT_FALSE(writer_->deleteBackupRecordWithRelativePath(record.relativePath(), nullptr)) << "there are no locks";
  start(false, 30);
  EXPECT_TRUE(writer_->deleteBackupRecordWithRelativePath(record.relativePath(), nullptr));
  EXPECT_THAT(index_.records, SizeIs(1)) << "its data must stay too";

  const Bytes large(20'000'001, 7);
  ASSERT_TRUE(put(large));
  auto& blob = index_.unpackedBlobs.begin()->second;
  ASSERT_TRUE(clean());
  EXPECT_TRUE(blob.valid);
  EXPECT_FALSE(put(large).value().uploaded);

  const std::string text = "retained until then, until 2050-01-02T03:04:05.5Z.";
  refuseRemoval(refuse("GoogleCloudStorageErrorDomain", -12, {{"errorMessage", text}}));
  ASSERT_TRUE(clean());
  EXPECT_TRUE(blob.valid);
  EXPECT_EQ(blob.entry.lockedUntil, dateFromSeconds(2'524'705'445.5));
}

TEST_F(BackupSetWriterRemovalTest, TriesAgainWhatFailed) {
  const auto record = putRecord(1);
  ASSERT_TRUE(put(Bytes(20'000'001, 7)));
  ASSERT_TRUE(writer_->deleteBackupRecordWithRelativePath(record.relativePath(), nullptr));
  refuseRemoval(refuse("Test", 1));
  EXPECT_FALSE(clean());
  EXPECT_THAT(index_.packFiles, SizeIs(2));
  refuseRemoval(refuse("Test", -2));  // somebody else has removed them
  EXPECT_TRUE(clean());
  EXPECT_THAT(index_.packFiles, IsEmpty());
  EXPECT_THAT(index_.unpackedBlobs, IsEmpty());
}

TEST_F(BackupSetWriterRemovalTest, RemovesAFolderWithoutRecords) {
  const auto record = putRecord(1);
  const std::string info = at("backupfolders/A/backupfolder.json");
  const auto removeFolder = [&] { return writer_->deleteBackupFolderIfEmpty("A", nullptr); };
  fs_->files[info];
  EXPECT_EQ(removeFolder(), false) << "a record is listed";
  index_.records.clear();
  EXPECT_EQ(removeFolder(), false) << "a record is there";
  fs_->files.erase(record.relativePath());
  const std::string records = at("backupfolders/A/backuprecords/");
  fs_->files[records + "stray"];
  EXPECT_EQ(removeFolder().error().description(), "unexpected file " + records + "stray");
  fs_->files.erase(records + "stray");
  fs_->files[records + ".DS_Store"];
  EXPECT_EQ(removeFolder(), false);
  EXPECT_TRUE(fs_->files.contains(info));
  EXPECT_EQ(removeFolder(), true);
  EXPECT_FALSE(fs_->files.contains(info));
}

}  // namespace
}  // namespace kiv
