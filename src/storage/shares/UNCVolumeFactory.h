#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>

#include "storage/shares/UNCVolume.h"

namespace kiv {

// The network shares that this program has mounted, each once for all its users and privately, below one directory. A
// share that nobody uses is unmounted after a while. The factory outlives all shares that it lends. Any thread.
class UNCVolumeFactory final {
 public:
  UNCVolumeFactory(ShareMounter& mounter, const std::string& mountsDir,
                   std::chrono::nanoseconds idleTime = std::chrono::minutes(1));

  // Mounts the share if it isn't yet. It stays mounted for as long as the result is held.
  Result<std::shared_ptr<UNCVolume>> acquire(const NetworkShare& share);
  // Mounts the share once more, at another place, to see whether the login is right.
  Result<> test(const NetworkShare& share);

  static Result<> checkUNCPath(const std::string& uncPath);

 private:
  void unmountIdleVolumes(std::stop_token stop);

  ShareMounter& mounter_;
  const std::string mountsDir_;
  const std::chrono::nanoseconds idleTime_;

  std::mutex mutex_;                                             // guards the next two
  std::map<std::string, std::unique_ptr<UNCVolume>> byUNCPath_;  // never removed
  bool wasReleased_ = false;                                     // a share may have become idle
  std::condition_variable_any released_;
  std::jthread unmounter_;
};

}  // namespace kiv
