#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

#include "storage/sftp/SFTPServerImpl.h"

namespace kiv {

// Keeps unused connections open for a while, since a login takes many round trips. The agent makes one and lends it;
// any thread may use it.
class SFTPServerFactory final {
 public:
  explicit SFTPServerFactory(std::chrono::milliseconds timeout = SFTPServerImpl::kTimeout,
                             std::chrono::milliseconds maxIdleTime = std::chrono::seconds(10));

  // Gives the caller a connection of its own, to be released after use. A broken connection is just deleted.
  Result<std::unique_ptr<SFTPServerImpl>> acquireSFTPServer(const SFTPLogin& login, OpDelegate* opDelegate = nullptr);
  void releaseSFTPServer(std::unique_ptr<SFTPServerImpl> server);

 private:
  struct IdleServer {
    std::unique_ptr<SFTPServerImpl> server;
    Date releasedDate;
  };
  void cleanUpMain(std::stop_token stop);

  const std::chrono::milliseconds timeout_, maxIdleTime_;
  std::mutex mutex_;
  std::condition_variable_any released_;
  std::deque<IdleServer> pool_;  // in the order of release; guarded by mutex_
  std::jthread cleaner_;         // the last member: it ends before the others go
};

}  // namespace kiv
