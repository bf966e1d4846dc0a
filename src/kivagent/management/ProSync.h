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
  // `appPasswordDidChange` is called when the service has changed the app password: clients must log in again.
  ProSync(KivServer& server, std::function<void()> appPasswordDidChange)
      : server_(server), cycle_(server, std::move(appPasswordDidChange)) {}
  ~ProSync() { stop_.requestStop(); }

  // From now on the service hears of everything. Does nothing when the synchronisation runs already. Fails only when
  // the settings or the database do, never for the network.
  Result<> start();
  // Stops for good, and breaks off the present cycle. The main queue must run meanwhile. Returns whether the thread has
  // ended.
  bool stop(std::chrono::nanoseconds limit);

  // Begins a cycle as soon as the present one has ended, and returns its result. Fails when the synchronisation doesn't
  // run.
  Result<> waitForNextCycle();
  void beginNextCycle();  // without waiting for it

 private:
  void run();
  void pause();

  KivServer& server_;
  SyncCycle cycle_;  // for the thread only

  std::mutex mutex_;  // guards what follows, up to isRunning_, and is held during the start
  std::condition_variable_any changed_;
  uint64_t begun_ = 0, ended_ = 0;  // cycles
  uint64_t wanted_ = 0;             // cycles up to this one begin without a pause
  Result<> lastResult_;
  bool isRunning_ = false;

  Stoppable stop_{SyncCycle::errorDomain, "The agent is ending"};
  std::jthread thread_;  // declared last: it uses the others
};

}  // namespace kiv
