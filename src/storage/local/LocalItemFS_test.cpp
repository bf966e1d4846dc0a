/*
 * Runs the shared ItemFS contract against LocalItemFS in real temporary directories, then tests
 * what only a local folder has: links, inode numbers, full disks and unmounted ones. The process
 * gets its own readlink() and rename(), which pass on to the kernel but let a test refuse calls or
 * act right after a move. Both are steered by global variables, so a test must leave them at rest
 * for the next one. The tests with a disk of their own mount a tmpfs and are skipped where that
 * isn't allowed.
 */
#include "storage/local/LocalItemFS.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/syscall.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "core/io/Files.h"
#include "storage/ItemFSContract.h"

// Takes the place of the system's readlink(), and refuses some calls, as security software does.
static std::atomic<int> refusals = 0;
// Each refused call uses up one refusal, so a value of 2 fails the next two calls and lets the
// third through. The kernel is called directly, because readlink() would end up here again.
extern "C" ssize_t readlink(const char* path, char* buffer, size_t size) noexcept {
  if (refusals > 0) {
    refusals--;
    errno = EPERM;
    return -1;
  }
  return ::syscall(SYS_readlinkat, AT_FDCWD, path, buffer, size);
}

// The same for rename(). What it does besides, it does once.
static std::function<void(const char* path)> afterRename;
extern "C" int rename(const char* from, const char* to) noexcept {
  const int result = static_cast<int>(::syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0));
  // The hook is emptied before it runs. It may call rename() itself, which comes back here and
  // must not start it a second time.
  if (afterRename) std::exchange(afterRename, nullptr)(to);
  return result;
}

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The mount point is the unique directory and the location a folder below it, so the contract runs
// with two different paths. Each open() makes a new LocalItemFS over the same directory, which
// finds what an earlier one has stored.
class LocalPlace final : public ItemFSPlace {
 public:
  ~LocalPlace() override { std::filesystem::remove_all(directory_); }
  std::unique_ptr<ItemFS> open() override { return std::make_unique<LocalItemFS>(directory_, path(), "/temp"); }
  std::string path() const override { return directory_ + "/location"; }

 private:
  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value();
};

INSTANTIATE_TEST_SUITE_P(LocalItemFS, ItemFSContract, testing::Values([] { return std::make_unique<LocalPlace>(); }));

class LocalItemFSTest : public testing::Test {
 protected:
  ~LocalItemFSTest() override { std::filesystem::remove_all(directory_); }
  std::string at(std::string_view name) const { return fmt::format("{}/{}", directory_, name); }
  static Result<Item> create(LocalItemFS& fs, ByteView contents, const std::string& path) {
    return fs.createFile(contents, path, {}, {}, nullptr, nullptr);
  }
  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value();
  // Must be declared after directory_, from which it is initialized. Mount point and folder are
  // the same here, so the temporary directory is directory_/temp.
  LocalItemFS fs_{directory_, directory_, "/temp"};
};

TEST_F(LocalItemFSTest, RefusesObjectsOfZerosAndLeavesNoTemporaryFiles) {
  // One byte more than the limit of 128. The same zeros cut to 128 bytes pass, and so do 129 bytes
  // with a single one that isn't zero.
  Bytes zeros(129);
  EXPECT_EQ(create(fs_, zeros, at("a")).error().code(), -139);
  EXPECT_TRUE(create(fs_, ByteView(zeros).first(128), at("b")));
  zeros.back() = 1;
  EXPECT_TRUE(create(fs_, zeros, at("c")));

  std::filesystem::create_directory(at("d"));
  EXPECT_FALSE(create(fs_, bytesOf("x"), at("d"))) << "a directory is not replaced";
  // "b" is a regular file by now, so no directory can be made in its place.
  EXPECT_EQ(create(fs_, bytesOf("x"), at("b/below")).error().code(), -1);
  EXPECT_THAT(contentsOfDirectory(at("temp")).value(), IsEmpty());
  EXPECT_EQ(fs_.removeDirectoryAtPath(directory_, nullptr).error().code(), posix::kENOTEMPTY);

  // Without a temporary directory it can't write, but it still reads any absolute path.
  LocalItemFS reader;
  EXPECT_EQ(create(reader, bytesOf("x"), at("e")).error().description(), "no tempDir set");
  EXPECT_TRUE(reader.itemAtPath(at("c"), nullptr));
}

