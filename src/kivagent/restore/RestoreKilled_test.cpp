#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include "kivagent/restore/TestRestore.h"

namespace kiv {
namespace {

using RestoreKilledTest = TestRestore;

// Lets this process be killed at its next such system call, before the call does anything.
bool dieAtSystemCall(uint32_t number) {
  sock_filter steps[] = {{BPF_LD | BPF_W | BPF_ABS, 0, 0, offsetof(seccomp_data, nr)},
                         {BPF_JMP | BPF_JEQ | BPF_K, 0, 1, number},
                         {BPF_RET | BPF_K, 0, 0, SECCOMP_RET_KILL_PROCESS},
                         {BPF_RET | BPF_K, 0, 0, SECCOMP_RET_ALLOW}};
  const sock_fprog filter{.len = std::size(steps), .filter = steps};
  return ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && ::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) == 0;
}

TEST_F(RestoreKilledTest, EveryFileIsWholeWhereverItEnds) {
  const std::string content = "first half, second half";
  Node half = file("first half, ");
  half.dataBlobLocs.push_back(blob(bytes("second half")));
  half.itemSize = content.size();
  const std::string last = *half.dataBlobLocs.back().relativePath;
  Node linked = half;
  linked.mac_st_nlink = 2;
  const Node root = directory({{"file", half}, {"was directory", half}, {"name 1", linked}, {"name 2", linked}});

  constexpr uint32_t kHalfWay = UINT32_MAX;  // between the two halves of a file
  for (const uint32_t call :
       {kHalfWay, uint32_t{SYS_fchownat}, uint32_t{SYS_fchmod}, uint32_t{SYS_utimensat}, uint32_t{SYS_fsync},
        uint32_t{SYS_renameat2}, uint32_t{SYS_linkat}, uint32_t{SYS_unlinkat}, uint32_t{SYS_syncfs}}) {
    SCOPED_TRACE(call);
    std::filesystem::remove_all(destination_);
    for (const auto name : {"file", "was directory/old", "name 1", "name 2"}) write(name, "old");

    const pid_t child = ::fork();
    if (child == 0) {
      if (call == kHalfWay)
        beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
          if (path == last) ::raise(SIGKILL);
          return {};
        };
      else if (!dieAtSystemCall(call))
        ::_exit(1);
      restore(root);
      ::_exit(0);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFSIGNALED(status)) << status;

    for (const auto name : {"file", "name 1", "name 2"}) {
      const std::string found = read(at(name));
      EXPECT_TRUE(found == "old" || found == content) << name << ": " << found;
    }
    EXPECT_TRUE(read(at("was directory/old")) == "old" || read(at("was directory")) == content);

    recordsInUse_.emplace();
    EXPECT_EQ(restore(root).errorCount, 0) << log();
    for (const std::string& name : names())
      EXPECT_TRUE(!name.starts_with(kTemporaryPrefix) || std::filesystem::is_directory(at(name))) << name;
    for (const auto name : {"file", "was directory", "name 1", "name 2"}) EXPECT_EQ(read(at(name)), content);
  }
}

}  // namespace
}  // namespace kiv
