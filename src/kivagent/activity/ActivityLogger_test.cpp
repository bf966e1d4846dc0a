/*
 * Checks the log with a real local file and a storage location in memory. One test writes from
 * four threads and takes each line apart again; the other saves a growing log several times and
 * counts the pages created. The fixture's logger has a fixed job, date and UUID, so the expected
 * paths can be written out, and the destructor removes the local file.
 */
#include "kivagent/activity/ActivityLogger.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <thread>

#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "storage/MemoryItemFS.h"

namespace kiv {
namespace {

// Seconds and nanoseconds. The quarter of a second becomes the 25 at the end of the number in the
// file name.
const Date kStart = dateFromTimespec({1'700'000'000, 250'000'000});

class ActivityLoggerTest : public testing::Test {
 protected:
  ~ActivityLoggerTest() override { std::filesystem::remove(logger_.localLogPath()); }

  std::string page(int number) const { return fmt::format("/B/activitylogs/00170/A/A_page{:05}.dat", number); }
  // A page that is created twice counts twice, so replaced pages show.
  int pagesWritten() const {
    int count = 0;
    for (const auto& [request, times] : fs_->requests)
      if (request.starts_with("create ")) count += times;
    return count;
  }

  MemoryItemFS* const fs_ = new MemoryItemFS;  // slfs_ owns it
  // Takes the pointer in fs_, and so must be declared after it.
  const StorageLocationFS slfs_{{.itemFS = std::unique_ptr<ItemFS>(fs_)}};
  ActivityLogger logger_{ActivityLogger::kUpload, "B", kStart, "A"};
};

TEST_F(ActivityLoggerTest, WritesLinesOfAllThreadsToItsFile) {
  const std::string path = KivAgentConstants::shared().downloadLogsDir + "/upload-00170000000025-A";
  EXPECT_EQ(logger_.localLogPath(), path);
  EXPECT_FALSE(std::filesystem::exists(path));
  {
    // The threads are joined at the end of this block, before the file is read.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([this] {
        for (int line = 0; line < 50; ++line) logger_.writeLine("odd \xFF name");
      });
  }
  std::ifstream file(path);
  int lines = 0;
  for (std::string line; std::getline(file, line); ++lines) {
    int day, year, hour, minute, second;
    char month[4], zone[8], text[32];
    ASSERT_EQ(sscanf(line.c_str(), "%d-%3s-%d %d:%d:%d %7s %31[^\n]", &day, month, &year, &hour, &minute, &second, zone,
                     text),
              8)
        << line;
    // The byte FF can't occur in UTF-8, so the log must hold the replacement character in its
    // place.
    EXPECT_STREQ(text, "odd \uFFFD name");
  }
  EXPECT_EQ(lines, 200);
}

TEST_F(ActivityLoggerTest, StoresPagesAndLaterOnlyWhatIsNew) {
  // There is no local file yet, so the first read fails.
  EXPECT_FALSE(logger_.saveToStorageLocationFS(slfs_, {}, nullptr, nullptr));

  auto keySet = std::make_shared<const KeySet>(KeySet::withRandomKeys(SecretBytes(64)));
  const auto encryptor = Encryptor::create(keySet).value();
  const auto decryptor = Decryptor::create(keySet).value();
  const auto save = [&] {
    return logger_.saveToStorageLocationFS(slfs_, {}, decryptor.get(), encryptor.get()).has_value();
  };

  std::filesystem::create_directories(KivAgentConstants::shared().downloadLogsDir);
  std::ofstream file(logger_.localLogPath());
  // An empty file gives a length of 0, and the loop ends before it makes a page.
  ASSERT_TRUE(save());
  EXPECT_EQ(pagesWritten(), 0);

  Bytes log = dataWithRandomBytesOfLength(13'000'000);
  file << textOf(log) << std::flush;
  // "@" sorts before "A", so this name comes ahead of the pages, and the search for keys must pass
  // over it.
  fs_->files["/B/activitylogs/00170/A/@eaDir"] = Bytes(5);  // network drives add such files
  ASSERT_TRUE(save());
  ASSERT_TRUE(save());
  // 13,000,000 bytes make one page of 10,000,000 and one of 3,000,000. The second save finds both
  // with the same sizes and creates none.
  EXPECT_EQ(pagesWritten(), 2);

  file << "more" << std::string(20, '.') << std::flush;
  ASSERT_TRUE(save());
  // The 24 new bytes belong to the second page, so only that one is created again.
  EXPECT_EQ(pagesWritten(), 3);

  Bytes stored;
  for (int number : {0, 1}) {
    const Bytes text = LZ4Compressor::lz4Inflate(decryptor->decrypt(fs_->files[page(number)], true).value()).value();
    stored.insert(stored.end(), text.begin(), text.end());
  }
  EXPECT_TRUE(stored == contentsOfFile(logger_.localLogPath()).value());
  // Both pages have the same keys, and so the same first bytes behind the HMAC.
  EXPECT_TRUE(
      std::ranges::equal(ByteView(fs_->files[page(0)]).subspan(36, 80), ByteView(fs_->files[page(1)]).subspan(36, 80)));
}

}  // namespace
}  // namespace kiv
