#include "backupset/read/CachedFile.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

#include "backupset/read/TestLocation.h"
#include "core/io/Files.h"
#include "platform/TestMounts.h"

namespace kiv {
namespace {

class CachedFileTest : public TestLocation {
 protected:
  CachedFile file() { return {slfs_, uuid_, path_}; }
  Result<std::string> read() {
    return file().read(nullptr, [](const CachedFile::Content& content) -> Result<std::string> {
      const Bytes bytes = TRY(content.all());
      if (textOf(bytes).starts_with("good")) return std::string(textOf(bytes));
      return fail("Test", 1, "damaged");
    });
  }
  void store(std::string_view text) { fs_->files[path_].assign(text.begin(), text.end()); }
  int downloads() { return requests("contents " + path_); }
  std::string copy() { return std::string(textOf(contentsOfFile(copyPath_).value_or(Bytes()))); }

  const std::string path_ = at("backupconfig.json");
  const std::string cacheDir_ = CachedFile::cacheDirForStorageLocationDbId(dbId_, uuid_);
  const std::string copyPath_ = cacheDir_ + "/files" + path_;
};

TEST_F(CachedFileTest, KeepsWhatItReadsAndWrites) {
  EXPECT_EQ(cacheDir_, fmt::format("{}/Library/Application Support/KivAgent/cache.noindex/backups/{}/{}",
                                   kTestRoot.directory, dbId_, uuid_));
  EXPECT_EQ(read().error().code(), -2);
  store("good 1");
  EXPECT_EQ(read(), "good 1");
  store("good 2");
  EXPECT_EQ(read(), "good 1");
  EXPECT_EQ(downloads(), 2);
  EXPECT_EQ(textOf(file().fetch(nullptr).value()), "good 2");
  EXPECT_EQ(read(), "good 2");

  EXPECT_TRUE(file().writeData(bytesOf("good 3"), {}, nullptr));
  EXPECT_EQ(textOf(fs_->files[path_]), "good 3");
  EXPECT_EQ(copy(), "good 3");

  fs_->files.clear();
  EXPECT_FALSE(file().fetch(nullptr));
  EXPECT_EQ(read(), "good 3") << "a failed download leaves the copy alone";
  file().removeCachedFile();
  EXPECT_FALSE(read());
  file().removeCachedFile();
}

TEST_F(CachedFileTest, ReplacesDamagedCopies) {
  store("good");
  for (const auto* damaged : {"", "go", "bad"}) {
    file().keepCopy(bytesOf(damaged));
    EXPECT_EQ(read(), "good");
    EXPECT_EQ(copy(), "good");
  }
  EXPECT_EQ(downloads(), 3);

  store("bad everywhere");
  file().keepCopy(bytesOf("bad"));
  EXPECT_EQ(read().error().domain(), "Test");
  EXPECT_EQ(downloads(), 4) << "once more, not for ever";
}

TEST_F(CachedFileTest, LeavesRoomForRestoredFiles) {
  if (!keepMountsToOurselves()) GTEST_SKIP() << "no right to mount";
  const auto isKept = [&](const std::string& path) {
    CachedFile(slfs_, uuid_, at(path)).keepCopy(bytesOf("good"));
    return std::filesystem::exists(cacheDir_ + "/files" + at(path));
  };
  const std::string caches = std::filesystem::path(cacheDir_).parent_path().parent_path();
  std::filesystem::create_directories(caches);
  ASSERT_EQ(::mount("none", caches.c_str(), "tmpfs", 0, "size=301m"), 0);
  EXPECT_TRUE(isKept("blobpacks/00/1.pack"));
  ASSERT_TRUE(writeAtomically(caches + "/restored", Bytes(20'000'000), 0600));
  EXPECT_FALSE(isKept("blobpacks/00/2.pack"));
  EXPECT_FALSE(std::filesystem::exists(cacheDir_ + "/files" + at("blobpacks")));
  EXPECT_TRUE(isKept("treepacks/00/1.pack"));
  ::umount2(caches.c_str(), MNT_DETACH);
}

TEST_F(CachedFileTest, DoesWithoutACopyOnAFullDisk) {
  file().keepCopy(bytesOf("good but old"));
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit full{.rlim_cur = 2, .rlim_max = before.rlim_max};

  setrlimit(RLIMIT_FSIZE, &full);
  const auto written = file().writeData(bytesOf("good"), {}, nullptr);
  const auto found = read();
  setrlimit(RLIMIT_FSIZE, &before);

  EXPECT_TRUE(written);
  EXPECT_EQ(found, "good");
  EXPECT_EQ(copy(), "") << "no copy is better than a wrong one";
}

TEST_F(CachedFileTest, TouchesTheAccessTimeOnceADay) {
  const auto accessedAfterReading = [&](time_t age) {
    const time_t now = time(nullptr);
    const timespec times[] = {{.tv_sec = now - age, .tv_nsec = 0}, {.tv_sec = 1000, .tv_nsec = 5}};
    EXPECT_EQ(::utimensat(AT_FDCWD, copyPath_.c_str(), times, 0), 0);
    CachedFile(slfs_, uuid_, path_).read(nullptr, [](const CachedFile::Content&) { return Result<>(); }).value();
    struct stat status;
    EXPECT_EQ(::stat(copyPath_.c_str(), &status), 0);
    EXPECT_EQ(status.st_mtim.tv_sec, 1000);
    return now - status.st_atim.tv_sec;
  };
  file().keepCopy(bytesOf("good"));
  EXPECT_GT(accessedAfterReading(80'000), 70'000);
  EXPECT_LT(accessedAfterReading(90'000), 100);
}

TEST_F(CachedFileTest, TakesOverTheCopiesOfThePreviousRelease) {
  const auto earlier = fmt::format("{}/../../{}/files{}", cacheDir_, uuid_, path_);
  ASSERT_TRUE(ensureDirectoryExists(cacheDir_));
  ASSERT_TRUE(ensureParentPathExists(earlier));
  ASSERT_TRUE(writeAtomically(earlier, bytesOf("good"), 0600));
  EXPECT_EQ(read(), "good");
  EXPECT_EQ(copy(), "good");
  EXPECT_EQ(downloads(), 0);
}

TEST_F(CachedFileTest, StaysInItsDirectory) {
  const std::string neighbour = cacheDir_ + "/backupset.db";
  ASSERT_TRUE(ensureDirectoryExists(cacheDir_ + "/files"));
  ASSERT_TRUE(writeAtomically(neighbour, bytesOf("index"), 0600));
  CachedFile outside(slfs_, uuid_, "/../backupset.db");
  EXPECT_FALSE(outside.read(nullptr, [](const CachedFile::Content&) { return Result<>(); }));
  EXPECT_FALSE(outside.fetch(nullptr));
  EXPECT_FALSE(outside.writeData(bytesOf("x"), {}, nullptr));
  outside.keepCopy(bytesOf("x"));
  outside.removeCachedFile();
  EXPECT_EQ(textOf(contentsOfFile(neighbour).value()), "index");
}

TEST_F(CachedFileTest, RemovesCachesOfOneSetOrAll) {
  const std::string all = CachedFile::backupsCacheDirForStorageLocationDbId(dbId_);
  const auto names = [&] { return contentsOfDirectory(all).value_or(std::vector<std::string>()); };
  const std::string glacier = uuid_ + "-glacier";
  CachedFile(slfs_, uuid_, "/a").keepCopy(bytesOf("x"));
  CachedFile(slfs_, glacier, "/a").keepCopy(bytesOf("x"));
  CachedFile(slfs_, "kept", "/a").keepCopy(bytesOf("x"));
  for (const std::string name : {"", "..", "kept", "01234567-89AB-CDEF-0123-456789ABCDE"})
    EXPECT_FALSE(CachedFile::removeCacheDirForStorageLocationDbId(dbId_, name)) << name;
  EXPECT_EQ(names().size(), 3U);

  for (const std::string& name : {uuid_, uuid_, glacier})
    EXPECT_TRUE(CachedFile::removeCacheDirForStorageLocationDbId(dbId_, name));
  EXPECT_THAT(names(), testing::ElementsAre("kept"));
  EXPECT_TRUE(CachedFile::removeBackupsCacheDirForStorageLocationDbId(dbId_));
  EXPECT_FALSE(std::filesystem::exists(all));
}

}  // namespace
}  // namespace kiv
