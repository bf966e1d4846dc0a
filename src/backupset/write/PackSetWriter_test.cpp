#include "backupset/write/PackSetWriter.h"

#include <atomic>
#include <future>
#include <thread>

#include "backupset/index/TestIndex.h"
#include "backupset/read/TestLocation.h"

namespace kiv {
namespace {

using testing::IsEmpty;
using testing::SizeIs;

enum Kind { kBlob, kLargeBlob, kTree };

class PackSetWriterTest : public TestLocation, public TestIndex {
 protected:
  // Length and filling of an object follow from its number.
  static Bytes object(int number, size_t length) { return Bytes(length, static_cast<uint8_t>(number % 255 + 1)); }
  Result<BlobLoc> add(Kind kind, int number, size_t length) {
    const Bytes bytes = object(number, length);
    if (kind == kTree) return packs_.addLZ4CompressedTree(Tree({}), bytes, std::to_string(number), {});
    return packs_.addLZ4CompressedBlob(bytes, kind == kLargeBlob, std::to_string(number), {});
  }
  Bytes stored(const BlobLoc& blobLoc) const {
    const std::lock_guard lock(fs_->mutex);
    const Bytes& file = fs_->files[*blobLoc.relativePath];
    if (file.size() < blobLoc.offset + blobLoc.length) return {};
    const auto start = file.begin() + static_cast<ptrdiff_t>(blobLoc.offset);
    return Bytes(start, start + static_cast<ptrdiff_t>(blobLoc.length));
  }
  void failUploads() {
    fs_->beforeChange = [](auto...) -> Result<> { return fail("Test", 28, "disk full"); };
  }

