#pragma once

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <thread>

#include "core/base/Text.h"
#include "core/crypto/Random.h"
#include "storage/ItemFS.h"

// What every ItemFS must do. The tests of a provider include this file once and say where to work:
//
//   INSTANTIATE_TEST_SUITE_P(LocalItemFS, ItemFSContract,
//                            testing::Values([] { return std::make_unique<LocalPlace>(); }));
namespace kiv {

// An empty place at a provider, real or fake. What it holds is removed together with this object.
class ItemFSPlace {
 public:
  virtual ~ItemFSPlace() = default;
  // May be called several times, always for the same place. Null when this machine can't have one: the tests are
  // skipped.
  virtual std::unique_ptr<ItemFS> open() = 0;
  virtual std::string path() const = 0;  // all objects of the tests lie below it
  virtual bool storesEmptyFiles() const { return true; }
  // Breaks the connection at the end of the next write, which the provider repeats. False where that can't be done.
  virtual bool disturbNextWrite() { return false; }
  // True for servers with this fault: while an object is replaced, readers may not find it.
  virtual bool losesReplacedObjects() const { return false; }
};

class ItemFSContract : public testing::TestWithParam<std::function<std::unique_ptr<ItemFSPlace>()>> {
 protected:
  void SetUp() override {
    if (!fs_) GTEST_SKIP() << "no place to test this provider here";
  }
  std::string at(std::string_view relativePath) const {
    return stringByAppendingPathComponent(place_->path(), relativePath);
  }
  Result<Item> create(ByteView contents, std::string_view relativePath) {
    return fs_->createFile(contents, at(relativePath), {}, {}, nullptr, nullptr);
  }
  Result<Bytes> contents(std::string_view relativePath) {
    return fs_->contentsOfFileAtPath(at(relativePath), true, nullptr, nullptr);
  }
  Result<uint64_t> read(std::optional<ByteRange> range, std::string_view relativePath, ByteSpan buffer) {
    return fs_->readContentsOfRange(range, at(relativePath), buffer, nullptr, nullptr);
  }
  std::vector<std::string> names(std::string_view relativePath) {
    const auto items = fs_->itemsByNameInDirectory(at(relativePath), false, nullptr).value();
    std::vector<std::string> names;
    for (const auto& [name, item] : items) names.push_back(name);
    return names;
  }

  // The content tells which file it is and how long, so that a reader knows whether it saw a whole file.
  static Bytes recognisable(uint8_t seed) {
    return Bytes(200'000 + size_t{seed} * 10'000, static_cast<uint8_t>(seed + 1));
  }
  static bool isWhole(const Bytes& contents) {
    return !contents.empty() && contents == recognisable(static_cast<uint8_t>(contents[0] - 1));
  }

  const std::unique_ptr<ItemFSPlace> place_ = GetParam()();
  const std::unique_ptr<ItemFS> fs_ = place_->open();
};

struct RefusingDelegate final : OpDelegate, DataTransferDelegate {
  Result<> opShouldContinue() override { return refusal; }
  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override { return {}; }
  Result<> dataTransferShouldContinue() override { return {}; }
  Result<> dataTransferDidUploadBytes(uint64_t count) override {
    uploaded += count;
    return refusal;
  }
  void dataTransferDidRestart() override {
    uploaded = 0;
    ++restarts;
  }
  void dataTransferDidCompleteWithError(const Error* error) override { ends.push_back(error ? error->code() : 0); }

