#include "core/base/DispatchTimer.h"

#include <fmt/chrono.h>
#include <sys/timerfd.h>

#include <atomic>
#include <boost/asio/posix/stream_descriptor.hpp>

#include "core/base/Date.h"
#include "core/base/ZoLog.h"

namespace kiv {

struct DispatchTimer::State : std::enable_shared_from_this<State> {
  State(MainQueue& queue, Date due, std::function<void()> block)
      : queue(queue), due(due), block(std::move(block)), clock(queue.context()) {}

  void start() {
    const int descriptor = timerfd_create(CLOCK_REALTIME, TFD_NONBLOCK | TFD_CLOEXEC);
    if (descriptor < 0) {
      LOG_ERROR("{}; time asleep will not count", posixError(errno, "failed to create a wall-clock timer"));
      return queue.after(due - now(), [self = shared_from_this()] { self->fire(); });
    }
    clock.assign(descriptor);
    wait();
  }

  // The descriptor also becomes readable when somebody sets the clock.
  void wait() {
    const auto time = timespecOf(due);
    const itimerspec setting{.it_value = {.tv_sec = time.seconds, .tv_nsec = time.nanoseconds}};
    timerfd_settime(clock.native_handle(), TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &setting, nullptr);
    clock.async_wait(clock.wait_read, [self = shared_from_this()](boost::system::error_code stopped) {
      if (stopped) return;
      if (now() < self->due) return self->wait();
      self->fire();
    });
  }

  void fire() {
    if (!pending.exchange(false)) return;
    LOG_DEBUG("DispatchTimer elapsed");
    close();
    std::exchange(block, nullptr)();
  }

  void close() {
    boost::system::error_code ignored;
    clock.close(ignored);
  }

  std::string localDate() const {
    return fmt::format("{:%Y-%m-%d %H:%M:%S}", fmt::localtime(std::chrono::system_clock::to_time_t(due)));
  }

  MainQueue& queue;
  const Date due;
  std::function<void()> block;
  std::atomic<bool> pending = true;             // cleared once: by fire(), which runs the block, or by invalidate()
  boost::asio::posix::stream_descriptor clock;  // after start(), touched on the queue only
};

DispatchTimer::DispatchTimer(MainQueue& queue, double delaySeconds, std::function<void()> block)
    : state_(std::make_shared<State>(queue, dateFromSeconds(secondsSince1970(now()) + std::max(0.0, delaySeconds)),
                                     std::move(block))) {
  state_->start();
  LOG_DEBUG("scheduled DispatchTimer for {} seconds from now ({} local time)", static_cast<int64_t>(delaySeconds),
            state_->localDate());
}

DispatchTimer::~DispatchTimer() {
  invalidate();
}

void DispatchTimer::invalidate() {
  if (!state_->pending.exchange(false)) return;
  LOG_DEBUG("canceled DispatchTimer for {} local time", state_->localDate());
  state_->queue.post([state = state_] { state->close(); });
}

}  // namespace kiv
