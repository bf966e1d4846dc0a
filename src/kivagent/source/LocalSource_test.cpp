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
    fs::remove_all(directory_, none);
  }
  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/source-XXXXXX").value();
  LocalSource source_{directory_};
};

TEST_F(LocalSourceTest, TakesNoRightsFromVolumesThatGiveNone) {
  if (!keepMountsToOurselves()) GTEST_SKIP() << "no right to mount";
  const std::string path = directory_ + "/program";
  const uint8_t capabilities[] = {1, 0, 0, 2, 0, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};  // CAP_NET_RAW
  for (const unsigned long flags : {0ul, static_cast<unsigned long>(MS_NOSUID)}) {
    ASSERT_EQ(::mount("kivtest", directory_.c_str(), "tmpfs", flags, "size=1m,mode=2755"), 0);
    std::ofstream(path) << "#!";
    ASSERT_EQ(::chmod(path.c_str(), 06755), 0);
    ASSERT_EQ(::setxattr(path.c_str(), "security.capability", capabilities, sizeof capabilities, 0), 0);
    {
      const auto file = source_.openFile("/program").value();
      const uint32_t mode = S_IFREG | (flags ? 0755 : 06755);
      EXPECT_EQ(file->status()->mode, mode);
      EXPECT_EQ(source_.status("/program")->mode, mode);
      for (const auto& attributes : {file->attributes(), source_.attributes("/program")})
        EXPECT_EQ(attributes.xattrs->count(), flags ? 0 : 1);
      EXPECT_EQ(source_.status("/")->mode, S_IFDIR | 02755u) << "only tells whose group new files get";
    }
    ASSERT_EQ(::umount(directory_.c_str()), 0);
  }
}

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
  const bool hasAttributes = ::fsetxattr(file.get(), "user.test", "value", 5, 0) == 0;

  const auto opened = source_.openDirectory(path).value();
  EXPECT_THAT(opened->names().value(), testing::UnorderedElementsAre("file", "link"));
  EXPECT_TRUE(opened->statusOf("link")->isSymbolicLink());
  EXPECT_EQ(textOf(source_.openFile(path + "/file").value()->slurp().value()), "deep");
  EXPECT_EQ(source_.readLink(path + "/link").value(), "target");
  EXPECT_EQ(source_.attributes(path + "/file").xattrs->count(), hasAttributes);
  EXPECT_EQ(source_.openFile(path + "/file").value()->attributes().xattrs->count(), hasAttributes);
  EXPECT_TRUE(source_.status(path + "/missing").error().isNotFound());
}

TEST_F(LocalSourceTest, OpensOnlyFilesAndNeverWaits) {
  ASSERT_EQ(::mkfifo((directory_ + "/pipe").c_str(), 0600), 0);
  std::ofstream(directory_ + "/file") << "x";
  fs::create_symlink("file", directory_ + "/link");
  EXPECT_FALSE(source_.openFile("/pipe"));
  EXPECT_FALSE(source_.openFile("/link"));
  EXPECT_FALSE(source_.openDirectory("/link"));
  EXPECT_TRUE(source_.openFile("/file"));
}

TEST_F(LocalSourceTest, FindsHoles) {
  std::ofstream(directory_ + "/sparse") << "begin";
  fs::resize_file(directory_ + "/sparse", 2'000'000);
  const auto file = source_.openFile("/sparse").value();
  const auto holes = file->holes();
  ASSERT_EQ(holes.size(), 1u);
  EXPECT_EQ(holes[0].offset + holes[0].length, 2'000'000u);
  EXPECT_EQ(file->slurp()->size(), 2'000'000u);  // from the beginning
}

}  // namespace
}  // namespace kiv
