#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "kivagent/management/SyncCycle.h"

namespace kiv {

// Keeps this computer in step with the management service, which may give it settings, storage locations, backup plans
// and commands: one exchange every few seconds, on a thread of its own. The program makes one of these, after all that
// the agent needs. Any thread.
class ProSync final {
 public:
  // The function is called when the service has changed the app password: clients must log in again.
  ProSync(KivServer& server, std::function<void()> appPasswordDidChange)
      : server_(server), cycle_(server, std::move(appPasswordDidChange)) {}
  ~ProSync() { stop_.requestStop(); }

  // From now on the service hears of everything. When it runs already, this changes nothing. Fails only with the
  // settings or the database, never with the network.
  Result<> start();
  // For good: breaks off what is under way. While it ends, the main queue must run. Answers whether it has ended.
  bool stop(std::chrono::nanoseconds limit);

  // Begins a cycle, as soon as the present one has ended, and answers how it went. Fails when this doesn't run.
  Result<> waitForNextCycle();
  void beginNextCycle();  // without waiting for it

 private:
  void run();
  void pause();

  KivServer& server_;
  SyncCycle cycle_;  // for the thread only

  std::mutex mutex_;  // guards the next five, and is held during the start
  std::condition_variable_any changed_;
  uint64_t begun_ = 0, ended_ = 0;  // cycles
  uint64_t wanted_ = 0;             // up to this one they begin without a pause
  Result<> lastResult_;
  bool isRunning_ = false;

  Stoppable stop_{SyncCycle::errorDomain, "The agent is ending"};
  std::jthread thread_;  // last: it uses the others
};

}  // namespace kiv
