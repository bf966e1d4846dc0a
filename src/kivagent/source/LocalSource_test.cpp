/*
 * Runs LocalSource on a real temporary directory and checks what it gives back when mounts,
 * renames, links, pipes and deep nesting get in the way. The tests change the tree by direct
 * system calls, past the source, and then look at it through directories and files that the source
 * opened, often before the change. Where mounting or user attributes are refused, two tests skip
 * themselves and one adapts what it expects.
 */
#include "kivagent/source/LocalSource.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <filesystem>
#include <fstream>

#include "core/io/Descriptor.h"
#include "core/io/Files.h"
#include "platform/TestMounts.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

class LocalSourceTest : public testing::Test {
 protected:
  ~LocalSourceTest() override {
    std::error_code none;
    // With an error code, remove_all reports file system errors without throwing; an exception
    // leaving a destructor would end the whole test program.
    fs::remove_all(directory_, none);
  }
  // Must stay declared before source_, which is built from it: members are initialised in the
  // order of their declaration.
  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/source-XXXXXX").value();
  std::unique_ptr<Source::Directory> open() { return source_.openDirectory("/").value(); }

  LocalSource source_{directory_};
};

TEST_F(LocalSourceTest, TakesNoRightsFromVolumesThatGiveNone) {
  if (!keepMountsToOurselves()) GTEST_SKIP() << "no right to mount";
  const std::string path = directory_ + "/program";
  const uint8_t capabilities[] = {1, 0, 0, 2, 0, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};  // CAP_NET_RAW
  // The round without flags is the control: there, the bits and the attribute must come through.
  for (const unsigned long flags : {0ul, static_cast<unsigned long>(MS_NOSUID)}) {
    // The top directory gets the set-group-id bit, so that the last check can see it survive both
    // rounds.
    ASSERT_EQ(::mount("kivtest", directory_.c_str(), "tmpfs", flags, "size=1m,mode=2755"), 0);
    std::ofstream(path) << "#!";
    // Rights are set after the content, since Linux may take them from a file that is written to.
    ASSERT_EQ(::chmod(path.c_str(), 06755), 0);
    ASSERT_EQ(::setxattr(path.c_str(), "security.capability", capabilities, sizeof capabilities, 0), 0);
    {
      // Both must be gone before the unmount below, which fails while something on the mount is
      // open.
      const auto directory = open();
      const auto file = directory->openFile("program").value();
      EXPECT_EQ(file->status()->mode, S_IFREG | (flags ? 0755u : 06755u));
      EXPECT_EQ(file->attributes().xattrs->count(), flags ? 0 : 1);
      EXPECT_EQ(directory->status().mode, S_IFDIR | 02755u) << "only tells whose group new files get";
    }
    ASSERT_EQ(::umount(directory_.c_str()), 0);
  }
}

// Each level adds a slash and 250 characters, so 40 levels make a path of 10,040 bytes, more than
// the 4,096 that Linux takes in one call. The tree is therefore made step by step, relative to
// descriptors.
TEST_F(LocalSourceTest, ReadsWhereNoPathLeads) {
  const std::string name(250, 'n');
  std::string path;
  Descriptor directory(::open(directory_.c_str(), O_RDONLY | O_DIRECTORY));
  for (int i = 0; i < 40; ++i) {
    ASSERT_EQ(::mkdirat(directory.get(), name.c_str(), 0700), 0);
    directory = Descriptor(::openat(directory.get(), name.c_str(), O_RDONLY | O_DIRECTORY));
    path += "/" + name;
  }
  const Descriptor file(::openat(directory.get(), "file", O_CREAT | O_WRONLY, 0600));
  ASSERT_EQ(::write(file.get(), "deep", 4), 4);
  ASSERT_EQ(::symlinkat("target", directory.get(), "link"), 0);
  // Some file systems refuse user attributes. The outcome, false or true, is the expected count
  // below, 0 or 1.
  const bool hasAttributes = ::fsetxattr(file.get(), "user.test", "value", 5, 0) == 0;

  LocalSource deep(directory_ + path);
  const auto opened = deep.openDirectory("/").value();
  EXPECT_THAT(opened->names().value(), testing::UnorderedElementsAre("file", "link"));
  EXPECT_TRUE(opened->statusOf("link")->isSymbolicLink());
  EXPECT_EQ(textOf(opened->openFile("file").value()->slurp().value()), "deep");
  EXPECT_EQ(opened->openFile("file").value()->attributes().xattrs->count(), hasAttributes);
  EXPECT_EQ(opened->readLink("link")->target, "target");
  EXPECT_TRUE(opened->statusOf("missing").error().isNotFound());
}

