#include "platform/ProcessPriority.h"

#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "core/io/Files.h"
#include "core/io/SystemCall.h"

namespace kiv {

Result<> ProcessPriority::lowerCPUPriority() {
  constexpr int kLastNiceValue = 19;
  if (::setpriority(PRIO_PROCESS, 0, kLastNiceValue) != 0)
    return callFailed("setpriority", "", fmt::format("failed to set process priority to {}", kLastNiceValue));
  return {};
}

// The kernel keeps a disk priority for each thread. No header has these constants.
Result<> ProcessPriority::setDiskIOThrottled(bool isThrottled) {
  constexpr int kWhoIsThread = 1, kClassShift = 13, kDefaultClass = 0, kBestEffortClass = 2, kLastLevel = 7;
  const int priority = isThrottled ? kBestEffortClass << kClassShift | kLastLevel : kDefaultClass << kClassShift;
  for (const std::string& thread : TRY(contentsOfDirectory("/proc/self/task")))
    if (::syscall(SYS_ioprio_set, kWhoIsThread, std::stoi(thread), priority) != 0 && errno != ESRCH)
      return callFailed("ioprio_set", thread, "failed to set disk I/O policy");
  return {};
}

}  // namespace kiv
