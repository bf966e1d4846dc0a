#pragma once

#include <cstdint>
#include <string>

namespace kiv {

// Tells what is going on in the agent. Any thread; answers at once, without waiting for the main queue.
class ActivityProbe {
 public:
  virtual ~ActivityProbe() = default;
  virtual bool restoresUnfinished() = 0;
  virtual bool backupRunning(int64_t storageLocationDbId, const std::string& backupSetUUID) = 0;
};

}  // namespace kiv
