#include "core/base/WithinMemory.h"

#include <unistd.h>

#include <algorithm>
#include <fstream>

namespace kiv {

uint64_t physicalMemory(const std::string& root) {
  auto memory = static_cast<uint64_t>(::sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(::sysconf(_SC_PAGESIZE));
  const auto applyLimit = [&](const std::string& file) {
    uint64_t limit = 0;
    if (std::ifstream(root + "/sys/fs/cgroup" + file) >> limit) memory = std::min(memory, limit);  // "max" is no number
  };
  applyLimit("/memory/memory.limit_in_bytes");  // older systems; seen from inside a container

  // "0::/system.slice/name.service": the limits of all groups above count as well.
  std::ifstream groups(root + "/proc/self/cgroup");
  for (std::string line; std::getline(groups, line);) {
    if (!line.starts_with("0::/")) continue;
    for (std::string group = line.substr(3);; group.erase(group.rfind('/'))) {
      applyLimit(group + "/memory.max");
      if (group.empty()) break;
    }
  }
  return memory;
}

}  // namespace kiv
