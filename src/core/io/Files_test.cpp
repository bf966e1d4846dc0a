#include "core/io/Files.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "core/io/BufferedInputStream.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using testing::UnorderedElementsAre;

class Files : public testing::Test {
 protected:
  void SetUp() override { directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value(); }
  void TearDown() override { std::filesystem::remove_all(directory_); }
  std::string path(const std::string& name) { return directory_ + "/" + name; }
  struct stat status(const std::string& name) {
    struct stat status {};
    EXPECT_EQ(::lstat(path(name).c_str(), &status), 0) << name;
    return status;
  }
  std::string directory_;
};

TEST_F(Files, AtomicWriteReplacesTheWholeFile) {
  const std::string longName(255, 'n');
  const auto old = ::umask(077);
  ASSERT_TRUE(writeAtomically(path(longName), bytesOf("first, longer"), 0664));
  ::umask(old);
  EXPECT_EQ(status(longName).st_mode & 07777, 0664);
  ASSERT_TRUE(writeAtomically(path(longName), bytesOf("second"), 0600));
  EXPECT_EQ(status(longName).st_mode & 07777, 0600);
  EXPECT_EQ(textOf(contentsOfFile(path(longName)).value()), "second");
  EXPECT_THAT(contentsOfDirectory(directory_).value(), ElementsAre(longName));
}

TEST_F(Files, AtomicWriteGivesTheOwner) {
  if (::geteuid() != 0) GTEST_SKIP() << "needs root";
  ASSERT_TRUE(writeAtomically(path("a"), bytesOf("x"), 04755, Owner{1234, 2345}));
  EXPECT_EQ(status("a").st_uid, 1234);
  EXPECT_EQ(status("a").st_gid, 2345);
  EXPECT_EQ(status("a").st_mode & 07777, 04755);
}

// Gives some bytes, then fails.
class BrokenStream final : public InputStream {
 public:
  Result<size_t> read(ByteSpan into) override {
    if (std::exchange(began_, true)) return fail("Test", 1, "broken");
    std::ranges::fill(into, 'x');
    return into.size();
  }
  std::string description() const override { return "broken"; }

 private:
  bool began_ = false;
};

TEST_F(Files, FailedAtomicWriteLeavesTheOldFileAndNothingElse) {
  ASSERT_TRUE(writeAtomically(path("a"), bytesOf("old"), 0600));
  BrokenStream broken;
  EXPECT_EQ(writeAtomically(path("a"), broken, 0600).error().description(), "broken");
  EXPECT_EQ(textOf(contentsOfFile(path("a")).value()), "old");
  EXPECT_THAT(contentsOfDirectory(directory_).value(), ElementsAre("a"));

  ASSERT_TRUE(ensureDirectoryExists(path("d")));
  EXPECT_EQ(writeAtomically(path("d"), bytesOf("x"), 0600).error().code(), posix::kEISDIR);
  EXPECT_THAT(contentsOfDirectory(directory_).value(), UnorderedElementsAre("a", "d"));
  EXPECT_TRUE(writeAtomically(path("none/a"), bytesOf("x"), 0600).error().isNotFound());

  DataInputStream whole(bytesOf("new"));
  EXPECT_EQ(writeAtomically(path("a"), whole, 0600), 3);
  EXPECT_EQ(textOf(contentsOfFile(path("a")).value()), "new");
}

TEST_F(Files, MissingFilesAndDirectories) {
  const auto error = contentsOfFile(path("none")).error();
  EXPECT_EQ(error.code(), -2);
  EXPECT_EQ(error.text("path"), path("none"));
  EXPECT_TRUE(contentsOfDirectory(path("none")).error().isNotFound());
  EXPECT_EQ(contentsOfFile(directory_).error().code(), posix::kEISDIR);
  EXPECT_FALSE(contentsOfFile("/proc/self/status").value().empty()) << "whose size is given as 0";
}

TEST_F(Files, MakesDirectories) {
  ASSERT_TRUE(ensureParentPathExists(path("a/b//c/file")));
  EXPECT_TRUE(std::filesystem::is_directory(path("a/b/c")));
  ASSERT_TRUE(ensureDirectoryExists(path("a/b/c/")));
  EXPECT_THAT(contentsOfDirectory(path("a/b/c")).value(), IsEmpty());

  ASSERT_TRUE(touchFile(path("file")));
  EXPECT_EQ(ensureDirectoryExists(path("file")).error().code(), -1);
  EXPECT_FALSE(ensureDirectoryExists(path("file/below")));
  ASSERT_EQ(::symlink("nowhere", path("dangling").c_str()), 0);
  EXPECT_EQ(ensureDirectoryExists(path("dangling")).error().code(), posix::kEEXIST);

  if (::geteuid() != 0) return;
  ASSERT_TRUE(ensureDirectoryExists(path("a/x/y"), Owner{1234, 2345}));
  EXPECT_NE(status("a").st_uid, 1234);
  EXPECT_EQ(status("a/x").st_uid, 1234);
  EXPECT_EQ(status("a/x/y").st_gid, 2345);
}

TEST(MountPoints, AreNeverMade) {
  for (const char* volume :
       {"/Volumes/Kiv", "/Volumes/Kiv/backups", "/media/kivtest/Disk", "/run/media/kivtest/Disk/a"})
    EXPECT_EQ(ensureDirectoryExists(volume).error().code(), -35) << volume;
  EXPECT_FALSE(std::filesystem::exists("/media/kivtest"));
}

TEST_F(Files, TouchChangesOnlyTheTimes) {
  ASSERT_TRUE(writeAtomically(path("a"), bytesOf("content"), 0600));
  const timespec longAgo[2] = {{1000, 0}, {1000, 0}};
  ASSERT_EQ(::utimensat(AT_FDCWD, path("a").c_str(), longAgo, 0), 0);
  ASSERT_TRUE(touchFile(path("a")));
  EXPECT_GT(status("a").st_mtime, 1'000'000);
  EXPECT_EQ(status("a").st_size, 7);
}

}  // namespace
}  // namespace kiv
