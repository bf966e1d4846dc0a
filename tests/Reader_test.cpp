// Volumes that only their user can read, not even root, and the program that reads them.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <fstream>

#include "TestRuns.h"
#include "kivagent/source/KivReaderExecutor.h"
#include "platform/ExePath.h"
#include "platform/TestMounts.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::UnorderedElementsAre;

// Owns the files and the mount in the test of a user's volume.
constexpr uid_t kNobody = 65534;

// A directory that the volumes' user can reach, with a copy of the program.
class Reader : public testing::Test {
 protected:
  // Mode 0755 lets other users enter the directory and start the copied program. The copy keeps
  // the permissions of the original, so it stays executable.
  Reader() {
    fs::permissions(directory_, fs::perms(0755));
    fs::copy_file(fs::path(*ExePath::pathOfExe()).parent_path() / "bin/kivreader", program_);
    fs::create_directory(files_);
  }
  ~Reader() override { fs::remove_all(directory_); }

  // Gives back the full path. Directories within the name must exist already, and the text is on
  // file when this returns, as the stream closes at the end of its statement.
  std::string write(const std::string& name, std::string_view text) const {
    std::ofstream(files_ + "/" + name) << text;
    return files_ + "/" + name;
  }

  // Declared first because the two paths below are built from it.
  const std::string directory_ =
      fs::canonical(createUniqueTempDirectory((fs::temp_directory_path() / "kivuserXXXXXX").string()).value());
  const std::string files_ = directory_ + "/files", program_ = directory_ + "/kivreader";
};

// Runs the program as the test's own user, so this test needs no root.
TEST_F(Reader, AnswersWhatItIsAsked) {
  KivReaderExecutor reader(::geteuid(), program_);
  const std::string content(3'000'000, 'x'), path = write("file", content);
  // The byte 0xff is never valid in UTF-8, so names must come through as plain bytes.
  write("odd \xff", "");
  fs::create_symlink("file", files_ + "/link");
  ::mkfifo((files_ + "/pipe").c_str(), 0600);

  EXPECT_THAT(reader.contentsOfDirectoryAtPath(files_).value(),
              UnorderedElementsAre("file", "odd \xff", "link", "pipe"));
  const FileStatus status = reader.lstat(path).value(), expected = FileStatus::ofPath(path).value();
  EXPECT_EQ(status.dev, expected.dev);
  EXPECT_EQ(status.ino, expected.ino);
  EXPECT_EQ(status.mode, expected.mode);
  EXPECT_EQ(status.size, content.size());
  EXPECT_EQ(status.creationTime, expected.creationTime);
  EXPECT_EQ(reader.readlinkAtPath(files_ + "/link").value(), "file");
  EXPECT_EQ(reader.aclTextForPath(path).value(), std::nullopt);
  EXPECT_TRUE(reader.xattrSetForPath(path));

  const auto file = reader.openPath(path).value();
  std::string read;
  // The buffer keeps its size, so only the first part of it, as long as the read says, is new.
  // Reads that fill it give 700,000 bytes four times, then 200,000, then 0, which ends the loop.
  Bytes buffer(700'000);
  while (const size_t length = reader.read(file, buffer).value()) read.append(textOf(buffer).substr(0, length));
  EXPECT_EQ(read, content);
  // A missing file, or an item that is no file, doesn't make the program start again.
  EXPECT_TRUE(reader.lstat(files_ + "/none").error().isNotFound());
  // An ordinary open of a pipe for reading waits for a writer, and there is none here: this has to
  // fail, not hang.
  EXPECT_FALSE(reader.openPath(files_ + "/pipe"));
  // The file was opened before the two failures. Getting 0 at its end, and no error, shows that it
  // is still open.
  EXPECT_EQ(reader.read(file, buffer).value(), 0u);
  EXPECT_TRUE(reader.close(file));
  EXPECT_FALSE(reader.read(file, buffer));

  // Growing the file from 3,000,000 bytes leaves a hole at its end. Where that hole starts depends
  // on the file system's blocks, so only its end is checked.
  fs::resize_file(path, 9'000'000);
  const auto holes = reader.holeMapForPath(path).value();
  ASSERT_FALSE(holes.empty());
  EXPECT_EQ(holes.back().offset + holes.back().length, 9'000'000u);
}

// A file system that one user has mounted, for the test program alone.
class UsersVolume {
 public:
  UsersVolume(const std::string& directory, const std::string& files) : mountPoint(directory + "/mounted") {
    // Not every computer lets its users mount; here they may.
    const std::string device = directory + "/fuse";
    // The steps stop at the first that fails and leave isPossible false. The chmod is needed
    // because the umask trims the mode given to mknod: with 022, 0666 becomes 0644. The node then
    // covers /dev/fuse, and the user must own the mount point to mount there.
    fs::create_directory(mountPoint);
    isPossible = keepMountsToOurselves() && ::mknod(device.c_str(), S_IFCHR | 0666, makedev(10, 229)) == 0 &&
                 ::chmod(device.c_str(), 0666) == 0 &&
                 ::mount(device.c_str(), "/dev/fuse", nullptr, MS_BIND, nullptr) == 0 &&
                 ::chown(mountPoint.c_str(), kNobody, kNobody) == 0 &&
                 succeeds({"bindfs", "--no-allow-other", files, mountPoint}, kNobody);
  }
  // Runs before the fixture removes the directory, as the volume is a local of the test; otherwise
  // the removal would meet the mount. Detaching works even while the volume is in use.
  ~UsersVolume() { ::umount2(mountPoint.c_str(), MNT_DETACH); }

  const std::string mountPoint;
  bool isPossible = false;
};

TEST_F(Reader, LetsARunReadAUsersVolume) {
  write("file", "contents");
  write("large", std::string(5'000'000, 'x'));
  fs::create_directories(files_ + "/a/b");
  write("a/b/deep", "deep");
  fs::create_symlink("file", files_ + "/a/link");
  // The link in "a" points to nothing there, so its owner can be set only with lchown, which
  // doesn't follow it.
  for (const auto& entry : fs::recursive_directory_iterator(files_))
    ASSERT_EQ(::lchown(entry.path().c_str(), kNobody, kNobody), 0) << "only root can give files away";
  const UsersVolume volume(directory_, files_);
  if (!volume.isPossible) GTEST_SKIP() << "no bindfs, or no right to mount";
  // With an error code, exists() gives false where it would otherwise throw. The test itself must
  // be kept out, or the run could succeed without the reader program.
  std::error_code refused;
  ASSERT_FALSE(fs::exists(volume.mountPoint + "/file", refused));

  TestRuns runs;
  runs.readerProgram = program_;
  runs.plan.backupFolderPlansByUUID["FOLDER"].localPath = volume.mountPoint;
  // If the directory were still there, cp would put the copy inside it and not in its place.
  fs::remove_all(runs.source());
  ASSERT_EQ(std::system(fmt::format("cp -a '{}' '{}'", files_, runs.source()).c_str()), 0);
  const Activity activity = runs.run();
  EXPECT_EQ(activity.errorCount, 0u);
  for (const ActivityError& error : runs.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
  // The files "file", "large" and "deep", and the link.
  EXPECT_EQ(activity.totalFiles, 4u);
  EXPECT_EQ(runs.check(), "");
}

}  // namespace
}  // namespace kiv
