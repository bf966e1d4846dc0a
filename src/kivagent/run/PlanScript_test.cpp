#include "kivagent/run/PlanScript.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "core/io/Files.h"
#include "platform/FileACL.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

class PlanScriptTest : public testing::Test {
 protected:
  // Not among the temporary files: scripts are refused where everybody may write.
  void SetUp() override {
    const char* const home = ::getenv("HOME");
    const std::string base = ::geteuid() == 0 ? "/var/lib" : home ? home : "/nowhere";
    auto directory = createUniqueTempDirectory(base + "/kivscript-XXXXXX");
    if (!directory) GTEST_SKIP() << directory.error().description();
    directory_ = fs::canonical(*directory);
    ASSERT_EQ(::chmod(directory_.c_str(), 0755), 0);
    write("exit 0");
    if (const auto valid = validatedScript(script()); !valid) GTEST_SKIP() << valid.error().description();
  }
  void TearDown() override {
    if (!directory_.empty()) fs::remove_all(directory_);
  }

  std::string script() const { return directory_ + "/script"; }
  void write(const std::string& commands) const {
    std::ofstream(script()) << "#!/bin/sh\n" << commands << "\n";
    ASSERT_EQ(::chmod(script().c_str(), 0755), 0);
  }
  static std::string refusalOf(const std::string& path) {
    const auto valid = validatedScript(path);
    return valid ? "" : valid.error().description();
  }

  std::string directory_;
  std::vector<std::string> log_;
  const std::function<void(std::string_view)> writeLine_ = [this](std::string_view line) { log_.emplace_back(line); };
};

TEST_F(PlanScriptTest, RefusesWhatOthersCanChange) {
  const std::string path = script(), link = directory_ + "/link";
  fs::create_symlink(path, link);
  EXPECT_EQ(validatedScript(link).value().path, path);
  EXPECT_EQ(refusalOf(directory_ + "/none"), "script '" + directory_ + "/none' does not exist");
  EXPECT_EQ(refusalOf(directory_), "script '" + directory_ + "' is not a file");
  EXPECT_EQ(refusalOf("/dev/null"), "script '/dev/null' is not a regular file");

  ::chmod(path.c_str(), 0757);
  EXPECT_THAT(refusalOf(path), HasSubstr("Refusing to run script '" + path + "': it is writable by all users. Make"));
  ::chmod(path.c_str(), 0755);
  ::chmod(directory_.c_str(), 0777);
  EXPECT_THAT(refusalOf(path), HasSubstr("': folder " + directory_ + " is writable by all users. Make"));
  ::chmod(directory_.c_str(), 0755);
  EXPECT_EQ(refusalOf(path), "");
}

TEST_F(PlanScriptTest, CountsGroupsAndAccessControlLists) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root may give files to other groups";
  const std::string path = script();
  const std::string group = "is writable by its group", entry = "has an access control entry that lets other users";
  ::chmod(path.c_str(), 0775);
  EXPECT_EQ(refusalOf(path), "");  // group 0
  ASSERT_EQ(::chown(path.c_str(), 0, 1), 0);
  EXPECT_THAT(refusalOf(path), HasSubstr(group));

  const std::pair<const char*, std::string> acls[] = {
      {"user::rwx,user:daemon:r-x,group::rwx,mask::r-x,other::r-x", ""},  // the mask lets nobody write
      {"user::rwx,user:daemon:r-x,group::rwx,mask::rwx,other::r-x", group},
      {"user::rwx,user:root:rwx,group::r-x,mask::rwx,other::r-x", ""},
      {"user::rwx,user:daemon:rwx,group::r-x,mask::rwx,other::r-x", entry},
      {"user::rwx,user:4000000000:rwx,group::r-x,mask::rwx,other::r-x", entry},
      {"user::rwx,group::r-x,group:root:rwx,mask::rwx,other::r-x", ""},
      {"user::rwx,group::r-x,group:daemon:rwx,mask::rwx,other::r-x", entry},
  };
  for (const auto& [acl, problem] : acls) {
    std::string text = acl;
    std::ranges::replace(text, ',', '\n');
    const auto written = FileACL::writeACLText(text, path);
    if (!written) GTEST_SKIP() << written.error().description();
    EXPECT_THAT(refusalOf(path), problem.empty() ? testing::Matcher<std::string>("") : HasSubstr(problem)) << acl;
  }
}

TEST_F(PlanScriptTest, FollowsOnlyLinksThatGainNothing) {
  if (::geteuid() != 0) GTEST_SKIP() << "no right to give a link away";
  const std::string link = directory_ + "/link";
  fs::create_symlink("script", link);
  ASSERT_EQ(::lchown(link.c_str(), 1, 1), 0);
  EXPECT_THAT(refusalOf(link), HasSubstr("': '" + link + "' leads there through a link of another user"));
  ASSERT_EQ(::chown(script().c_str(), 1, 1), 0);
  EXPECT_EQ(refusalOf(link), "");
}

TEST_F(PlanScriptTest, RunsTheScriptAndLogsItsOutput) {
  write("echo one; echo; printf '\\377\\n'; echo two >&2; printf end; exit $CODE");
  ::setenv("CODE", "0", 1);
  ASSERT_TRUE(runScript(script(), writeLine_));
  EXPECT_THAT(log_, ElementsAre("Executing script " + script(), "one", "two", "end",
                                "Successfully executed script " + script()));

  ::setenv("CODE", "3", 1);
  const auto failed = runScript(script(), writeLine_);
  ::unsetenv("CODE");
  ASSERT_FALSE(failed);
  EXPECT_TRUE(failed.error().isErrorWithDomain("BackupRunnerErrorDomain", 3));
  EXPECT_EQ(failed.error().description(), "script returned exit code 3");
}

TEST_F(PlanScriptTest, RunsAsTheOwner) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root may change users";
  write("id -un; pwd");
  ASSERT_EQ(::chown(script().c_str(), 1, 1), 0);  // "daemon" on every Debian
  ASSERT_TRUE(runScript(script(), writeLine_));
  EXPECT_THAT(log_, ElementsAre("Executing script " + script() + " as user daemon", "daemon", "/",
                                "Successfully executed script " + script()));

  ::chmod(script().c_str(), 0644);
  const auto failed = runScript(script(), writeLine_);
  ASSERT_FALSE(failed);
  EXPECT_EQ(failed.error().code(), 127);
  EXPECT_EQ(failed.error().description(), "failed to run script " + script() + " as user daemon (exit code 127)");

  ASSERT_EQ(::chown(script().c_str(), 4000000000, 1), 0);
  EXPECT_EQ(runScript(script(), writeLine_).error().description(),
            "Refusing to run script '" + script() + "': its owner (uid 4000000000) is not a known user");
}

}  // namespace
}  // namespace kiv