  MemoryAllowance memory_;
  UploadTurns turns_{true};
  PackSetWriter packs_{uuid_, "ONEZONE_IA", slfs_, *db_, memory_, turns_};
};

TEST_F(PackSetWriterTest, StoresAPackOnceItIsFull) {
  constexpr size_t kRest = 20'000;
  struct Case {
    Kind kind;
    size_t threshold;
    std::string directory, storageClass;
  };
  for (const auto& [kind, threshold, directory, storageClass] :
       {Case{kBlob, 5'000'000, at("blobpacks/"), "ONEZONE_IA"},
        Case{kLargeBlob, 40'000'000, at("largeblobpacks/"), "ONEZONE_IA"},
        Case{kTree, 4'000'000, at("treepacks/"), "STANDARD"}}) {
    fs_->files.clear();
    const auto first = add(kind, 1, threshold - kRest).value();
    const auto second = add(kind, 2, kRest).value();
    EXPECT_THAT(fs_->files, IsEmpty()) << directory;
    EXPECT_TRUE(packs_.holdsPack(*first.relativePath));
    const auto third = add(kind, 3, kRest).value();
    ASSERT_THAT(fs_->files, SizeIs(1)) << directory;
    EXPECT_FALSE(packs_.holdsPack(*first.relativePath));

    // "/{set}/{directory}/{2 characters}/{34 characters}.pack"
    const std::string path = fs_->files.begin()->first;
    EXPECT_TRUE(path.starts_with(directory) && path.size() == directory.size() + 2 + 1 + 34 + 5) << path;
    EXPECT_EQ(*first.relativePath, path);
    EXPECT_EQ(second.offset, threshold - kRest);
    EXPECT_EQ(second.isLargePack, kind == kLargeBlob);
    EXPECT_EQ(stored(first), object(1, threshold - kRest));
    EXPECT_EQ(stored(second), object(2, kRest));
    EXPECT_EQ(stored(third), object(3, kRest));
    EXPECT_EQ(rows("SELECT storage_class, committed, length FROM pack_files ORDER BY id").back(),
              fmt::format("{}|1|{}", storageClass, threshold + kRest));

    const auto next = add(kind, 1, 5).value();
    EXPECT_NE(*next.relativePath, path);
    EXPECT_EQ(next.offset, 0);
    const auto again = add(kind, 1, 5).value();
    EXPECT_EQ(again == next, kind == kTree) << "a tree lies in a pack once";
    ASSERT_TRUE(packs_.commitPackFiles({}));
  }
  fs_->files.clear();
  EXPECT_TRUE(packs_.commitPackFiles({}));
  EXPECT_THAT(fs_->files, IsEmpty()) << "nothing to store";
  const auto empty = packs_.addLZ4CompressedBlob({}, false, "empty", {}).value();
  ASSERT_TRUE(packs_.commitPackFiles({}));
  EXPECT_TRUE(fs_->files.contains(*empty.relativePath)) << "others will look for the pack, if only for its 0 bytes";
}

// Without a row in the index, nobody would find the pack's file after a crash.
TEST_F(PackSetWriterTest, TheIndexKnowsAPackBeforeItIsStored) {
  int packs = 0;
  fs_->beforeChange = [&](auto, const std::string& path) -> Result<> {
    ++packs;
    EXPECT_THAT(rowsOf(cacheDir_, "SELECT path || '/' || filename FROM pack_files, relative_dirs rd "
                                  "WHERE rd.id = relative_dir_id AND committed = 0"),
                testing::Contains(path));
    return {};
  };
  ASSERT_TRUE(add(kBlob, 1, 5'000'001));
  ASSERT_TRUE(add(kTree, 2, 100));
  ASSERT_TRUE(packs_.commitPackFiles({}));
  EXPECT_EQ(packs, 2);
}

TEST_F(PackSetWriterTest, KeepsWhatCouldNotBeStored) {
  failUploads();
  const auto first = add(kBlob, 1, 100).value();
  EXPECT_EQ(add(kBlob, 2, 5'000'000).error().description(), "disk full") << "this one filled the pack up";
  const auto tree = add(kTree, 3, 100).value();
  EXPECT_FALSE(packs_.commitPackFiles({}));
  EXPECT_TRUE(packs_.holdsPack(*first.relativePath));

  std::vector<std::string> order;
  fs_->beforeChange = [&](auto, const std::string& path) -> Result<> {
    order.push_back(path);
    return {};
  };
  const auto later = add(kBlob, 4, 100).value();
  ASSERT_TRUE(packs_.commitPackFiles({}));
  EXPECT_THAT(order, testing::ElementsAre(*first.relativePath, *tree.relativePath, *later.relativePath));
  EXPECT_EQ(stored(first), object(1, 100));
  EXPECT_EQ(stored(tree), object(3, 100));
  EXPECT_THAT(rows("SELECT * FROM pack_files WHERE committed = 0"), IsEmpty());
}

TEST_F(PackSetWriterTest, HoldsNoMoreThanAFewPacksInMemory) {
  failUploads();
  int added = 0;
  for (int number = 0; number < 12; ++number) added += add(kLargeBlob, number, 20'000'000).has_value();
  EXPECT_LE(added, 6);
  EXPECT_LE(rows("SELECT * FROM pack_files").size(), 3);
  fs_->beforeChange = nullptr;
  EXPECT_TRUE(add(kLargeBlob, 12, 20'000'000));
  EXPECT_TRUE(packs_.commitPackFiles({}));
}

TEST_F(PackSetWriterTest, GoesOnWhileAPackGoesUp) {
  std::promise<void> began, mayEnd;
  fs_->beforeChange = [&, first = true](auto...) mutable -> Result<> {
    if (!std::exchange(first, false)) return {};
    began.set_value();
    mayEnd.get_future().wait();
    return {};
  };
  auto slow = std::async(std::launch::async, [&] { return add(kBlob, 1, 5'000'001); });
  began.get_future().wait();
  const auto meanwhile = add(kBlob, 2, 100).value();
  const auto tree = add(kTree, 3, 100).value();

  // A commit stores nothing that is newer than the pack on its way, and waits for it.
  auto commit = std::async(std::launch::async, [&] { return packs_.commitPackFiles({}); });
  EXPECT_EQ(commit.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  EXPECT_THAT(fs_->files, IsEmpty());
  mayEnd.set_value();
  EXPECT_TRUE(commit.get());
  EXPECT_EQ(stored(slow.get().value()), object(1, 5'000'001));
  EXPECT_EQ(stored(meanwhile), object(2, 100));
  EXPECT_EQ(stored(tree), object(3, 100));
}

// Many workers, slow uploads of which many fail, commits in between: whatever was handed out before a commit that
// succeeded lies where it was said to.
TEST_F(PackSetWriterTest, LosesNothingUnderLoad) {
  std::atomic<int> uploads = 0;
  fs_->beforeChange = [&](auto...) -> Result<> {
    const int number = ++uploads;
    std::this_thread::sleep_for(std::chrono::milliseconds(number % 5));
    if (number % 3 == 0) return fail("Test", 1, "line dropped");
    return {};
  };
  constexpr int kWorkers = 8, kObjects = 150;
  std::atomic<int> commits = 0;
  const auto work = [&](int worker) {
    std::vector<std::pair<int, BlobLoc>> added;
    for (int i = 0; i < kObjects; ++i) {
      const int number = worker * kObjects + i;
      const auto kind = static_cast<Kind>(number % 3);
      if (const auto blobLoc = add(kind, number, size_t{100'000} + number)) added.emplace_back(number, *blobLoc);
      if (i % 25 != 24 || !packs_.commitPackFiles({})) continue;
      ++commits;
      for (const auto& [number, blobLoc] : added)
        if (stored(blobLoc) != object(number, size_t{100'000} + number)) ADD_FAILURE() << number;
      added.clear();
    }
  };
  {
    std::vector<std::jthread> workers;
    for (int worker = 0; worker < kWorkers; ++worker) workers.emplace_back(work, worker);
  }
  EXPECT_GT(commits, 0);
  while (!packs_.commitPackFiles({})) continue;
  EXPECT_THAT(rows("SELECT * FROM pack_files WHERE committed = 0"), IsEmpty());
  const auto blobLocs = db_->inDatabase([](Connection& db) {
    return allRows(
        db.query("SELECT blob_identifier, path || '/' || filename, offset, pb.length FROM packed_blobs pb "
                 "JOIN pack_files pf ON pf.id = pack_file_id JOIN relative_dirs rd ON rd.id = relative_dir_id"),
        [](const Statement& row) {
          return packed(row.text(0), row.text(1), row.unsignedInteger(2), row.unsignedInteger(3));
        });
  });
  EXPECT_GT(blobLocs->size(), 0);
  for (const auto& blobLoc : *blobLocs)
    EXPECT_EQ(stored(blobLoc), object(std::stoi(blobLoc.blobIdentifier), blobLoc.length));
}

}  // namespace
}  // namespace kiv
