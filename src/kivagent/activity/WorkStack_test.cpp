#include "kivagent/activity/WorkStack.h"

#include <gtest/gtest.h>

namespace kiv {
namespace {

TEST(WorkStack, LosesNothingWhenItIsStopped) {
  WorkStack<int> stack;
  stack.push(1);
  std::stop_source stop;
  stop.request_stop();
  EXPECT_EQ(stack.pop(stop.get_token()), std::nullopt);
  EXPECT_EQ(stack.pop({}), 1);  // the work goes on after the stop
  stack.finish();
  EXPECT_EQ(stack.pop({}), std::nullopt);
}

TEST(WorkStack, LetsOthersTakeTheOldest) {
  WorkStack<int> stack(2);
  stack.push({3, 2, 1}, 1);
  EXPECT_EQ(stack.pop({}, 0), 3);
  EXPECT_EQ(stack.pop({}, 1), 1);
}

}  // namespace
}  // namespace kiv
