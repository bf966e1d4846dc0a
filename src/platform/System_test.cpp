// Facts about the machine, its users and its programs.
#include "platform/System.h"

#include <gmock/gmock.h>
#include <linux/capability.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "core/io/Files.h"
#include "platform/AppVersion.h"
#include "platform/Computer.h"
#include "platform/ExePath.h"
#include "platform/FullDiskAccess.h"
#include "platform/NameCache.h"
#include "platform/Process.h"
#include "platform/Task.h"

namespace kiv {
namespace {

// Gives each test a temporary directory of its own, which the destructor deletes with whatever the
// test has put there.
class SystemTest : public testing::Test {
 protected:
  ~SystemTest() override { std::filesystem::remove_all(directory_); }
  // The path is appended to the directory as text, so it must start with a slash. Missing parents
  // are made first, as "BAT0" for "/BAT0/type", and a second write to the same path replaces the
  // text.
  void write(const std::string& path, const std::string& text) {
    std::filesystem::create_directories(std::filesystem::path(directory_ + path).parent_path());
    std::ofstream(directory_ + path) << text;
  }
  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/system-XXXXXX").value();
};

// Goes through the three outcomes in turn: no file, a file without PRETTY_NAME, and one whose
// PRETTY_NAME is given back without its quotes.
TEST_F(SystemTest, ProductVersion) {
  const std::string file = directory_ + "/os-release";
  EXPECT_EQ(System::productVersion(file).error().description(), "failed to parse " + file);
  write("/os-release", "NAME=\"Some Linux\"\n");
  EXPECT_EQ(System::productVersion(file).error().description(), "ProductVersion not found in " + file);
  write("/os-release", "PRETTY_NAME=\"Some Linux 12.4\"\nVERSION_ID=\"12.4\"\n");
  EXPECT_EQ(System::productVersion(file).value(), "Some Linux 12.4");
}

TEST_F(SystemTest, BatteryPower) {
  EXPECT_FALSE(Computer::isOnBatteryPower(directory_));
  // A battery of scope "Device" feeds only the mouse, so the answer stays false until BAT0
  // appears.
  write("/mouse/type", "Battery\n");
  write("/mouse/scope", "Device\n");
  EXPECT_FALSE(Computer::isOnBatteryPower(directory_));
  write("/BAT0/type", "Battery\n");
  EXPECT_TRUE(Computer::isOnBatteryPower(directory_));
  write("/AC/type", "Mains\n");
  write("/AC/online", "0\n");
  EXPECT_TRUE(Computer::isOnBatteryPower(directory_));
  // Mains that are online outweigh the battery, which is still listed.
  write("/AC/online", "1\n");
  EXPECT_FALSE(Computer::isOnBatteryPower(directory_));
}

TEST_F(SystemTest, FullDiskAccess) {
  if (::geteuid() != 0) {
    EXPECT_TRUE(FullDiskAccess::granted().value());
    GTEST_SKIP() << "only root can lack it";
  }
  // Capabilities belong to a thread: only this one loses them.
  std::jthread([] {
    // A pid of 0 means the calling thread.
    __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
    __user_cap_data_struct data[_LINUX_CAPABILITY_U32S_3] = {};
    ASSERT_EQ(::syscall(SYS_capget, &header, data), 0);
    // The shift binds before the "&", so the second value is the bit of CAP_DAC_OVERRIDE, or 0 if
    // the thread isn't permitted to have it. The first round clears the effective bits but leaves
    // the permitted ones, which is why the second can raise one again.
    for (const uint32_t effective : {0u, 1u << CAP_DAC_OVERRIDE & data[0].permitted}) {
      data[0].effective = effective;
      ASSERT_EQ(::syscall(SYS_capset, &header, data), 0);
      EXPECT_EQ(FullDiskAccess::granted().value(), effective != 0);
    }
  }).join();
}

TEST_F(SystemTest, UserAndGroupNames) {
  NameCache names;
  // The second round repeats the questions to the same cache, so that remembered answers, "no such
  // user" among them, must equal the first ones.
  for (int time = 0; time < 2; ++time) {
    EXPECT_EQ(names.userNameForUID(0), "root");
    EXPECT_EQ(names.uidForUserName("daemon"), 1u);
    EXPECT_EQ(names.userNameForUID(4000000000), std::nullopt);
    EXPECT_EQ(names.uidForUserName("no such user"), std::nullopt);
    EXPECT_EQ(names.uidForUserName(std::nullopt), std::nullopt);
    EXPECT_EQ(names.groupNameForGID(0), "root");
    EXPECT_EQ(names.gidForGroupName("daemon"), 1u);
    EXPECT_EQ(names.groupNameForGID(4000000000), std::nullopt);
  }
}

TEST_F(SystemTest, RunningPrograms) {
  const auto own = ExePath::pathOfExe();
  ASSERT_TRUE(own);
  EXPECT_EQ(*own, std::filesystem::read_symlink("/proc/self/exe"));
  EXPECT_TRUE(Process::isProcessRunningWithExecutablePath(*own));

  const auto program = directory_ + "/program";
  EXPECT_FALSE(Process::isProcessRunningWithExecutablePath(program));
  // The copy has a path that no other process runs from, so the search and the kill below can only
  // hit this one.
  std::filesystem::copy_file("/usr/bin/sleep", program);
  Task task(program, {"60"});
  // execute blocks until the program ends, so it needs a thread of its own while this one looks
  // for the process.
  std::jthread running([&] { EXPECT_TRUE(task.execute()); });
  while (!Process::isProcessRunningWithExecutablePath(program)) std::this_thread::yield();
  Process::killProcessesWithExecutablePath(program);
  // The other thread sets the task's results, so they may be read only after the join.
  running.join();
  EXPECT_EQ(task.terminationSignal(), SIGKILL);
  EXPECT_EQ(ExePath::pathForPid(-1), std::nullopt);
}

TEST(AppVersionTest, ReadsMajorAndMinor) {
  EXPECT_EQ(AppVersion::fromString("7.52.1 beta")->description(), "7.52");
  // Refused are a missing minor number, text before the digits and a number too large to hold.
  for (const char* text : {"7", "7.", "", "v7.52", "7.99999999999999999999"}) {
    const auto version = AppVersion::fromString(text);
    ASSERT_FALSE(version) << text;
    EXPECT_TRUE(version.error().isErrorWithDomain("AppVersionErrorDomain", -1));
  }
}

}  // namespace
}  // namespace kiv
