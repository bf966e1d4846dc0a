#include "platform/Task.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/close_range.h>
#include <poll.h>
#include <pwd.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "core/base/ZoLog.h"
#include "core/io/Descriptor.h"
#include "platform/linux/Accounts.h"

namespace kiv {
namespace {

constexpr std::string_view kErrorDomain = "TaskErrorDomain";

struct User {
  uid_t uid;
  gid_t gid;
  std::vector<gid_t> groups;
  std::vector<std::string> environment;
};

// 0, or the error's number.
int lookUp(uid_t uid, User& user) {
  passwd entry;
  std::vector<char> texts;
  if (const int error = askAccounts(getpwuid_r, uid, entry, texts)) return error;
  int count = 16;
  do user.groups.resize(count);
  while (getgrouplist(entry.pw_name, entry.pw_gid, user.groups.data(), &count) < 0);
  user.groups.resize(count);
  user.uid = uid;
  user.gid = entry.pw_gid;
  user.environment = {std::string("HOME=") + entry.pw_dir, std::string("USER=") + entry.pw_name,
                      std::string("LOGNAME=") + entry.pw_name, std::string("SHELL=") + entry.pw_shell,
                      "PATH=/usr/bin:/bin:/usr/sbin:/sbin"};
  return 0;
}

std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> result;
  for (std::string& text : texts) result.push_back(text.data());
  result.push_back(nullptr);
  return result;
}

struct Pipe {
  Descriptor readEnd, writeEnd;
  bool open() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return false;
    readEnd = Descriptor(ends[0]);
    writeEnd = Descriptor(ends[1]);
    return true;
  }
};

// The child's road from fork to the program; it comes back only when a step failed. Other threads may have held any
// lock when the process was copied: nothing here may allocate or log.
void become(char* const* args, char* const* environment, const User* user, int in, int out, int err) {
  for (int signal = 1; signal < NSIG; ++signal) std::signal(signal, SIG_DFL);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);

  if (dup2(in, 0) < 0 || dup2(out, 1) < 0 || dup2(err, 2) < 0) return;
  close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);  // whatever a library may have left open
  if (user) {
    if (setgroups(user->groups.size(), user->groups.data()) != 0 || setgid(user->gid) != 0 || setuid(user->uid) != 0)
      return;
    if (user->uid != 0 && setuid(0) == 0) {
      errno = EPERM;
      return;
    }
    if (chdir("/") != 0) return;
  }
  execve(args[0], args, environment);
}

// Reads what there is, which after the program's end is all that it left. False when no more will come.
bool readOutput(const Descriptor& from, const char* name, Bytes& data) {
  uint8_t chunk[65536];  // as much as a pipe holds
  const ssize_t length = read(from.get(), chunk, sizeof chunk);
  if (length > 0) data.insert(data.end(), chunk, chunk + length);
  if (length >= 0 || errno == EAGAIN || errno == EINTR) return length != 0;
  LOG_ERROR("{}", posixError(errno, fmt::format("error reading {} from task", name)));
  data.clear();
  return false;
}

// Leaves the last line, which may go on.
void handOverLines(Bytes& data, const std::function<void(std::string_view)>& handleLine) {
  std::string_view rest = textOf(data);
  for (size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) handleLine(rest.substr(0, end));
  data.erase(data.begin(), data.end() - rest.size());
}

}  // namespace

Task::Task(std::string launchPath, std::vector<std::string> args)
    : launchPath_(std::move(launchPath)), args_(std::move(args)) {}

Result<> Task::execute() {
  LOG_DEBUG("executing task: {}", launchPath_);
  LOG_DEBUG("{} args", args_.size());
  const auto failure = [&](int error) {
    return fail(kErrorDomain, -1, posixError(error, "failed to launch " + launchPath_).description());
  };

  User user;
  if (uid_)
    if (const int error = lookUp(*uid_, user)) {
      if (error != ENOENT) return failure(error);
      return fail(kErrorDomain, -1, fmt::format("failed to launch {}: no user has the ID {}", launchPath_, *uid_));
    }
  std::vector<std::string> commandLine = args_;
  commandLine.insert(commandLine.begin(), launchPath_);
  const std::vector<char*> args = pointers(commandLine), userEnvironment = pointers(user.environment);

  const Descriptor nothing(open("/dev/null", O_RDONLY | O_CLOEXEC));
  Pipe out, err, launch;
  if (!nothing || !out.open() || !err.open() || !launch.open()) return failure(errno);

  // Between the copy and its program, a signal would run this program's handlers in the child.
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  const pid_t pid = fork();
  if (pid == 0) {
    become(args.data(), uid_ ? userEnvironment.data() : environ, uid_ ? &user : nullptr, nothing.get(),
           out.writeEnd.get(), (handleLine_ ? out : err).writeEnd.get());
    const int error = errno;
    _exit(write(launch.writeEnd.get(), &error, sizeof error) == sizeof error ? 127 : 126);
  }
  const int forkError = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  if (pid < 0) return failure(forkError);
  for (Pipe* pipe : {&out, &err, &launch}) pipe->writeEnd.reset();

  const auto waitForEnd = [pid] {
    int status = 0;
    while (waitpid(pid, &status, 0) < 0)
      if (errno != EINTR) return -1;
    return status;
  };

  // This pipe closes when the program starts; before that, it tells why it can't.
  int launchError = 0;
  ssize_t length;
  do length = read(launch.readEnd.get(), &launchError, sizeof launchError);
  while (length < 0 && errno == EINTR);
  if (length != 0) {
    waitForEnd();
    return failure(launchError);
  }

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
  const int status = waitForEnd();  // one that can't be had gives 255
  terminationSignal_ = WIFSIGNALED(status) ? std::optional(WTERMSIG(status)) : std::nullopt;
  exitCode_ = terminationSignal_ ? 128 + *terminationSignal_ : WEXITSTATUS(status);
  LOG_DEBUG("task exit code: {}", exitCode_);
  return {};
}

}  // namespace kiv
