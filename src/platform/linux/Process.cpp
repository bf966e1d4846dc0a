#include "platform/Process.h"

#include <charconv>
#include <filesystem>

#include "platform/ExePath.h"

namespace kiv {

bool Process::isProcessRunningWithExecutablePath(const std::string& path) {
  std::error_code error;
  const std::string wanted = std::filesystem::weakly_canonical(path, error);
  for (std::filesystem::directory_iterator entry("/proc", error), end; entry != end; entry.increment(error)) {
    const std::string name = entry->path().filename();
    pid_t pid = 0;
    std::from_chars(name.data(), name.data() + name.size(), pid);
    if (pid != 0 && ExePath::pathForPid(pid) == wanted) return true;
  }
  return false;
}

}  // namespace kiv
