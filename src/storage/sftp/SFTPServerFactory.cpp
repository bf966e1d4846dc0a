#include "storage/sftp/SFTPServerFactory.h"

#include <algorithm>

#include "core/base/Sleep.h"

namespace kiv {

SFTPServerFactory::SFTPServerFactory(std::chrono::milliseconds timeout, std::chrono::milliseconds maxIdleTime)
    : timeout_(timeout), maxIdleTime_(maxIdleTime), cleaner_([this](std::stop_token stop) { cleanUpMain(stop); }) {}

Result<std::unique_ptr<SFTPServerImpl>> SFTPServerFactory::acquireSFTPServer(const SFTPLogin& login,
                                                                             OpDelegate* opDelegate) {
  for (;;) {
    std::unique_ptr<SFTPServerImpl> server;
    {
      // Takes the connection that was released last, so that those no longer needed expire.
      const std::lock_guard lock(mutex_);
      const auto found = std::find_if(pool_.rbegin(), pool_.rend(),
                                      [&](const IdleServer& idle) { return idle.server->login() == login; });
      if (found != pool_.rend()) {
        server = std::move(found->server);
        pool_.erase(std::next(found).base());
      }
    }
    if (!server) return SFTPServerImpl::connect(login, false, timeout_, opDelegate);
    server->setOpDelegate(opDelegate);
    if (server->isOpen()) return server;
  }
}

void SFTPServerFactory::releaseSFTPServer(std::unique_ptr<SFTPServerImpl> server) {
  server->setOpDelegate(nullptr);
  const std::lock_guard lock(mutex_);
  pool_.push_back({std::move(server), now()});
  released_.notify_one();
}

void SFTPServerFactory::cleanUpMain(std::stop_token stop) {
  std::unique_lock lock(mutex_);
  while (released_.wait(lock, stop, [this] { return !pool_.empty(); }) && !stop.stop_requested()) {
    const Date end = pool_.front().releasedDate + maxIdleTime_;
    std::unique_ptr<SFTPServerImpl> expired;
    if (end <= now()) {
      expired = std::move(pool_.front().server);
      pool_.pop_front();
    }
    lock.unlock();
    if (expired)
      expired.reset();
    else
      sleepUntil(stop, end);
    lock.lock();
  }
}

}  // namespace kiv
