/*
 * Plays both the agent and the sender of reports for a job. The fixture holds the job's thread at
 * its first question, so that a test can queue, cancel or break things while the state is still
 * "running". Then release() lets the thread run to its end, and the test looks at what was sent or
 * reported.
 */
#include "kivagent/cache/CacheUsageJob.h"

#include "core/base/KivAgentConstants.h"
#include "kivagent/cache/TestCache.h"

namespace kiv {
namespace {

class CacheUsageJobTest : public TestCache, public CacheUsageJobHost {
 protected:
  void SetUp() override { job_ = std::make_unique<CacheUsageJob>(*this, lasts_, *this); }
  // The destructor waits for the thread, and a stop doesn't end the wait in allBackupPlans(). So a
  // test has to call release() before this.
  void TearDown() override { job_.reset(); }
  // Holds the report up until release().
  Result<std::vector<BackupPlan>> allBackupPlans() override {
    isHeld_.wait(true);
    return TestCache::allBackupPlans();
  }
  // Also waits for a queued send. The lists sent_ and failures_ have no lock, so tests read them
  // after this.
  void release() {
    isHeld_ = false;
    isHeld_.notify_all();
    while (job_->isRunning()) std::this_thread::yield();
  }
  Result<> sendCacheUsageReport(const Json& report, const std::optional<std::string>& emailAddress) override {
    sent_.push_back(emailAddress.value_or("nobody"));
    EXPECT_EQ(report["schemaVersion"], 8);
    return canSend_ ? Result<>() : fail("TestErrorDomain", -1, "no service");
  }
  void cacheUsageReportSendDidFail(const std::string& errorMessage) override { failures_.push_back(errorMessage); }

  std::atomic<bool> isHeld_ = true;
  std::atomic<bool> canSend_ = true;
  std::vector<std::string> sent_, failures_;
  const PlanLastsStore lasts_{KivAgentConstants::shared().applicationSupportDir};
  std::unique_ptr<CacheUsageJob> job_;
};

TEST_F(CacheUsageJobTest, SendsWhenTheReportIsDone) {
  EXPECT_EQ(job_->statusJSON(), Json({{"state", "running"}, {"progress", "Starting"}}));
  EXPECT_EQ(job_->sendToSupportWithEmailAddress("a@example.com").value(), Json({{"result", "queued"}}));
  // Replaces the first address, so one report is sent, to the second.
  EXPECT_TRUE(job_->sendToSupportWithEmailAddress("b@example.com"));
  release();
  EXPECT_EQ(job_->statusJSON()["state"], "done");
  EXPECT_EQ(job_->statusJSON()["progress"], "");
  EXPECT_EQ(job_->statusJSON()["report"]["schemaVersion"], 8);
  EXPECT_EQ(job_->sendToSupportWithEmailAddress({}).value(), Json({{"result", "sent"}}));
  EXPECT_THAT(sent_, testing::ElementsAre("b@example.com", "nobody"));
  // An immediate send hands its error to the caller, so clients get no separate notice.
  canSend_ = false;
  EXPECT_EQ(job_->sendToSupportWithEmailAddress({}).error().description(), "no service");
  EXPECT_THAT(failures_, testing::IsEmpty());
}

TEST_F(CacheUsageJobTest, TellsClientsWhenAQueuedReportCannotBeSent) {
  EXPECT_TRUE(job_->sendToSupportWithEmailAddress({}));
  // The thread is held before it asks for the locations, so it can't be reading them now.
  locations_.clear();  // the database fails
  release();
  EXPECT_EQ(job_->statusJSON()["state"], "failed");
  EXPECT_EQ(job_->statusJSON()["error"], "no database");
  EXPECT_THAT(failures_, testing::ElementsAre("no database"));
  EXPECT_EQ(job_->sendToSupportWithEmailAddress({}).error().description(),
            "There are no cache statistics to send (failed)");
}

TEST_F(CacheUsageJobTest, IsCancelled) {
  EXPECT_TRUE(job_->sendToSupportWithEmailAddress({}));
  job_->cancel();
  release();
  EXPECT_EQ(job_->statusJSON()["state"], "cancelled");
  EXPECT_FALSE(job_->statusJSON().contains("report") || job_->statusJSON().contains("error"));
  EXPECT_THAT(sent_, testing::IsEmpty());
  EXPECT_THAT(failures_, testing::IsEmpty());
}

}  // namespace
}  // namespace kiv
