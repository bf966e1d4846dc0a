// File status, extended attributes and ACLs, on real files.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/xattr.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "core/io/Files.h"
#include "platform/FileACL.h"
#include "platform/FileStatus.h"
#include "platform/XattrSet.h"

namespace kiv {
namespace {

class FileMetadataTest : public testing::Test {
 protected:
  FileMetadataTest() {
    std::ofstream(file_) << "twelve bytes";
    std::filesystem::create_symlink("file", link_);
  }
  ~FileMetadataTest() override { std::filesystem::remove_all(directory_); }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/metadata-XXXXXX").value();
  const std::string file_ = directory_ + "/file", link_ = directory_ + "/link", missing_ = directory_ + "/missing";
};

using FileStatusTest = FileMetadataTest;
using XattrSetTest = FileMetadataTest;
using FileACLTest = FileMetadataTest;

TEST_F(FileStatusTest, TellsWhatTheSystemTells) {
  const timespec times[] = {{1000, 1}, {-5, 999'999'999}};
  ASSERT_EQ(utimensat(AT_FDCWD, file_.c_str(), times, 0), 0);
  ASSERT_EQ(chmod(file_.c_str(), 0640), 0);
  struct stat expected;
  ASSERT_EQ(stat(file_.c_str(), &expected), 0);

  const int descriptor = open(file_.c_str(), O_RDONLY | O_CLOEXEC);
  for (const auto& result : {FileStatus::ofPath(file_), FileStatus::ofDescriptor(descriptor)}) {
    ASSERT_TRUE(result);
    EXPECT_EQ(result->mode, 0100640u);
    EXPECT_EQ(result->dev, expected.st_dev);
    EXPECT_EQ(result->ino, expected.st_ino);
    EXPECT_EQ(result->nlink, 1u);
    EXPECT_EQ(result->uid, getuid());
    EXPECT_EQ(result->size, 12u);
    EXPECT_EQ(result->accessTime, (Timespec{1000, 1}));
    EXPECT_EQ(result->modificationTime, (Timespec{-5, 999'999'999}));
    EXPECT_EQ(result->changeTime, (Timespec{expected.st_ctim.tv_sec, expected.st_ctim.tv_nsec}));
    EXPECT_GT(result->creationTime.seconds, 1'000'000);
    EXPECT_EQ(result->flags, 0u);
  }
  int flags = 0;
  if (ioctl(descriptor, FS_IOC_GETFLAGS, &flags) == 0 && (flags |= FS_NODUMP_FL) != 0 &&
      ioctl(descriptor, FS_IOC_SETFLAGS, &flags) == 0) {
    EXPECT_EQ(FileStatus::ofPath(file_)->flags, FileStatus::kNoDump);
  }
  close(descriptor);

  EXPECT_TRUE(FileStatus::ofPath(link_)->isSymbolicLink());
  EXPECT_TRUE(FileStatus::ofPath(missing_).error().isNotFound());
  EXPECT_EQ(FileStatus::ofPath("/dev/null")->rdev, makedev(1, 3));
  EXPECT_NE(FileStatus::ofPath("/proc")->mountId, FileStatus::ofPath("/")->mountId);
  EXPECT_GT(freeBytesAtPath(file_).value(), 0u);
  EXPECT_TRUE(freeBytesAtPath(missing_).error().isNotFound());
}

TEST_F(XattrSetTest, ReadsThoseOfAFile) {
  const std::string large(3000, 'x');
  if (setxattr(file_.c_str(), "user.large", large.data(), large.size(), 0) != 0 && errno == ENOTSUP)
    GTEST_SKIP() << "no attributes in " << directory_;
  ASSERT_EQ(setxattr(file_.c_str(), "user.empty", "", 0, 0), 0);
  ASSERT_EQ(setxattr(file_.c_str(), "user.\xff", "x", 1, 0), 0);
  ASSERT_TRUE(FileACL::writeACLText("user::rw-\nuser:1:r--\ngroup::r--\nmask::r--\nother::---\n", file_));

  const auto set = XattrSet::fromPath(file_);
  ASSERT_TRUE(set);
  EXPECT_THAT(set->names(), testing::ElementsAre("user.empty", "user.large"));
  EXPECT_EQ(textOf(*set->valueForName("user.large")), large);
  EXPECT_TRUE(set->valueForName("user.empty")->empty());
  EXPECT_EQ(set->valueForName("user.other"), nullptr);

  EXPECT_EQ(XattrSet::fromPath(link_)->count(), 0u);
  EXPECT_EQ(XattrSet::fromPath("/proc/self/status")->count(), 0u);
  EXPECT_TRUE(XattrSet::fromPath(missing_).error().isErrorWithDomain("XattrSetErrorDomain", -2));
}

TEST_F(XattrSetTest, StoredForm) {
  using namespace std::string_literals;
  const std::string none = "XAttrSetV002\0\0\0\0\0\0\0\0"s;
  const std::string two = "XAttrSetV002"
                          "\0\0\0\0\0\0\0\x02"
                          "\x01\0\0\0\0\0\0\0\x01"
                          "a"
                          "\0\0\0\0\0\0\0\0"
                          "\x01\0\0\0\0\0\0\0\x02"
                          "\xc3\xa9"
                          "\0\0\0\0\0\0\0\x03"
                          "\0\x01\xff"s;
  EXPECT_EQ(textOf(XattrSet().toData()), none);
  const auto set = XattrSet::fromData(bytesOf(two + "ignored"));
  ASSERT_TRUE(set);
  EXPECT_EQ(*set->valueForName("\xc3\xa9"), (Bytes{0, 1, 255}));
  EXPECT_EQ(textOf(set->toData()), two);

  for (size_t length = 0; length < two.size(); ++length)
    EXPECT_FALSE(XattrSet::fromData(bytesOf(two).first(length))) << length;
  const auto older = XattrSet::fromData(bytesOf("XAttrSetV001\0\0\0\0\0\0\0\0"s));
  ASSERT_FALSE(older);
  EXPECT_EQ(older.error().description(), "invalid XattrSet header");
}

TEST_F(XattrSetTest, NamesOfOtherSystemsGetANamespace) {
  EXPECT_EQ(XattrSet::linuxName("com.apple.FinderInfo"), "user.com.apple.FinderInfo");
  EXPECT_EQ(XattrSet::linuxName("security.capability"), "security.capability");
}

TEST_F(FileACLTest, ComesBackAsWritten) {
  const std::string access = "user::rwx\nuser:daemon:rwx\ngroup::r-x\nmask::r-x\nother::---\n";
  const std::string inherited = "default:user::rwx\ndefault:group::r-x\ndefault:other::---\n";
  EXPECT_EQ(FileACL::aclTextForPath(directory_).value(), std::nullopt);
  for (const std::string& text : {access + inherited, access}) {
    const auto written = FileACL::writeACLText(text, directory_);
    if (!written && written.error().code() == posix::kENOTSUP) GTEST_SKIP() << "no ACLs in " << directory_;
    ASSERT_TRUE(written) << written.error().description();
    EXPECT_EQ(FileACL::aclTextForPath(directory_).value(), text);
  }
  EXPECT_TRUE(FileACL::writeACLText(access, file_));
  EXPECT_EQ(FileACL::aclTextForPath(file_).value(), access);
  EXPECT_EQ(FileACL::aclTextForPath(link_).value(), std::nullopt);
}

TEST_F(FileACLTest, DoesNotMixUpTheUsersOfTwoThreads) {
  const auto use = [](const std::string& path, const std::string& user) {
    const std::string text = "user::rwx\nuser:" + user + ":r--\ngroup::r--\nmask::r--\nother::---\n";
    for (int i = 0; i < 4000 && !HasFailure(); ++i) {
      const auto written = FileACL::writeACLText(text, path);
      if (!written && written.error().code() == posix::kENOTSUP) return;
      EXPECT_EQ(FileACL::aclTextForPath(path).value(), text);
    }
  };
  const std::jthread other([&] { use(directory_, "daemon"); });
  use(file_, "bin");
}

TEST_F(FileACLTest, Refuses) {
  const std::string text = "user::rw-\nuser:1:rw-\ngroup::r--\nmask::rw-\nother::r--\n";
  EXPECT_EQ(FileACL::writeACLText(text, link_).error().code(), posix::kENOTSUP);
  EXPECT_EQ(FileACL::aclTextForPath(file_).value(), std::nullopt) << "the link was followed";
  EXPECT_EQ(FileACL::writeACLText("!#acl 1\nuser:FFFFEEEE:bob:501:allow,read\n", file_).error().code(),
            posix::kENOTSUP);
  EXPECT_EQ(FileACL::writeACLText("nonsense", file_).error().code(), posix::kEINVAL);
  EXPECT_TRUE(FileACL::writeACLText(text, missing_).error().isErrorWithDomain("FileACLErrorDomain", -2));
  EXPECT_TRUE(FileACL::aclTextForPath(missing_).error().isNotFound());
}

}  // namespace
}  // namespace kiv
