#include "platform/linux/Launch.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/close_range.h>
#include <pwd.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "core/base/ZoLog.h"
#include "platform/linux/Accounts.h"

namespace kiv {
namespace {

struct User {
  uid_t uid;
  gid_t gid;
  std::vector<gid_t> groups;
  std::vector<std::string> environment;
};

// Returns 0, or the error's number.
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

// Makes the forked child the new program; returns only when a step failed. Other threads may have held any lock at the
// fork, so nothing here may allocate or log.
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

}  // namespace

bool Pipe::open() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return false;
  readEnd = Descriptor(ends[0]);
  writeEnd = Descriptor(ends[1]);
  return true;
}

int waitForExit(pid_t pid) {
  int status = 0;
  while (waitpid(pid, &status, 0) < 0)
    if (errno != EINTR) return -1;
  return status;
}

Result<pid_t> Launch::start(int in, int out, int err) const {
  const auto failure = [&](int error) {
    return fail("TaskErrorDomain", -1, posixError(error, "failed to launch " + path).description());
  };
  User user;
  if (uid)
    if (const int error = lookUp(*uid, user)) {
      if (error != ENOENT) return failure(error);
      return fail("TaskErrorDomain", -1, fmt::format("failed to launch {}: no user has the ID {}", path, *uid));
    }
  std::vector<std::string> commandLine = args;
  commandLine.insert(commandLine.begin(), path);
  std::vector<std::string> variables = addedEnvironment;  // of two with the same name, programs take the first
  if (uid) variables.insert(variables.end(), user.environment.begin(), user.environment.end());
  for (char** variable = environ; !uid && *variable; ++variable) variables.emplace_back(*variable);
  const std::vector<char*> arguments = pointers(commandLine), environment = pointers(variables);
  Pipe launch;
  if (!launch.open()) return failure(errno);

  // Signals are blocked: between fork and execve, one would run this program's handlers in the child.
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  const pid_t pid = fork();
  if (pid == 0) {
    become(arguments.data(), environment.data(), uid ? &user : nullptr, in, out, err);
    const int error = errno;
    _exit(write(launch.writeEnd.get(), &error, sizeof error) == sizeof error ? 127 : 126);
  }
  const int forkError = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  if (pid < 0) return failure(forkError);
  launch.writeEnd.reset();

  // The pipe closes when the program starts. If it can't, the child first writes the reason.
  int launchError = 0;
  const ssize_t length = TEMP_FAILURE_RETRY(read(launch.readEnd.get(), &launchError, sizeof launchError));
  if (length == 0) return pid;
  waitForExit(pid);
  return failure(launchError);
}

}  // namespace kiv
