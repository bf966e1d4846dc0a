#include "platform/ShareMounter.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/io/Files.h"

namespace kiv {
namespace {

// A script in place of the mount program: it writes down how it was called, and does as the test says.
class ShareMounterTest : public testing::Test {
 protected:
  ~ShareMounterTest() override { std::filesystem::remove_all(directory_); }
  Result<> mount(const NetworkShare& share, const std::string& end = "exit 0") {
    const std::string script = "#!/bin/sh\necho \"$*\" > $0.args\necho \"$PASSWD\" > $0.password\n" + end + "\n";
    writeAtomically(program_, bytesOf(script), 0700).value();
    return SystemShareMounter(program_).mount(share, "/mnt/a b");
  }
  std::string written(const std::string& what) const {
    const auto text = contentsOfFile(program_ + "." + what);
    return text ? std::string(textOf(*text)) : "";
  }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value();
  const std::string program_ = directory_ + "/mount.cifs";
};

TEST_F(ShareMounterTest, TellsThePasswordToNobodyElse) {
  const std::string before = "//nas/my photos /mnt/a b -o nosuid,nodev,noexec,file_mode=0600,dir_mode=0700,";
  ASSERT_TRUE(mount({.uncPath = "//nas/my photos", .username = "home\\me", .password = "a,b $c"}));
  EXPECT_EQ(written("args"), before + "domain=home,username=me\n");
  EXPECT_EQ(written("password"), "a,b $c\n");
  ASSERT_TRUE(mount({.uncPath = "//nas/my photos"}));
  EXPECT_EQ(written("args"), before + "guest\n");
  EXPECT_EQ(written("password"), "\n");
}

TEST_F(ShareMounterTest, RefusesWhatWouldBeAnOption) {
  const NetworkShare refused[] = {
      {.uncPath = "//nas/a", .username = "me,suid"},  {.uncPath = "//nas/a", .username = "home,suid\\me"},
      {.uncPath = "//nas/a", .username = "me\nsuid"}, {.uncPath = "//nas/a", .username = "a\\b\\c"},
      {.uncPath = "//nas/a,suid", .username = "me"},  {.protocol = "afp", .uncPath = "//nas/a"},
      {.protocol = "nfs", .uncPath = "//nas/a"}};
  for (const NetworkShare& share : refused) EXPECT_EQ(mount(share).error().code(), -1) << share.username.value_or("");
  EXPECT_EQ(written("args"), "");
}

TEST_F(ShareMounterTest, SaysWhyItFailed) {
  const NetworkShare share{.uncPath = "//nas/a"};
  const Error refused =
      mount(share, "echo 'mount error(13): Permission denied\nRefer to the manual' >&2; exit 32").error();
  EXPECT_TRUE(refused.isErrorWithDomain(kPosixErrorDomain, 80));
  EXPECT_EQ(refused.description(), "Permission denied");
  const Error unsupported =
      mount(share, "echo 'mount error: cifs filesystem not supported by the system\nmount error(19): No' >&2; exit 32")
          .error();
  EXPECT_TRUE(unsupported.isErrorWithDomain("UNCVolumeErrorDomain", 32));
  EXPECT_EQ(unsupported.description(), "cifs filesystem not supported by the system");
  EXPECT_EQ(mount(share, "exit 1").error().description(), "(no error information available)");
}

}  // namespace
}  // namespace kiv
