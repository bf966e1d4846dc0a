#include "platform/ExePath.h"

#include <linux/limits.h>
#include <unistd.h>

#include "core/base/ZoLog.h"

namespace kiv {

std::optional<std::string> ExePath::pathForPid(pid_t pid) {
  char path[PATH_MAX];
  const ssize_t length = readlink(fmt::format("/proc/{}/exe", pid).c_str(), path, sizeof path);
  if (length < 0) return std::nullopt;
  std::string_view found(path, length);
  constexpr std::string_view kReplaced = " (deleted)";
  if (found.ends_with(kReplaced)) found.remove_suffix(kReplaced.size());
  return std::string(found);
}

std::optional<std::string> ExePath::pathOfExe() {
  return pathForPid(getpid());
}
std::optional<std::string> ExePath::pathOfParentExe() {
  return pathForPid(getppid());
}

}  // namespace kiv