  Result<> refusal = fail("Test", 77, "stopped");
  uint64_t uploaded = 0;
  int restarts = 0;
  std::vector<int64_t> ends;
};

TEST_P(ItemFSContract, WritesReadsAndReplaces) {
  // The last object is shorter than the one that it replaces.
  for (const size_t size : {0, 1, 3'000'000, 1'000}) {
    SCOPED_TRACE(size);
    if (size == 0 && !place_->storesEmptyFiles()) continue;
    const Bytes written = dataWithRandomBytesOfLength(size);
    const auto created = create(written, "new/folders/object");
    ASSERT_TRUE(created) << created.error().description();
    EXPECT_EQ(created->name, "object");
    EXPECT_EQ(created->fileSize, size);
    EXPECT_EQ(contents("new/folders/object"), written);

    const auto item = fs_->itemAtPath(at("new/folders/object"), nullptr).value();
    EXPECT_EQ(item.name, "object");
    EXPECT_EQ(item.fileSize, size);
    EXPECT_FALSE(item.isDirectory);
    EXPECT_EQ(names("new/folders"), std::vector<std::string>{"object"});

    Bytes whole(size + 1);
    ASSERT_GE(read(std::nullopt, "new/folders/object", whole).value(), size);
    whole.resize(size);
    EXPECT_EQ(whole, written);
  }
}

TEST_P(ItemFSContract, ReadsRanges) {
  const Bytes written = dataWithRandomBytesOfLength(100'000);
  ASSERT_TRUE(create(written, "object"));
  for (const auto [location, length] : {ByteRange{0, 10}, ByteRange{5'000, 60'000}, ByteRange{99'999, 1}}) {
    Bytes part(length);
    EXPECT_EQ(read(ByteRange{location, length}, "object", part), length);
    EXPECT_TRUE(std::ranges::equal(part, ByteView(written).subspan(location, length))) << location;
  }
  Bytes buffer(10);
  const auto longer = read(ByteRange{0, 20}, "object", buffer);
  EXPECT_TRUE(!longer || (*longer == 10 && std::ranges::equal(buffer, ByteView(written).first(10))));
  const auto cut = read(std::nullopt, "object", buffer);
  EXPECT_TRUE(!cut || (*cut == 10 && std::ranges::equal(buffer, ByteView(written).first(10))));
  const auto beyond = read(ByteRange{99'995, 10}, "object", buffer);
  EXPECT_TRUE(!beyond || *beyond < 10) << "more than there is";
}

TEST_P(ItemFSContract, ListsOneLevelWithNamesAsTheyAre) {
  const std::vector<std::string> odd = {"%41", "&<x>", "+1", "Zoë", "a b", "it's", "key=v;w", "plain.pack", "日本"};
  for (const auto& name : odd) ASSERT_TRUE(create(bytesOf("12345"), "list/" + name)) << name;
  ASSERT_TRUE(create(bytesOf("x"), "list/subfolder/deeper/object"));

  const auto items = fs_->itemsByNameInDirectory(at("list"), false, nullptr).value();
  ASSERT_EQ(items.size(), odd.size() + 1);
  EXPECT_TRUE(items.at("subfolder").isDirectory);
  for (const auto& name : odd) {
    ASSERT_TRUE(items.contains(name)) << name;
    EXPECT_EQ(items.at(name).name, name);
    EXPECT_EQ(items.at(name).fileSize, 5);
    EXPECT_FALSE(items.at(name).isDirectory);
    EXPECT_EQ(textOf(contents("list/" + name).value()), "12345") << name;
  }
}

TEST_P(ItemFSContract, RemovesWhatIsNamedAndNothingElse) {
  for (const char* path : {"folder/a", "folder/ab", "folder2/a"}) ASSERT_TRUE(create(bytesOf("x"), path));
  ASSERT_TRUE(fs_->removeFileAtPath(at("folder/a"), {}, nullptr));
  EXPECT_EQ(names("folder"), std::vector<std::string>{"ab"});
  (void)fs_->removeFileAtPath(at("folder"), {}, nullptr);  // some providers find no such file, others refuse
  EXPECT_TRUE(contents("folder/ab"));
  ASSERT_TRUE(fs_->removeFileAtPath(at("folder/ab"), {}, nullptr));
  ASSERT_TRUE(fs_->removeDirectoryAtPath(at("folder"), nullptr));
  EXPECT_EQ(names("folder2"), std::vector<std::string>{"a"});
  // A removed folder and file can be made again.
  ASSERT_TRUE(create(bytesOf("x"), "folder/a"));
  EXPECT_EQ(names("folder"), std::vector<std::string>{"a"});
}

TEST_P(ItemFSContract, ListsAfreshWhatOthersHaveChanged) {
  ASSERT_TRUE(create(bytesOf("x"), "folder/below/ours"));
  names("folder");
  names("folder/below");
  const auto other = place_->open();
  for (const char* path : {"folder/below/theirs", "folder/new", "folder/removed"})
    ASSERT_TRUE(other->createFile(bytesOf("x"), at(path), {}, {}, nullptr, nullptr)) << path;
  // Objects are found and removed although the cached listings lack them.
  EXPECT_TRUE(contents("folder/below/theirs"));
  EXPECT_TRUE(fs_->removeFileAtPath(at("folder/removed"), {}, nullptr));
  ASSERT_TRUE(fs_->forgetListings(at("folder")));
  EXPECT_EQ(names("folder"), (std::vector<std::string>{"below", "new"}));
  EXPECT_EQ(names("folder/below"), (std::vector<std::string>{"ours", "theirs"}));
}

TEST_P(ItemFSContract, SaysWhatIsMissing) {
  ASSERT_TRUE(create(bytesOf("x"), "object"));
  for (const char* missing : {"missing", "missing/too", "objec"}) {
    SCOPED_TRACE(missing);
    Bytes buffer(1);
    EXPECT_EQ(fs_->itemAtPath(at(missing), nullptr).error().code(), -2);
    EXPECT_EQ(contents(missing).error().code(), -2);
    EXPECT_TRUE(read(ByteRange{0, 1}, missing, buffer).error().isNotFound());
    const auto removed = fs_->removeFileAtPath(at(missing), {}, nullptr);
    EXPECT_TRUE(removed || removed.error().isNotFound());
    const auto listed = fs_->itemsByNameInDirectory(at(missing), false, nullptr);
    EXPECT_TRUE(listed ? listed->empty() : listed.error().isNotFound());
  }
  EXPECT_TRUE(contents("object"));
}

TEST_P(ItemFSContract, StopsWhenADelegateSaysSo) {
  ASSERT_TRUE(create(bytesOf("x"), "object"));
  RefusingDelegate delegate;
  const auto expectStopped = [](const auto& result) { EXPECT_EQ(result.error().code(), 77); };
  Bytes buffer(1);
  expectStopped(fs_->itemsByNameInDirectory(at(""), false, &delegate));
  expectStopped(fs_->itemAtPath(at("object"), &delegate));
  expectStopped(fs_->contentsOfFileAtPath(at("object"), true, nullptr, &delegate));
  expectStopped(fs_->readContentsOfRange(ByteRange{0, 1}, at("object"), buffer, nullptr, &delegate));
  expectStopped(fs_->createFile(bytesOf("x"), at("other"), {}, {}, nullptr, &delegate));
  expectStopped(fs_->removeFileAtPath(at("object"), {}, &delegate));
  EXPECT_EQ(fs_->itemAtPath(at("other"), nullptr).error().code(), -2);
  EXPECT_TRUE(contents("object"));

  expectStopped(fs_->createFile(bytesOf("four"), at("third"), {}, {}, &delegate, nullptr));
  delegate.refusal = {};
  delegate.uploaded = 0;
  EXPECT_TRUE(fs_->createFile(bytesOf("four"), at("third"), {}, {}, &delegate, nullptr));
  EXPECT_EQ(delegate.uploaded, 4);
}

TEST_P(ItemFSContract, CountsEachByteOnceAndEndsOnce) {
  const Bytes written = dataWithRandomBytesOfLength(500'000);
  for (const bool isDisturbed : {false, true}) {
    const bool isRepeated = isDisturbed && place_->disturbNextWrite();
    RefusingDelegate delegate;
    delegate.refusal = {};
    ASSERT_TRUE(fs_->createFile(written, at("counted/object"), {}, {}, &delegate, &delegate));
    EXPECT_EQ(delegate.uploaded, written.size());
    // A service that has kept the bytes needs no restart. A provider that connects again, and only then learns that the
    // upload ended with the old connection, needs two.
    EXPECT_LE(delegate.restarts, isRepeated ? 2 : 0);
    EXPECT_LE(delegate.ends.size(), 1);
    EXPECT_THAT(delegate.ends, testing::Each(0));
    EXPECT_EQ(names("counted"), std::vector<std::string>{"object"});
    EXPECT_EQ(contents("counted/object"), written);
  }
}

TEST_P(ItemFSContract, ServesManyThreads) {
  constexpr int kThreads = 8, kObjects = 20;
  ASSERT_TRUE(create(recognisable(0), "shared"));
  std::atomic<int> failures = 0;
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; thread++) {
      threads.emplace_back([&, thread] {
        for (int i = 0; i < kObjects; i++) {
          // All threads make the same directories, and replace one object while others read it.
          const std::string path = fmt::format("packs/{:02}/{}", i, thread);
          const Bytes own = recognisable(static_cast<uint8_t>(thread));
          if (!create(own, path) || contents(path) != own) failures++;
          if (!create(own, "shared")) failures++;
          const auto seen = contents("shared");
          const bool isLost = !seen && seen.error().isNotFound() && place_->losesReplacedObjects();
          if (!isLost && (!seen || !isWhole(*seen))) failures++;
        }
      });
    }
  }
  EXPECT_EQ(failures, 0);
  for (int i = 0; i < kObjects; i++) EXPECT_EQ(names(fmt::format("packs/{:02}", i)).size(), kThreads);
}

TEST_P(ItemFSContract, LeavesNoPartialObjectOfAKilledWriter) {
  int stuck = 0;
  for (int round = 0; round < 10; round++) {
    int started[2];
    ASSERT_EQ(::pipe(started), 0);
    const pid_t writer = ::fork();
    if (writer == 0) {
      const auto fs = place_->open();
      for (uint8_t i = 0;; i = (i + 1) % 100) {  // again and again over the same objects
        if (!fs->createFile(recognisable(i), at(fmt::format("killed/{}", i % 10)), {}, {}, nullptr, nullptr)) _exit(1);
        if (i == 0 && ::write(started[1], "x", 1) != 1) _exit(1);
      }
    }
    ::close(started[1]);
    // A place with threads of its own may leave the forked child a lock that nobody releases. Then another child is
    // made.
    if (pollfd ready{started[0], POLLIN, 0}; ::poll(&ready, 1, 20'000) == 0) {
      ::kill(writer, SIGKILL);
      ::waitpid(writer, nullptr, 0);
      ::close(started[0]);
      ASSERT_LT(++stuck, 10);
      --round;
      continue;
    }
    char byte;
    EXPECT_EQ(::read(started[0], &byte, 1), 1) << "the first write failed";
    ::close(started[0]);
    std::this_thread::sleep_for(std::chrono::milliseconds(7 * round));
    ::kill(writer, SIGKILL);
    int status = 0;
    ASSERT_EQ(::waitpid(writer, &status, 0), writer);
    ASSERT_TRUE(WIFSIGNALED(status)) << "a write failed";
    for (const auto& name : names("killed")) ASSERT_TRUE(isWhole(contents("killed/" + name).value())) << name;
  }
}

}  // namespace kiv
