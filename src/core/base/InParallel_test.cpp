#include "core/base/InParallel.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <numeric>

namespace kiv {
namespace {

TEST(InParallelTest, GivesTheValuesInTheOrderOfTheItems) {
  std::vector<int> items(20);
  std::iota(items.begin(), items.end(), 0);
  const auto values = inParallel(items, [](int item) -> Result<int> {
    std::this_thread::sleep_for(std::chrono::milliseconds(item % 3));
    return item;
  });
  EXPECT_EQ(values.value(), items);
}

TEST(InParallelTest, BeginsNoMoreAfterAFailure) {
  const std::vector<int> items(1000);
  std::atomic<int> begun = 0;
  const auto result = inParallel(items, [&](int) -> Result<> {
    ++begun;
    return fail("Test", -7, "refused");
  });
  EXPECT_EQ(result.error().code(), -7);
  EXPECT_LE(begun, 8);
}

}  // namespace
}  // namespace kiv