TEST_F(LocalItemFSTest, RemovesNoObjectOfOthersThatHasGotItsInodeNumber) {
  // Runs when the new object has just been moved into place. The first replacement drops the
  // object's last name, which can free its inode number, and the file made next may get that
  // number. Cleaning up by inode number alone would then delete somebody else's file.
  afterRename = [&](const char* path) {
    for (const char* content : {"the first frees the number", "the second gets it"}) {
      // The stream is a temporary that closes at the end of the statement, so the content is
      // written before the move.
      std::ofstream(at("other")) << content;
      ::rename(at("other").c_str(), path);
    }
  };
  EXPECT_TRUE(create(fs_, bytesOf("own"), at("a")));
  EXPECT_EQ(textOf(*contentsOfFile(at("a"))), "the second gets it");
}

TEST_F(LocalItemFSTest, ReadsNothingLongerThanAnyObject) {
  ASSERT_TRUE(create(fs_, bytesOf("x"), at("a")));
  std::filesystem::resize_file(at("a"), 1'000'000'000'000);  // takes no room
  EXPECT_FALSE(fs_.contentsOfFileAtPath(at("a"), false, nullptr, nullptr));
}

TEST_F(LocalItemFSTest, FolderThatWasMovedAwayIsNotMadeAnew) {
  // The object lies in a subfolder, so storing it would have to make directories, and could bring
  // back the missing folder on the way.
  const std::string folder = at("backups"), object = folder + "/set/a";
  std::filesystem::create_directory(folder);
  LocalItemFS fs(directory_, folder, "/temp");
  std::filesystem::rename(folder, at("moved"));
  EXPECT_EQ(create(fs, bytesOf("x"), object).error().code(), code::kNotMounted);
  EXPECT_EQ(fs.itemsByNameInDirectory(folder + "/set", false, nullptr).error().code(), code::kNotMounted);
  EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST_F(LocalItemFSTest, ReadsAUsersFiles) {
  ASSERT_TRUE(writeAtomically(at("file"), bytesOf("contents"), 0640));
  ASSERT_EQ(::symlink("file", at("link").c_str()), 0);
  EXPECT_EQ(fs_.lstatPath(at("link"))->mode & S_IFMT, S_IFLNK);
  EXPECT_EQ(fs_.readlinkAtPath(at("link")), "file");
  // A LocalItemFS without a folder follows links, as a user's own files need it.
  EXPECT_EQ(textOf(LocalItemFS().openPath(at("link")).value()->slurp().value()), "contents");
  EXPECT_EQ(fs_.aclTextForPath(at("file")).value(), std::nullopt);
  EXPECT_TRUE(fs_.xattrSetForPath(at("file")));
  // No "temp" in the list: it isn't made before the first write.
  EXPECT_THAT(fs_.itemNamesInDirectory(directory_).value(), testing::UnorderedElementsAre("file", "link"));
  EXPECT_FALSE(fs_.itemsByNameInDirectory(directory_, false, nullptr)->at("link").isDirectory);

  EXPECT_EQ(fs_.itemNamesInDirectory(at("none")).error().description(),
            "Failed to get contents of directory: No such file or directory");
  EXPECT_EQ(fs_.itemsByNameInDirectory(at("file"), false, nullptr).error().code(), -1);
  EXPECT_EQ(fs_.lstatPath(at("none")).error().code(), posix::kENOENT);
}

// Somebody who would like root to read, empty or fill another directory could make such links.
TEST_F(LocalItemFSTest, FollowsNoLinksInItsFolder) {
  const std::string outside = at("outside"), folder = at("location");
  std::filesystem::create_directories(outside + "/inner");
  std::filesystem::create_directory(folder);
  ASSERT_TRUE(writeAtomically(outside + "/file", bytesOf("contents"), 0600));
  std::filesystem::create_directory_symlink(outside, folder + "/set");
  std::filesystem::create_symlink(outside + "/file", folder + "/link");
  // Opening a pipe for reading normally waits for a writer, so an open without precautions would
  // hang here instead of failing.
  ASSERT_EQ(::mkfifo((folder + "/pipe").c_str(), 0600), 0);

  LocalItemFS fs(directory_, folder, "/temp");
  // The link is the last name in the first path and lies on the way in the second. Both have to be
  // noticed.
  for (const char* path : {"/set", "/set/inner"})
    EXPECT_FALSE(fs.itemsByNameInDirectory(folder + path, false, nullptr)) << path;
  for (const char* path : {"/set/file", "/link", "/pipe"}) {
    EXPECT_FALSE(fs.contentsOfFileAtPath(folder + path, true, nullptr, nullptr)) << path;
    EXPECT_FALSE(fs.openPath(folder + path)) << path;
  }
  EXPECT_FALSE(create(fs, bytesOf("x"), folder + "/set/file"));
  EXPECT_FALSE(create(fs, bytesOf("x"), folder + "/set/new/file"));
  EXPECT_FALSE(fs.removeFileAtPath(folder + "/set/file", {}, nullptr));
  EXPECT_FALSE(fs.removeDirectoryAtPath(folder + "/set/inner", nullptr));
  // Here the temporary directory itself is the link, so the new object would be written outside
  // first.
  EXPECT_FALSE(create(*std::make_unique<LocalItemFS>(directory_, folder, "/set"), bytesOf("x"), folder + "/file"));
  EXPECT_THAT(contentsOfDirectory(outside).value(), testing::UnorderedElementsAre("file", "inner"));
  EXPECT_EQ(textOf(contentsOfFile(outside + "/file").value()), "contents");

  // The links themselves can go.
  ASSERT_TRUE(fs.removeFileAtPath(folder + "/set", {}, nullptr));
  ASSERT_TRUE(create(fs, bytesOf("x"), folder + "/set/blobpacks/file"));
  if (::geteuid() == 0) {
    EXPECT_EQ(FileStatus::ofPath(folder + "/set")->mode & 0777, 0700);
  }
}

TEST_F(LocalItemFSTest, AsksAgainWhenRefusedForAMoment) {
  ASSERT_EQ(::symlink("target", at("link").c_str()), 0);
  refusals = 2;
  EXPECT_EQ(fs_.readlinkAtPath(at("link")), "target");
  // Three calls are made before the error is passed on, so one of the four refusals is left.
  // Setting the count to 0 keeps it from hitting a later test.
  refusals = 4;
  EXPECT_EQ(fs_.readlinkAtPath(at("link")).error().code(), posix::kEPERM);
  EXPECT_EQ(refusals.exchange(0), 1);
}

// A small disk of its own.
class MountedFolder : public LocalItemFSTest {
 protected:
  void SetUp() override {
    std::filesystem::create_directory(mountPoint_);
    if (::mount("kivtest", mountPoint_.c_str(), "tmpfs", 0, "size=1m") != 0) GTEST_SKIP() << "can't mount here";
  }
  // Runs before the destructor of the base class deletes the directory, which couldn't remove a
  // mount point in use. The result doesn't matter, as a test may have unmounted the disk already.
  void TearDown() override { ::umount2(mountPoint_.c_str(), MNT_DETACH); }
  std::string mountPoint_ = at("disk");
};

TEST_F(MountedFolder, FullDiskKeepsWhatWasThere) {
  LocalItemFS fs(mountPoint_, mountPoint_, "/temp");
  // The old object stays until the new one is complete, so replacing it takes 1,200,000 bytes of
  // 1,048,576. Two small ones need 600,000 and fit, but only if the failed attempts have left
  // nothing behind. The contents aren't zeros, which would be refused.
  const Bytes small(300'000, 1), large(900'000, 2);
  ASSERT_TRUE(create(fs, small, mountPoint_ + "/packs/a"));
  for (const char* name : {"/packs/a", "/packs/b"})
    EXPECT_EQ(create(fs, large, mountPoint_ + name).error().code(), posix::kENOSPC);
  EXPECT_THAT(contentsOfDirectory(mountPoint_ + "/packs").value(), ElementsAre("a"));
  EXPECT_THAT(contentsOfDirectory(mountPoint_ + "/temp").value(), IsEmpty());
  EXPECT_EQ(contentsOfFile(mountPoint_ + "/packs/a"), small);
  EXPECT_TRUE(create(fs, small, mountPoint_ + "/packs/b")) << "there is room again";
}

TEST_F(MountedFolder, NeitherWritesNorAnswersForAnUnmountedDisk) {
  LocalItemFS fs(mountPoint_, mountPoint_, "/temp");
  const std::string object = mountPoint_ + "/packs/a";
  ASSERT_TRUE(create(fs, bytesOf("x"), object));
  ASSERT_EQ(::umount(mountPoint_.c_str()), 0);

  // First the empty mount point is still there, then it is gone as well.
  for (const bool mountPointIsThere : {true, false}) {
    if (!mountPointIsThere) std::filesystem::remove(mountPoint_);
    Bytes buffer(1);
    EXPECT_EQ(create(fs, bytesOf("x"), object).error().code(), -35);
    EXPECT_EQ(fs.itemAtPath(object, nullptr).error().code(), -35);
    EXPECT_EQ(fs.contentsOfFileAtPath(object, true, nullptr, nullptr).error().code(), -35);
    EXPECT_EQ(fs.readContentsOfRange(ByteRange{0, 1}, object, buffer, nullptr, nullptr).error().code(), -35);
    EXPECT_EQ(fs.itemsByNameInDirectory(mountPoint_ + "/packs", false, nullptr).error().code(), -35);
    // Success would be wrong here: the object still exists on the disk.
    EXPECT_EQ(fs.removeFileAtPath(object, {}, nullptr).error().code(), -35);
    EXPECT_TRUE(!std::filesystem::exists(mountPoint_) || std::filesystem::is_empty(mountPoint_));
  }
}

}  // namespace
}  // namespace kiv