TEST_F(LocalSourceTest, OpensOnlyFilesAndNeverWaits) {
  // Opening a pipe for reading normally blocks until a writer comes. None comes here, so a source
  // that waited would hang.
  ASSERT_EQ(::mkfifo((directory_ + "/pipe").c_str(), 0600), 0);
  std::ofstream(directory_ + "/file") << "x";
  fs::create_symlink("file", directory_ + "/link");
  const auto directory = open();
  EXPECT_FALSE(directory->openFile("pipe"));
  EXPECT_FALSE(directory->openFile("link"));
  EXPECT_FALSE(directory->openDirectory("link"));
  EXPECT_TRUE(directory->openFile("file"));
}

TEST_F(LocalSourceTest, StaysWithWhatItHasOpened) {
  for (const std::string name : {"mine", "others"}) {
    const std::string path = directory_ + "/" + name;
    fs::create_directory(path);
    std::ofstream(path + "/file") << name;
    if (::setxattr((path + "/file").c_str(), ("user." + name).c_str(), "", 0, 0) != 0) GTEST_SKIP() << "no attributes";
  }
  const auto folder = open();
  const auto mine = folder->openDirectory("mine").value();
  const auto file = mine->openFile("file").value();
  fs::rename(directory_ + "/mine", directory_ + "/moved");
  // From here on, the old path leads to the other file: reading by path would give "others" and
  // user.others.
  fs::create_directory_symlink("others", directory_ + "/mine");
  EXPECT_EQ(file->attributes().xattrs->names(), std::vector<std::string>{"user.mine"});
  EXPECT_EQ(textOf(mine->openFile("file").value()->slurp().value()), "mine");
  EXPECT_FALSE(folder->openDirectory("mine"));
}

TEST_F(LocalSourceTest, OpensAgainOnlyWhatItKnows) {
  constexpr size_t kLevels = 1'000;  // more than stay open
  Descriptor last(::open(directory_.c_str(), O_RDONLY | O_DIRECTORY));
  std::vector<std::unique_ptr<Source::Directory>> way;
  // way[i] is the directory i levels down: way[0] is the folder, and way[1000] the deepest,
  // without a "d" in it.
  way.push_back(open());
  for (size_t i = 0; i < kLevels; ++i) {
    ASSERT_EQ(::mkdirat(last.get(), "d", 0700), 0);
    last = Descriptor(::openat(last.get(), "d", O_RDONLY | O_DIRECTORY));
    way.push_back(way.back()->openDirectory("d").value());
  }
  EXPECT_LT(std::ranges::distance(fs::directory_iterator("/proc/self/fd")), 500);
  for (const size_t level : {0, 500, 100, 999}) EXPECT_TRUE(way[level]->statusOf("d")) << level;

  // As if a share had been mounted anew.
  source_.closeDirectories();
  EXPECT_TRUE(way[500]->statusOf("d"));

  source_.closeDirectories();
  fs::rename(directory_ + "/d", directory_ + "/moved");
  EXPECT_TRUE(way[1]->statusOf("d").error().isNotFound());
  // The new directory is empty, so looking into it would just report "d" as missing. The error
  // must be of another kind, to tell a replaced directory from a deleted one.
  ASSERT_EQ(::mkdir((directory_ + "/d").c_str(), 0750), 0);
  const auto replaced = way[1]->statusOf("d");
  ASSERT_FALSE(replaced);
  EXPECT_FALSE(replaced.error().isNotFound()) << "which would be passed over in silence";
  fs::remove(directory_ + "/d");
  fs::rename(directory_ + "/moved", directory_ + "/d");
  EXPECT_TRUE(way[kLevels - 1]->statusOf("d"));
}

TEST_F(LocalSourceTest, FindsHoles) {
  std::ofstream(directory_ + "/sparse") << "begin";
  fs::resize_file(directory_ + "/sparse", 2'000'000);
  const auto file = open()->openFile("sparse").value();
  const auto holes = file->holes();
  ASSERT_EQ(holes.size(), 1u);
  // Where the hole begins depends on the block size, for instance at 4,096, so its end is checked
  // instead.
  EXPECT_EQ(holes[0].offset + holes[0].length, 2'000'000u);
  EXPECT_EQ(file->slurp()->size(), 2'000'000u);  // from the beginning
}

}  // namespace
}  // namespace kiv
