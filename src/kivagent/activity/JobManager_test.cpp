#include "kivagent/activity/JobManager.h"

#include <gtest/gtest.h>

#include <atomic>

namespace kiv {
namespace {

struct Job final : ManagedJob {
  Job(std::atomic<bool>& end, std::atomic<int>& ended) : end(end), ended(ended) {}
  void run() override {
    end.wait(false);
    ++ended;
  }
  void requestStop(const std::string&) override {
    end = true;
    end.notify_all();
  }
  std::atomic<bool>& end;
  std::atomic<int>& ended;
};

TEST(JobManager, HoldsJobsUntilTheyEnd) {
  std::atomic<bool> first = false, second = false, third = false;
  std::atomic<int> firstEnded = 0, secondEnded = 0;
  {
    JobManager manager;
    EXPECT_FALSE(manager.containsUnfinishedJobs());
    EXPECT_TRUE(manager.startJob("1", std::make_unique<Job>(first, firstEnded)));
    EXPECT_TRUE(manager.startJob("2", std::make_unique<Job>(second, secondEnded)));
    manager.cancelJob("1");
    manager.cancelJob("1");
    manager.cancelJob("no such job");
    EXPECT_TRUE(manager.containsUnfinishedJobs());
    second = true;
    second.notify_all();
    while (manager.containsUnfinishedJobs()) std::this_thread::yield();

    EXPECT_TRUE(manager.startJob("3", std::make_unique<Job>(third, secondEnded)));
    manager.stopAllJobs("");
    while (manager.containsUnfinishedJobs()) std::this_thread::yield();
  }
  EXPECT_EQ(firstEnded, 1);
  EXPECT_EQ(secondEnded, 2);
}

}  // namespace
}  // namespace kiv
