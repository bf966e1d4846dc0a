#include "platform/CrashHandler.h"

#include <gmock/gmock.h>

#include <csignal>

#include "core/base/TestRoot.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

size_t overflow(volatile const char* above) {
  volatile char here[1000] = {};
  return above ? overflow(here) + static_cast<size_t>(here[1]) : 0;
}

TEST(CrashHandler, ReportsWhenTheStackIsFull) {
  struct sigaction present {};
  ::sigaction(SIGSEGV, nullptr, &present);
  if (present.sa_handler != SIG_DFL) GTEST_SKIP() << "a sanitizer has its own handler";
  const std::string path = kTestRoot.directory + "/reports/1.crash";
  const auto crash = [&] {
    CrashHandler::install(path, "Program 1.0");
    volatile char first = 0;
    overflow(&first);
  };
  EXPECT_EXIT(crash(), testing::KilledBySignal(SIGSEGV), "");
  const Bytes report = contentsOfFile(path).value();
  EXPECT_TRUE(textOf(report).starts_with("Program 1.0\nSIGSEGV\n"));
  EXPECT_GT(std::ranges::count(report, '\n'), 20) << "the stack";
}

}  // namespace
}  // namespace kiv
