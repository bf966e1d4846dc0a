#include "core/http/DataTransferDelegate.h"

#include <gtest/gtest.h>

#include "core/http/ConnectionSleeper.h"
#include "core/http/DTDWrapper.h"
#include "core/http/SimpleDTD.h"

namespace kiv {
namespace {

struct Stopped final : OpDelegate {
  Result<> opShouldContinue() override { return fail("TestErrorDomain", -7, "abort requested"); }
};

TEST(SimpleDTD, GoesOnAsLongAsTheOperation) {
  Stopped stopped;
  EXPECT_EQ(SimpleDTD(&stopped).dataTransferDidUploadBytes(10).error().code(), -7);
  EXPECT_TRUE(SimpleDTD(nullptr).dataTransferDidUploadBytes(10));
}

TEST(ConnectionSleeper, KeepsToTheLimit) {
  using Clock = std::chrono::steady_clock;
  using std::chrono::milliseconds;
  const HTTPThrottle limit{.throttleType = 2, .throttleKBPS = 1000};
  const auto start = Clock::now();
  ConnectionSleeper sleeper;
  sleeper.sleepWithBytesTransmittedThisTime(60'000'000, limit);  // the first call only notes the time
  std::this_thread::sleep_for(milliseconds(40));
  sleeper.sleepWithBytesTransmittedThisTime(100'000, limit);
  EXPECT_GE(Clock::now() - start, milliseconds(100));
  std::this_thread::sleep_for(milliseconds(150));  // slower than the limit: the next piece may be as much earlier
  sleeper.sleepWithBytesTransmittedThisTime(100'000, limit);
  sleeper.sleepWithBytesTransmittedThisTime(100'000, limit);
  EXPECT_GE(Clock::now() - start, milliseconds(300));

  ConnectionSleeper shared;
  const auto second = Clock::now();
  {
    const std::jthread other([&] { shared.sleepWithBytesTransmittedThisTime(100'000, limit); });
    for (int i = 0; i < 5; ++i) shared.sleepWithBytesTransmittedThisTime(100'000, limit);
  }
  EXPECT_GE(Clock::now() - second, milliseconds(500));

  for (const HTTPThrottle none : {HTTPThrottle{2, 0}, HTTPThrottle{1, 1}})
    sleeper.sleepWithBytesTransmittedThisTime(1'000'000'000, none);
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(60));
}

TEST(DTDWrapper, CountsWhatCounts) {
  Stopped stopped;
  SimpleDTD simple(&stopped);
  DTDWrapper wrapper(simple);
  EXPECT_EQ(wrapper.dataTransferDidUploadBytes(10).error().code(), -7);
  EXPECT_FALSE(wrapper.dataTransferDidUploadBytes(20));
  wrapper.dataTransferDidCompleteWithError(nullptr);
  EXPECT_EQ(wrapper.countOfBytesUploaded, 30);
  wrapper.dataTransferDidRestart();
  EXPECT_EQ(wrapper.countOfBytesUploaded, 0);
}

}  // namespace
}  // namespace kiv
