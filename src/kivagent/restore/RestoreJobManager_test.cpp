#include "kivagent/restore/RestoreJobManager.h"

#include <gtest/gtest.h>

#include <atomic>

namespace kiv {
namespace {

struct Job final : IRestoreJob {
  Job(std::atomic<bool>& end, std::atomic<int>& ended) : end(end), ended(ended) {}
  void run() override {
    end.wait(false);
    ++ended;
  }
  void requestStop() override {
    end = true;
    end.notify_all();
  }
  std::vector<Error> errors() const override { return {Error("D", -1, "E")}; }
  std::atomic<bool>& end;
  std::atomic<int>& ended;
};

TEST(RestoreJobManager, HoldsJobsUntilTheyEnd) {
  std::atomic<bool> first = false, second = false, third = false;
  std::atomic<int> firstEnded = 0, secondEnded = 0;
  {
    RestoreJobManager manager;
    EXPECT_FALSE(manager.containsUnfinishedJobs());
    manager.startRestoreJob("1", std::make_unique<Job>(first, firstEnded));
    manager.startRestoreJob("2", std::make_unique<Job>(second, secondEnded));
    EXPECT_EQ(manager.errorsForRestoreJob("1").size(), 1);
    manager.cancelRestoreJob("1");
    manager.cancelRestoreJob("1");
    manager.cancelRestoreJob("no such job");
    EXPECT_TRUE(manager.errorsForRestoreJob("1").empty());
    EXPECT_TRUE(manager.containsUnfinishedJobs());
    second = true;
    second.notify_all();
    while (manager.containsUnfinishedJobs()) std::this_thread::yield();
    EXPECT_TRUE(manager.errorsForRestoreJob("2").empty());

    manager.startRestoreJob("3", std::make_unique<Job>(third, secondEnded));
    manager.stopAllJobs();
    while (manager.containsUnfinishedJobs()) std::this_thread::yield();
  }
  EXPECT_EQ(firstEnded, 1);
  EXPECT_EQ(secondEnded, 2);
}

}  // namespace
}  // namespace kiv
