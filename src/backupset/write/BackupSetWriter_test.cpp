#include "backupset/write/BackupSetWriter.h"

#include <future>
#include <set>
#include <thread>

#include "backupset/read/BackupRecordReader.h"
#include "backupset/write/TestWriter.h"
#include "core/crypto/DropboxHash.h"
#include "core/crypto/MD5Hash.h"
#include "core/crypto/QuickXorHash.h"
#include "core/crypto/Random.h"
#include "core/crypto/SHA1Hash.h"

namespace kiv {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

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

// Copies of a file lie side by side, so that workers meet them at the same time.
TEST_F(BackupSetWriterTest, StoresWhatSeveralPutAtOnceOnlyOnce) {
  fs_->beforeChange = [](auto, auto&) -> Result<> {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return {};
  };
  for (const Bytes& blob : {Bytes(10, 1), Bytes(20'000'001)}) {
    std::atomic<int> uploaded = 0;
    std::vector<std::jthread> workers;
    for (int i = 0; i < 4; ++i)
      workers.emplace_back([&] {
        BufferSet buffers("test");
        uploaded += writer_->putBlob(blob, "test", "A", buffers, {}).value().uploaded;
      });
    workers.clear();
    EXPECT_EQ(uploaded, 1) << blob.size();
  }
}

// When a slow line breaks, two objects that go up side by side are both lost.
TEST_F(BackupSetWriterTest, LargeObjectsTakeTurnsUntilTheLineIsKnownToBeFast) {
  std::atomic<int> goingUp = 0, patience = 300;
  std::atomic<bool> wentTogether = false;
  fs_->beforeChange = [&](auto, auto&) -> Result<> {
    if (++goingUp == 2) wentTogether = true;
    for (int i = 0; i < patience && !wentTogether; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    --goingUp;
    return {};
  };
  const auto putTwo = [&](size_t length, size_t otherLength) {
    const std::jthread other([&, blob = dataWithRandomBytesOfLength(otherLength)] {
      BufferSet buffers("test");
      EXPECT_TRUE(writer_->putBlob(blob, "test", "A", buffers, {}));
    });
    EXPECT_TRUE(put(dataWithRandomBytesOfLength(length)));
  };
  putTwo(20'000'000, 19'000'000);
  putTwo(20'000'000, 20'000'001);  // the first fills the pack up
  EXPECT_THAT(files(), testing::SizeIs(2));
  EXPECT_FALSE(wentTogether);
  patience = 10'000;
  putTwo(20'000'001, 20'000'001);
  EXPECT_TRUE(wentTogether);
}

// Over a slow line, an upload takes minutes.
TEST_F(BackupSetWriterTest, PutsOtherBlobsWhileOneGoesUp) {
  std::promise<void> began, mayEnd;
  fs_->beforeChange = [&](auto, auto&) -> Result<> {
    began.set_value();
    mayEnd.get_future().wait();
    return {};
  };
  auto slow = std::async(std::launch::async, [&] {
    BufferSet buffers("test");
    return writer_->putBlob(Bytes(20'000'001), "test", "A", buffers, {}).has_value();
  });
  began.get_future().wait();
  auto others = std::async(std::launch::async, [&] {
    for (int i = 0; i < 10'000; ++i)
      if (!put(std::to_string(i))) return false;
    return true;
  });
  EXPECT_EQ(others.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  mayEnd.set_value();
  EXPECT_TRUE(slow.get() && others.get());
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
    // These rows must be in the file, which is all that a crash leaves.
    EXPECT_THAT(rowsOf(cacheDir_, "SELECT committed, COUNT(*) FROM pack_files GROUP BY 1"), ElementsAre("1|2"));
    EXPECT_THAT(rowsOf(cacheDir_, "SELECT COUNT(*) FROM tree_packed_blob_refs, packed_blobs b, trees t "
                                  "WHERE b.id = referred_to_packed_blob_id AND t.id = referring_tree_id"),
                ElementsAre("1"));
    return {};
  };
  ASSERT_TRUE(writer_->putBackupRecord(record(root), {}));
  EXPECT_EQ(read(shared), "shared");
  const BackupRecordReader reader(slfs_, uuid_, decryptor_.get());
  const auto stored = reader.latestCompleteBackupRecordForBackupFolderUUID("A", nullptr).value();
  EXPECT_EQ(*stored.node->treeBlobLoc, root);
  EXPECT_THAT(rows("SELECT relative_path FROM backup_records"), ElementsAre(stored.relativePath()));
}

TEST_F(BackupSetWriterTest, LocksWhatItStores) {
  const UploadOptions options{.objectLockDays = 10, .objectLockUpdateIntervalDays = 5};
  const auto days = std::chrono::duration_cast<std::chrono::hours>(*options.lockUntil() - now()).count() / 24.0;
  EXPECT_NEAR(days, 15, 0.1);
  ASSERT_TRUE(writer_->putBlob(bytesOf("x"), "test", "A", buffers_, options));
  const auto root = putTree("file", {});
  ASSERT_TRUE(writer_->putBackupRecord(record(root), options));
  EXPECT_THAT(rows("SELECT * FROM pack_files WHERE locked_until IS NULL"), IsEmpty());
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

// The index or the storage location can be a copy of an earlier day.
TEST_F(BackupSetWriterTest, StoresAgainWhatIsGone) {
  const Bytes large(20'000'001, 7);
  const auto older = put("twice").value().blobLoc;
  const auto store = [&] { ASSERT_TRUE(writer_->putBackupRecord(record(putTree("folder", {})), {})); };
  store();
  execute("UPDATE packed_blobs SET valid = 0");
  const auto newer = put("twice").value().blobLoc, alone = put("alone").value().blobLoc;
  const auto standalone = put(large).value().blobLoc;
  const Node node{.dataBlobLocs = {alone}};
  const auto tree = putTree("file", node);
  execute("UPDATE packed_blobs SET valid = 1");
  store();
  start();
  fs_->requests.clear();
  EXPECT_EQ(put("alone").value().blobLoc, alone);
  EXPECT_EQ(put("twice").value().blobLoc, newer);
  EXPECT_EQ(fs_->requests["item " + *alone.relativePath], 1) << "for each pack";

  for (const auto& each : {alone, standalone, tree}) fs_->files.erase(*each.relativePath);
  start();
  EXPECT_EQ(put("twice").value().blobLoc, older) << "another copy";
  EXPECT_TRUE(put("alone").value().uploaded);
  EXPECT_TRUE(put(large).value().uploaded);
  EXPECT_NE(putTree("file", node), tree);
}

// Somebody has deleted files, or a file system was repaired.
TEST_F(BackupSetWriterTest, LooksForAllLostPacksWithOneListingOfEachDirectory) {
  std::vector<std::string> texts, packs;
  std::set<std::string> directories;
  for (int i = 0; packs.size() < 4; ++i) {
    const std::string text = std::to_string(i), pack = *put(text).value().blobLoc.relativePath;
    ASSERT_TRUE(writer_->putBackupRecord(record(putTree(text, {})), {}));
    if (!directories.insert(stringByDeletingLastPathComponent(pack)).second) continue;
    texts.push_back(text);
    packs.push_back(pack);
  }
  const auto files = fs_->files;
  const std::string &late = packs[2], damaged = stringByDeletingLastPathComponent(packs[3]);
  std::atomic<int> countOfItems = 0;
  fs_->beforeRead = [&](std::string_view request, const std::string& path) -> Result<> {
    const std::lock_guard lock(fs_->mutex);
    if (path.starts_with(damaged)) return fail(posixError(EIO, path));
    if (request == "list" && late.starts_with(path)) fs_->files.erase(late);
    if (path == late) fs_->files[late] = files.at(late);
    countOfItems += request == "item";
    return {};
  };
  for (const int lost : {0, 1}) fs_->files.erase(packs[lost]);
  start();
  for (const int i : {0, 2, 3}) EXPECT_EQ(put(texts[i]).value().uploaded, i != 2);
  EXPECT_EQ(writer_->countOfLostPacks(), 3U) << "a late listing says nothing";

  fs_->files[packs[0]] = files.at(packs[0]);
  countOfItems = 0;
  start();
  ASSERT_TRUE(writer_->findLostPacks(nullptr));
  EXPECT_EQ(writer_->countOfLostPacks(), 2U) << "the first one is back";
  EXPECT_EQ(countOfItems, 0);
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
  EXPECT_EQ(writer_->newlyLostPack(), blob.relativePath) << "a validation tells";
  EXPECT_EQ(put("small").value().blobLoc, newBlob.blobLoc) << "not stored yet, and good";
  const auto newTree = putTree("file", node);
  EXPECT_NE(newTree, tree);
  EXPECT_EQ(putTree("file", node), newTree);

  // The provider's checksum counts for a standalone object, so this damage is not seen.
  EXPECT_FALSE(put(large_).value().uploaded);
  EXPECT_EQ(requests("range " + *standalone.relativePath), 1) << "the header";
  // When the checksum is missing or differs, the object is read, and the damage is seen.
  for (const std::string checksum : {"NULL", "'md5:00'"}) {
    execute("UPDATE unpacked_blobs SET item_checksum = " + checksum);
    const auto replacement = put(large_).value();
    EXPECT_TRUE(replacement.uploaded);
    EXPECT_FALSE(put(large_).value().uploaded);
    execute("UPDATE unpacked_blobs SET item_checksum = 'md5:00'");
    EXPECT_FALSE(put(large_).value().uploaded) << "S3's checksum was no MD5, and the object is good";
    damage(replacement.blobLoc);
  }
}

// The line dropped while an object was checked, and the run ended. The next run keeps the nodes of unchanged files.
TEST_F(BackupSetWriterValidationTest, AnObjectThatCouldNotBeCheckedMayStillBeReferredTo) {
  const Node unchanged{.dataBlobLocs = {put(large_).value().blobLoc}};
  storeAndValidate();
  const auto drop = [](auto...) -> Result<> { return fail("Test", 1, "line dropped"); };
  fs_->beforeRead = [&](std::string_view request, auto&) { return request == "item" ? Result<>() : drop(); };
  fs_->beforeChange = drop;
  EXPECT_FALSE(put(large_));
  fs_->beforeRead = fs_->beforeChange = nullptr;
  start();
  EXPECT_EQ(putTree("file", unchanged).blobIdentifier.size(), 64);
}

TEST_F(BackupSetWriterValidationTest, AnObjectIsNotDamagedBecauseTheLineIsDown) {
  const Node node{.itemSize = 1};
  const auto blob = put("small").value().blobLoc, standalone = put(large_).value().blobLoc;
  const auto tree = putTree("file", node);
  storeAndValidate();
  const Tree sameTree({{"file", std::make_shared<const Node>(node)}});
  fs_->beforeRead = [](std::string_view request, auto&) -> Result<> {
    if (request == "item") return {};
    return fail(kURLErrorDomain, -1005, "line dropped");
  };
  EXPECT_FALSE(put("small"));
  EXPECT_FALSE(put(large_));
  EXPECT_FALSE(writer_->putTree(sameTree, "A", buffers_, {}));
  fs_->beforeRead = nullptr;
  EXPECT_EQ(put("small").value().blobLoc, blob);
  EXPECT_EQ(put(large_).value().blobLoc, standalone);
  EXPECT_EQ(putTree("file", node), tree);
}

TEST_F(BackupSetWriterValidationTest, ComputesTheChecksumsOfAllProviders) {
  const std::string path = *put(large_).value().blobLoc.relativePath;
  storeAndValidate();
  const ByteView stored = fs_->files[path];
  for (const auto& checksum :
       {"md5:" + MD5Hash::hashData(stored), "sha1:" + SHA1Hash::hashData(stored),
        "dropbox:" + DropboxHash::hashData(stored), "quickXorHash:" + QuickXorHash::hashData(stored)}) {
    execute("UPDATE unpacked_blobs SET item_checksum = '" + checksum + "'");
    EXPECT_FALSE(put(large_).value().uploaded) << checksum;
  }
  EXPECT_EQ(requests("range " + path), 4) << "the headers, and no contents";
  EXPECT_EQ(requests("whole " + path), 0);
}

TEST_F(BackupSetWriterValidationTest, ChecksWhatOnlyAListingKnows) {
  const auto standalone = put(large_).value().blobLoc;
  const auto forget = [&] {
    execute("UPDATE unpacked_blobs SET stretch_encryption_key = NULL, compression_type = NULL");
  };
  forget();
  EXPECT_EQ(put(large_).value().blobLoc, standalone);
  EXPECT_THAT(rows("SELECT compression_type FROM unpacked_blobs"), ElementsAre("2")) << "known from now on";

  forget();
  execute("UPDATE unpacked_blobs SET item_checksum = 'md5:00'");
  damage(standalone);
  EXPECT_TRUE(put(large_).value().uploaded);
  forget();
  execute("UPDATE unpacked_blobs SET length = length + 1");
  EXPECT_TRUE(put(large_).value().uploaded);
}

}  // namespace
}  // namespace kiv
