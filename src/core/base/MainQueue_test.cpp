#include "core/base/MainQueue.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <thread>

#include "core/base/DispatchTimer.h"

// These stand-ins for system calls let timers wake early, as when somebody sets the clock, or fail to be made.
static std::atomic<int> earlyWakeUps = 0;
static bool descriptorsRanOut = false;
extern "C" int timerfd_create(int clock, int flags) {
  if (!descriptorsRanOut) return static_cast<int>(syscall(SYS_timerfd_create, clock, flags));
  errno = EMFILE;
  return -1;
}
extern "C" int timerfd_settime(int descriptor, int flags, const itimerspec* setting, itimerspec* previous) {
  static constexpr itimerspec longAgo{.it_value = {.tv_sec = 1}};
  return static_cast<int>(syscall(SYS_timerfd_settime, descriptor, flags,
                                  earlyWakeUps > 0 && earlyWakeUps-- > 0 ? &longAgo : setting, previous));
}

namespace kiv {
namespace {

using namespace std::chrono_literals;

struct RunningQueue : MainQueue {
  ~RunningQueue() { stop(); }
  std::jthread thread{[this] { run(); }};
};

TEST(MainQueueTest, RunsBlocksInOrderOnItsThread) {
  RunningQueue queue;
  std::vector<int> order;
  std::promise<void> done;
  queue.post([&] {
    EXPECT_TRUE(queue.isCurrent());
    queue.post([&] { order.push_back(3); });
    EXPECT_TRUE(queue.runAndWait([&] { order.push_back(1); })) << "in place";
  });
  EXPECT_FALSE(queue.isCurrent());
  EXPECT_TRUE(queue.runAndWait([&] {
    EXPECT_EQ(std::this_thread::get_id(), queue.thread.get_id());
    order.push_back(2);
  }));
  queue.after(20ms, [&] {
    order.push_back(4);
    done.set_value();
  });
  done.get_future().wait();
  EXPECT_EQ(order.front(), 1);
  EXPECT_EQ(order.back(), 4);
  EXPECT_EQ(order.size(), 4U);
}

TEST(MainQueueTest, StopLetsGoOfWhoeverWaits) {
  RunningQueue queue;
  std::promise<void> begun, proceed;
  queue.post([&] {
    begun.set_value();
    proceed.get_future().wait();
  });
  begun.get_future().wait();
  auto waiting = std::async(std::launch::async, [&] { return queue.runAndWait([] { FAIL(); }); });
  EXPECT_EQ(waiting.wait_for(20ms), std::future_status::timeout);
  queue.stop();
  EXPECT_FALSE(waiting.get());
  EXPECT_FALSE(queue.runAndWait([] { FAIL(); }));
  proceed.set_value();
}

class DispatchTimerTest : public testing::Test {
 protected:
  // Makes a timer, and returns after how many seconds it fired.
  double secondsToFire(double delay) {
    const auto start = std::chrono::steady_clock::now();
    std::promise<void> fired;
    const DispatchTimer timer(queue_, delay, [&] {
      EXPECT_TRUE(queue_.isCurrent());
      fired.set_value();  // throws the second time
    });
    fired.get_future().wait();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  }
  RunningQueue queue_;
};

TEST_F(DispatchTimerTest, FiresOnceWhenDue) {
  EXPECT_GE(secondsToFire(0.1), 0.099);
  EXPECT_LT(secondsToFire(0), 5);
  EXPECT_LT(secondsToFire(-5), 5);
}

TEST_F(DispatchTimerTest, KeepsWaitingWhenTheClockWasSet) {
  earlyWakeUps = 2;
  EXPECT_GE(secondsToFire(0.1), 0.099);
  EXPECT_EQ(earlyWakeUps, 0);
}

TEST_F(DispatchTimerTest, FiresWithoutAFreeDescriptor) {
  descriptorsRanOut = true;
  EXPECT_GE(secondsToFire(0.1), 0.099);
  descriptorsRanOut = false;
}

TEST_F(DispatchTimerTest, NeverFiresOnceInvalidatedOrGone) {
  std::atomic<int> fired = 0;
  DispatchTimer invalidated(queue_, 0.02, [&] { fired++; });
  invalidated.invalidate();
  invalidated.invalidate();
  {
    const DispatchTimer gone(queue_, 0.02, [&] { fired++; });
  }
  std::this_thread::sleep_for(60ms);
  EXPECT_EQ(fired, 0);

  // Timers that are destroyed at the very moment they are due.
  for (int i = 0; i < 500; i++) {
    const DispatchTimer timer(queue_, 0.0001, [] {});
    std::this_thread::sleep_for(100us);
  }
}

}  // namespace
}  // namespace kiv
