#include "platform/Reachability.h"

#include "core/base/Sleep.h"
#include "platform/NetworkState.h"

namespace kiv {

Reachability::Reachability(MainQueue& queue, std::string hostname, DidChange reachabilityDidChange)
    : watcher_([this, &queue, hostname = std::move(hostname),
                didChange = std::move(reachabilityDidChange)](std::stop_token stop) {
        do {
          const bool reachable = NetworkState::hostIsReachable(hostname);
          if (reachable_.exchange(reachable) != reachable) queue.post([didChange, reachable] { didChange(reachable); });
        } while (sleepUntil(stop, std::chrono::steady_clock::now() + std::chrono::seconds(5)));
      }) {}

}  // namespace kiv
