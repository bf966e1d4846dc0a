/*
 * Runs small shell scripts through Task and checks what comes back: output, lines, exit code,
 * signal and the error of a failed start. Each script is built to go wrong visibly if Task
 * mishandles pipes, inherited state or user rights. Results are read after execute has returned.
 */
#include "platform/Task.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <csignal>

namespace kiv {
namespace {

using testing::HasSubstr;

Task shell(const std::string& script) {
  return Task("/bin/sh", {"-c", script});
}

std::string outputOf(const Task& task) {
  return std::string(textOf(task.stdoutData()));
}

TEST(TaskTest, CollectsBothOutputsAndTheExitCode) {
  // 200000 bytes are more than a pipe holds by default, so reading one output to its end before
  // the other would hang. The cat ends only because standard input is empty.
  Task task = shell("head -c 200000 /dev/zero >&2; head -c 200000 /dev/zero; cat; exit 3");
  ASSERT_TRUE(task.execute());
  EXPECT_EQ(task.exitCode(), 3);
  EXPECT_EQ(task.stdoutData().size(), 200000u);
  EXPECT_EQ(task.stderrData().size(), 200000u);
}

TEST(TaskTest, HandsOverLinesInOrder) {
  // "three" comes in two writes and "end" has no newline, yet each must arrive as one line.
  Task task = shell("echo one; echo two >&2; printf 'th'; sleep 0.1; printf 'ree\\n\\nend'; kill -KILL $$");
  std::vector<std::string> lines;
  task.handleLines([&](std::string_view line) { lines.emplace_back(line); });
  ASSERT_TRUE(task.execute());
  EXPECT_THAT(lines, testing::ElementsAre("one", "two", "three", "", "end"));
  EXPECT_EQ(task.terminationSignal(), SIGKILL);
}

TEST(TaskTest, SaysWhyAProgramCannotStart) {
  const auto result = Task("/no/such/program").execute();
  ASSERT_FALSE(result);
  EXPECT_TRUE(result.error().isErrorWithDomain("TaskErrorDomain", -1));
  EXPECT_EQ(result.error().description(), "failed to launch /no/such/program: No such file or directory");
}

TEST(TaskTest, DoesNotWaitForWhatTheProgramLeavesBehind) {
  const auto start = std::chrono::steady_clock::now();
  // The sleep inherits the output pipes, so waiting for their end would take a minute.
  Task task = shell("sleep 60 & echo $!");
  ASSERT_TRUE(task.execute());
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
  const int sleeper = std::atoi(outputOf(task).c_str());
  // atoi gives 0 for unreadable text, and kill with 0 would hit the test's own process group.
  ASSERT_GT(sleeper, 1);
  kill(sleeper, SIGKILL);
}

TEST(TaskTest, ProgramInheritsNeitherSignalSettingsNorDescriptors) {
  // An ignored signal stays ignored across exec, so without a reset in the child the script would
  // survive its own SIGPIPE.
  const auto before = std::signal(SIGPIPE, SIG_IGN);
  const int open = dup(0);
  Task task = shell("test -e /proc/self/fd/" + std::to_string(open) + " && exit 1; kill -PIPE $$");
  const auto result = task.execute();
  // Descriptor and signal setting are put back before the assertion, which may leave the test.
  close(open);
  std::signal(SIGPIPE, before);
  ASSERT_TRUE(result);
  EXPECT_EQ(task.exitCode(), 128 + SIGPIPE);
}

TEST(TaskTest, RunsAsAnotherUser) {
  if (geteuid() != 0) GTEST_SKIP() << "only root may change users";
  Task task = shell("id -ru; id -u; id -rg; id -G; pwd; env");
  task.runAsUser(1);  // "daemon" on every Debian
  ASSERT_TRUE(task.execute());
  EXPECT_THAT(outputOf(task), testing::StartsWith("1\n1\n1\n1\n/\n"));
  EXPECT_THAT(outputOf(task), HasSubstr("USER=daemon\n"));
  EXPECT_THAT(outputOf(task), HasSubstr("PATH=/usr/bin:/bin:/usr/sbin:/sbin\n"));

  Task nobodys = shell("true");
  // An id without an account must make execute fail, not run the program as root.
  nobodys.runAsUser(4000000000);
  EXPECT_FALSE(nobodys.execute());
}

}  // namespace
}  // namespace kiv
