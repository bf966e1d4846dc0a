// Whole backups, from the folder of a plan to a record that another program can read.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <fstream>

#include "TestRuns.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

void write(const fs::path& path, std::string_view text) {
  fs::create_directories(path.parent_path());
  std::ofstream(path) << text;
}

std::string noise(size_t length) {
  std::string text(length, '\0');
  uint32_t state = static_cast<uint32_t>(length);
  for (char& c : text) c = static_cast<char>((state = state * 1'664'525 + 1'013'904'223) >> 24);
  return text;
}

// A bit of everything; answers the number of files and links.
size_t makeTree(const std::string& source) {
  write(source + "/small", "contents");
  write(source + "/empty", "");
  write(source + "/again", "contents");
  write(source + "/packed", noise(300'000));
  write(source + "/chunked", noise(30'000'000));
  write(source + "/a/b/c/d/deep ä", "deep");
  write(source + "/line\nfeed", "odd name");
  fs::create_directories(source + "/a/empty");
  fs::create_symlink("no such file", source + "/a/link");
  ::mkfifo((source + "/a/pipe").c_str(), 0600);
  ::setxattr((source + "/small").c_str(), "user.test", "value", 5, 0);  // where the file system can
  fs::permissions(source + "/small", fs::perms::owner_read);
  write(source + "/sparse", "begin");
  fs::resize_file(source + "/sparse", 5'000'000);
  return 9;
}

void expectClean(const Activity& activity, const TestRuns& runs) {
  EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
  EXPECT_EQ(activity.message, "Idle");
  EXPECT_EQ(activity.errorCount, 0u);
  for (const ActivityError& error : runs.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
}

TEST(BackupRun, StoresATreeOnce) {
  TestRuns runs;
  const size_t files = makeTree(runs.source());
  const Activity first = runs.run();
  expectClean(first, runs);
  EXPECT_EQ(first.totalFiles, files + 1);  // the pipe too
  EXPECT_EQ(first.countOfFiles, files + 1);

  // What was never stored goes, which changes only its directory.
  fs::remove(runs.source() + "/a/pipe");
  const Activity second = runs.run();
  expectClean(second, runs);
  EXPECT_EQ(second.countOfFilesUploaded, 0u);
  EXPECT_EQ(runs.check(), "");

  const auto records = runs.records();
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.records(), records);
}

TEST(BackupRun, FollowsChanges) {
  TestRuns runs;
  makeTree(runs.source());
  fs::remove(runs.source() + "/a/pipe");
  expectClean(runs.run(), runs);

  write(runs.source() + "/small2", "new");
  write(runs.source() + "/packed", noise(300'001));
  write(runs.source() + "/a/link2/file", "a directory");
  fs::remove(runs.source() + "/again");
  fs::remove(runs.source() + "/empty");
  fs::create_directory(runs.source() + "/empty");
  fs::permissions(runs.source() + "/chunked", fs::perms::owner_all);  // not to be read again
  const Activity activity = runs.run();
  expectClean(activity, runs);
  EXPECT_EQ(activity.countOfFilesUploaded, 3u);
  EXPECT_EQ(runs.check(), "");
}

TEST(BackupRun, IsEncrypted) {
  TestRuns runs("geheim");
  makeTree(runs.source());
  fs::remove(runs.source() + "/a/pipe");
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check("geheim"), "");
  const auto records = runs.records();
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.records(), records);
}

TEST(BackupRun, ReportsWhatItCantStore) {
  TestRuns runs;
  write(runs.source() + "/file", "contents");
  write(runs.source() + "/\xff", "a name that is not UTF-8");
  write(runs.source() + "/directory/file", "contents");
  const Activity activity = runs.run();
  EXPECT_EQ(activity.errorCount, 1u);
  ASSERT_THAT(runs.errors, SizeIs(1));
  EXPECT_EQ(runs.errors[0].backupFolderUUID, "FOLDER");
  fs::remove(runs.source() + "/\xff");

  // The next run makes a clean record.
  runs.errors.clear();
  expectClean(runs.run(), runs);
  EXPECT_THAT(runs.records(), SizeIs(2));
  EXPECT_EQ(runs.check(), "");

  // A folder that is gone is no empty folder.
  fs::rename(runs.source(), runs.source() + "2");
  EXPECT_GT(runs.run().errorCount, 0u);
  EXPECT_THAT(runs.records(), SizeIs(2));
}

TEST(BackupRun, KeepsDeletedFiles) {
  TestRuns runs;
  runs.plan.keepDeletedFiles = true;
  write(runs.source() + "/directory/file", "contents");
  write(runs.source() + "/file", "contents");
  expectClean(runs.run(), runs);
  fs::remove_all(runs.source() + "/directory");
  std::shared_ptr<const Node> root;
  runs.recordWasCreated = [&](const BackupRecord& record) { root = record.node; };
  expectClean(runs.run(), runs);
  EXPECT_EQ(root->containedFilesCount, 2u);
  write(runs.source() + "/directory/file", "contents");
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check(), "");
}

TEST(BackupRun, StoresAFolderThatIsAFile) {
  TestRuns runs;
  fs::remove(runs.source());
  write(runs.source(), "contents");
  expectClean(runs.run(), runs);
  const auto records = runs.records();
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.records(), records);
  EXPECT_EQ(runs.check(), "");
}

// Whatever was read while a file changed, the next run sees that it is old.
TEST(BackupRun, ReadsFilesThatChange) {
  TestRuns runs;
  const auto change = [&](size_t i) {
    write(fmt::format("{}/{}", runs.source(), i % 40),
          std::string(i * 7'919 % 400'000, static_cast<char>('a' + i % 26)));
  };
  for (size_t i = 0; i < 40; ++i) change(i);
  {
    std::jthread changes([&](const std::stop_token& stop) {
      for (size_t i = 0; !stop.stop_requested(); ++i) change(i);
    });
    for (int i = 0; i < 5; ++i) runs.run();
  }
  runs.errors.clear();
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check(), "");
}

TEST(BackupRun, GoesOnAfterACheckpoint) {
  TestRuns runs;
  constexpr size_t kFiles = 3'000;
  for (size_t i = 0; i < kFiles; ++i)
    write(fmt::format("{}/{}/{}/{}", runs.source(), i % 7, i % 11, i), noise(1'000 + i));

  auto runner = runs.makeRun(RunRequest::kBackup, std::chrono::milliseconds(20));
  runs.recordWasCreated = [&](const BackupRecord& record) {
    if (!record.isComplete && runner->activity().countOfFilesUploaded > 0) runner->stop("enough");
  };
  runner->start();
  const Activity stopped = runs.waitForEnd();
  EXPECT_EQ(stopped.abortReason, "enough");
  EXPECT_GT(stopped.countOfFilesUploaded, 0u);
  EXPECT_LT(stopped.countOfFilesUploaded, kFiles);
  ASSERT_THAT(runs.records(), Not(IsEmpty()));  // of one checkpoint or more

  runs.recordWasCreated = nullptr;
  const Activity resumed = runs.run();
  expectClean(resumed, runs);
  EXPECT_EQ(stopped.countOfFilesUploaded + resumed.countOfFilesUploaded, kFiles);
  EXPECT_THAT(runs.records(), SizeIs(1));
  EXPECT_EQ(runs.check(), "");
}

}  // namespace
}  // namespace kiv
