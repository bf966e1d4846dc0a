#include "core/base/InParallel.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <numeric>

static std::atomic<int> threadsAllowed = 1000;

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*work)(void*), void* data) {
  if (--threadsAllowed < 0) return EAGAIN;
  static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  return create(thread, attributes, work, data);
}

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

TEST(InParallelTest, FailsWithoutMemory) {
  const auto result = inParallel(std::vector<int>(4), [](int) -> Result<> { throw std::bad_alloc(); });
  EXPECT_EQ(result.error().domain(), kPosixErrorDomain);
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

TEST(InParallelTest, DoesWithFewerThreads) {
  const std::vector<int> items(20);
  for (const int allowed : {0, 2}) {
    threadsAllowed = allowed;
    const auto values = inParallel(items, [](int item) -> Result<int> { return item; });
    threadsAllowed = 1000;
    EXPECT_EQ(values.value(), items);
  }
}

}  // namespace
}  // namespace kiv
