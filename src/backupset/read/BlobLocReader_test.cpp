#include "backupset/read/BlobLocReader.h"

#include <sys/stat.h>

#include <thread>

#include "backupset/read/TestLocation.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Encryptor.h"
#include "core/crypto/SHA1Hash.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

class BlobLocReaderTest : public TestLocation {
 protected:
  // Appends an object to a file.
  BlobLoc put(ByteView plaintext, const std::string& path, bool isPacked, bool isLargePack = false) {
    const Bytes object = encryptor_->encrypt(LZ4Compressor::lz4Deflate(plaintext).value(), true).value();
    Bytes& file = fs_->files[path];
    const std::string name = SHA1Hash::hashData(encryptor_->blobIdSalt(), plaintext);
    const BlobLoc blobLoc{name, isPacked, isLargePack, path, file.size(), object.size()};
    file.insert(file.end(), object.begin(), object.end());
    return blobLoc;
  }
  Result<std::string> read(const BlobLoc& blobLoc) {
    thread_local BufferSet buffers("test");
    const auto plaintext = reader_.readBlob(blobLoc, buffers, nullptr, nullptr);
    if (!plaintext) return fail(plaintext.error());
    return std::string(textOf(*plaintext));
  }

  const std::shared_ptr<const KeySet> keySet_ = std::make_shared<const KeySet>(KeySet::withRandomKeys({}));
  const std::unique_ptr<Encryptor> encryptor_ = Encryptor::create(keySet_).value();
  const std::unique_ptr<Decryptor> decryptor_ = Decryptor::create(keySet_).value();
  BlobLocReader reader_{slfs_, uuid_, decryptor_.get()};
};

TEST_F(BlobLocReaderTest, DownloadsEachPackOnceWhoeverReads) {
  constexpr int kPacks = 40, kObjects = 10;  // more than stay open
  std::vector<BlobLoc> blobLocs;
  for (int i = 0; i < kPacks * kObjects; ++i)
    blobLocs.push_back(put(bytesOf(std::to_string(i)), at(fmt::format("blobpacks/{}.pack", i % kPacks)), true));
  DBLStats stats;
  reader_.setLoaderStats(&stats);
  {
    std::vector<std::jthread> threads;
    for (size_t t = 0; t < 8; ++t)
      threads.emplace_back([&, t] {
        for (size_t i = 0; i < blobLocs.size(); ++i) {
          const size_t index = (i + t) % blobLocs.size();
          EXPECT_EQ(read(blobLocs[index]), std::to_string(index));
        }
      });
  }
  for (const auto& [request, count] : fs_->requests) EXPECT_EQ(count, 1) << request;
  uint64_t bytes = 0;
  for (const auto& [path, contents] : fs_->files) bytes += contents.size();
  EXPECT_EQ(stats.bytesInBucket(DBLStats::kPackDownload), bytes);
}

TEST_F(BlobLocReaderTest, AsksForRangesAndWholeObjects) {
  const std::string pack = at("largeblobpacks/a.pack"), object = at("standardobjects/ab/c0");
  put(bytesOf("first"), pack, true, true);
  EXPECT_EQ(read(put(bytesOf("second"), pack, true, true)), "second");
  EXPECT_EQ(requests("range " + pack), 1);

  BlobLoc blobLoc = put(bytesOf("standalone"), object, false);
  fs_->files[object].resize(blobLoc.length + 2);
  EXPECT_EQ(read(blobLoc), "standalone") << "extra bytes do no harm";
  EXPECT_EQ(requests("whole " + object), 1);
  fs_->files[object].resize(blobLoc.length - 2);
  EXPECT_EQ(read(blobLoc).error().code(), -47);

  blobLoc.relativePath = at("../other set/object");
  EXPECT_FALSE(read(blobLoc));
}

TEST_F(BlobLocReaderTest, ReplacesACopyThatGivesNoTree) {
  const std::string path = at("treepacks/a.pack");
  Bytes& pack = fs_->files[path];
  ASSERT_TRUE(Tree({{"name", std::make_shared<const Node>()}}).writeToData(pack));
  const BlobLoc blobLoc{SHA1Hash::hashData(pack), true, false, path, 0, pack.size(), true, BlobLoc::kNone};
  CachedFile(slfs_, uuid_, path).keepCopy(Bytes(pack.size(), 'x'));

  BlobLocReader reader(slfs_, uuid_, nullptr);
  BufferSet buffers("test");
  const auto tree = reader.treeWithBlobLoc(blobLoc, buffers, nullptr);
  ASSERT_TRUE(tree);
  EXPECT_TRUE(tree->childNodeWithName("name"));
}

TEST_F(BlobLocReaderTest, KeepsDamagedObjectsWhereOnlyWeCanReadThem) {
  const std::string path = at("standardobjects/ab/c0"), directory = kTestRoot.directory + "/tmp/Kiv/corruptObjects";
  BlobLoc blobLoc = put(bytesOf("text"), path, false);
  fs_->files[path].back() ^= 1;
  EXPECT_TRUE(read(blobLoc).error().isErrorWithDomain(Decryptor::errorDomain, -47));
  EXPECT_EQ(contentsOfFile(directory + "/" + blobLoc.blobIdentifier), fs_->files[path]);
  struct stat status;
  ASSERT_EQ(::stat(directory.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0700);

  blobLoc.blobIdentifier = "../abc1";
  EXPECT_FALSE(read(blobLoc));
  // Somebody may have put a link in place of the file, or of the directory.
  const std::string victim = kTestRoot.directory + "/victim";
  std::filesystem::create_directory(victim);
  blobLoc.blobIdentifier = "abc2";
  std::filesystem::create_symlink(victim + "/file", directory + "/abc2");
  EXPECT_FALSE(read(blobLoc));
  std::filesystem::remove_all(directory);
  std::filesystem::create_directory_symlink(victim, directory);
  EXPECT_FALSE(read(blobLoc));
  EXPECT_TRUE(std::filesystem::is_empty(victim));
  EXPECT_FALSE(std::filesystem::exists(directory + "/../abc1"));
  std::filesystem::remove(directory);
}

}  // namespace
}  // namespace kiv
