#include "platform/Task.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "core/base/ZoLog.h"
#include "platform/linux/Launch.h"

namespace kiv {
namespace {

// Reads the output that is there; after the program's end, that is the rest of it. False when no more will come.
bool readOutput(const Descriptor& from, const char* name, Bytes& data) {
  uint8_t chunk[65536];  // as much as a pipe holds
  const ssize_t length = read(from.get(), chunk, sizeof chunk);
  if (length > 0) data.insert(data.end(), chunk, chunk + length);
  if (length >= 0 || errno == EAGAIN || errno == EINTR) return length != 0;
  LOG_ERROR("{}", posixError(errno, fmt::format("error reading {} from task", name)));
  data.clear();
  return false;
}

// Text after the last line feed stays in the data: the rest of that line may still come.
void handOverLines(Bytes& data, const std::function<void(std::string_view)>& handleLine) {
  std::string_view rest = textOf(data);
  for (size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) handleLine(rest.substr(0, end));
  data.erase(data.begin(), data.end() - rest.size());
}

}  // namespace

Task::Task(std::string launchPath, std::vector<std::string> args)
    : launchPath_(std::move(launchPath)), args_(std::move(args)) {}

void Task::addEnvironment(std::string_view name, std::string_view value) {
  addedEnvironment_.push_back(fmt::format("{}={}", name, value));
}

Result<> Task::execute() {
  LOG_DEBUG("executing task: {}", launchPath_);
  LOG_DEBUG("{} args", args_.size());
  const Launch launch{launchPath_, args_, uid_, addedEnvironment_};
  const Descriptor nothing(open("/dev/null", O_RDONLY | O_CLOEXEC));
  Pipe out, err;
  if (!nothing || !out.open() || !err.open()) return fail(posixError(errno, "failed to launch " + launchPath_));
  const pid_t pid = TRY(launch.start(nothing.get(), out.writeEnd.get(), (handleLine_ ? out : err).writeEnd.get()));
  for (Pipe* pipe : {&out, &err}) pipe->writeEnd.reset();

  LOG_DEBUG("waiting for task exit");
  stdoutData_.clear();
  stderrData_.clear();
  // A program may leave a child behind that keeps the pipes open: its own end counts too, where the system tells it.
  const Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
  pollfd watched[] = {{out.readEnd.get(), POLLIN, 0}, {err.readEnd.get(), POLLIN, 0}, {process.get(), POLLIN, 0}};
  for (const int end : {watched[0].fd, watched[1].fd}) fcntl(end, F_SETFL, O_NONBLOCK);
  bool hasEnded = false;
  while (!hasEnded && (watched[0].fd >= 0 || watched[1].fd >= 0)) {
    if (poll(watched, 3, -1) < 0) continue;
    hasEnded = watched[2].revents != 0;
    if (watched[0].fd >= 0 && !readOutput(out.readEnd, "stdout", stdoutData_)) watched[0].fd = -1;
    if (watched[1].fd >= 0 && !readOutput(err.readEnd, "stderr", stderrData_)) watched[1].fd = -1;
    if (handleLine_) handOverLines(stdoutData_, handleLine_);
  }
  if (handleLine_ && !stdoutData_.empty()) handleLine_(textOf(stdoutData_));
  const int status = waitForExit(pid);  // -1 when the system doesn't tell, which makes the exit code 255
  terminationSignal_ = WIFSIGNALED(status) ? std::optional(WTERMSIG(status)) : std::nullopt;
  exitCode_ = terminationSignal_ ? 128 + *terminationSignal_ : WEXITSTATUS(status);
  LOG_DEBUG("task exit code: {}", exitCode_);
  return {};
}

}  // namespace kiv
