#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <thread>

#include "core/base/MainQueue.h"

namespace kiv {

// Watches one host: whether it can be reached, as NetworkState sees it. Looks every few seconds, on a thread of its
// own, since looking a name up can take long; the end of this object waits for that.
class Reachability final {
 public:
  // Called on the main queue after each change, and perhaps once more after the end of this object.
  using DidChange = std::function<void(bool reachable)>;

  Reachability(MainQueue& queue, std::string hostname, DidChange reachabilityDidChange);

  bool reachable() const { return reachable_; }  // until the first look, true

 private:
  std::atomic<bool> reachable_ = true;
  std::jthread watcher_;
};

}  // namespace kiv
