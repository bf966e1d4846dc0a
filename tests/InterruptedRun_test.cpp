// Runs that end or pause in the middle. Wherever that is, the next one completes, and nothing is lost.
#include <fmt/format.h>
#include <sys/wait.h>

#include <fstream>

#include "TestRuns.h"

// The thread sanitizer would end a child that starts threads.
extern "C" const char* __tsan_default_options() {
  return "die_after_fork=0";
}

namespace kiv {
namespace {

constexpr std::chrono::milliseconds kFirstCheckpoint{1};

class InterruptedRun : public testing::Test {
 protected:
  // Writes new contents for small and large packs.
  void changeSource(TestRuns& runs) {
    ++version_;
    for (const char* directory : {"a", "b/c"}) {
      std::filesystem::create_directories(fmt::format("{}/{}", runs.source(), directory));
      std::ofstream(fmt::format("{}/{}/{}", runs.source(), directory, version_)) << "same";
      std::ofstream(fmt::format("{}/{}/small", runs.source(), directory)) << directory << version_;
      std::ofstream(fmt::format("{}/{}/large", runs.source(), directory))
          << std::string(300'000, static_cast<char>(version_)) << directory;
    }
  }
  void expectCleanRun(TestRuns& runs) {
    const Activity activity = runs.run();
    EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
    EXPECT_EQ(activity.errorCount, 0u) << runs.errors.back().errorMessage.value_or("");
  }

  // Interrupts a first backup and a later one at every change to the storage location.
  void interruptEverywhere(const std::function<bool(TestRuns&, int end)>& interrupt) {
    int end = 0;
    for (bool wasInterrupted = true; wasInterrupted; ++end) {
      SCOPED_TRACE(end);
      // Only the first moments concern the keys. Later on, encryption would only cost time.
      const std::string password = end < 6 ? "geheim" : "";
      TestRuns runs(password);
      wasInterrupted = false;
      for (int run = 0; run < 2; ++run) {
        changeSource(runs);
        wasInterrupted |= interrupt(runs, end);
        expectCleanRun(runs);
      }
      EXPECT_EQ(runs.check(password), "");
      if (HasFailure()) return;
    }
    EXPECT_GT(end, 15) << "moments";
  }

  int version_ = 0;
};

TEST_F(InterruptedRun, Killed) {
  constexpr int kDied = 42;
  interruptEverywhere([](TestRuns& runs, int end) {
    const pid_t child = ::fork();
    if (child == 0) {
      runs.moment = [&, moment = std::make_shared<std::atomic<int>>()] {
        if ((*moment)++ == end) ::_exit(kDied);
      };
      const auto runner = runs.makeRun(RunRequest::kBackup, kFirstCheckpoint);
      runner->start();
      runs.waitForEnd();
      ::_exit(0);
    }
    int status = 0;
    EXPECT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status));
    return WEXITSTATUS(status) == kDied;
  });
}

TEST_F(InterruptedRun, Stopped) {
  interruptEverywhere([](TestRuns& runs, int end) {
    std::atomic<int> moment = 0;
    const auto runner = runs.makeRun(RunRequest::kBackup, kFirstCheckpoint);
    runs.moment = [&] {
      if (moment++ == end) runner->stop("enough");
    };
    runner->start();
    runs.waitForEnd();
    runs.moment = nullptr;
    return moment > end;
  });
}

TEST_F(InterruptedRun, Paused) {
  TestRuns runs;
  for (int run = 0; run < 2; ++run) {
    changeSource(runs);
    const auto runner = runs.makeRun(RunRequest::kBackup, kFirstCheckpoint);
    runs.moment = [&] { runner->setManualResumeDate(now() + std::chrono::hours(1)); };
    int pauses = 0;
    std::jthread resuming([&](const std::stop_token& stop) {
      for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(2))) {
        if (!runner->activity().pauseReason) continue;
        ++pauses;
        runner->setManualResumeDate(std::nullopt);
      }
    });
    runner->start();
    const Activity activity = runs.waitForEnd();
    EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
    EXPECT_EQ(activity.errorCount, 0u);
    resuming.request_stop();
    resuming.join();
    EXPECT_GT(pauses, 0);  // several moments may fall into one pause
    runs.moment = nullptr;
    EXPECT_EQ(runs.check(), "");
  }
}

}  // namespace
}  // namespace kiv
