#include "platform/Process.h"

#include <charconv>
#include <csignal>
#include <filesystem>
#include <vector>

#include "platform/ExePath.h"

namespace kiv {

static std::vector<pid_t> processesWithExecutablePath(const std::string& path) {
  std::vector<pid_t> found;
  std::error_code error;
  const std::string wanted = std::filesystem::weakly_canonical(path, error);
  for (std::filesystem::directory_iterator entry("/proc", error), end; entry != end; entry.increment(error)) {
    const std::string name = entry->path().filename();
    pid_t pid = 0;
    std::from_chars(name.data(), name.data() + name.size(), pid);
    if (pid != 0 && ExePath::pathForPid(pid) == wanted) found.push_back(pid);
  }
  return found;
}

bool Process::isProcessRunningWithExecutablePath(const std::string& path) {
  return !processesWithExecutablePath(path).empty();
}

void Process::killProcessesWithExecutablePath(const std::string& path) {
  for (const pid_t pid : processesWithExecutablePath(path)) ::kill(pid, SIGKILL);
}

}  // namespace kiv
