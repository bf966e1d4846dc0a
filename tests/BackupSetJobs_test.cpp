/*
 * Takes one backup set through three runs, thinning, download, deletion and upload, then checks it
 * and backs up once more. The jobs share one request and one set of services, and each stage works
 * on what the previous one left, so their order matters. Once the set's directory is deleted, the
 * upload has only the downloaded folder to rebuild it from.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "TestRuns.h"
#include "kivagent/activity/TestJobHost.h"
#include "kivagent/upkeep/BackupDeleter.h"
#include "kivagent/upkeep/BackupSetDownloader.h"
#include "kivagent/upkeep/BackupSetUploader.h"
#include "kivagent/upkeep/ThinningJob.h"

namespace kiv {
namespace {

TEST(BackupSetJobs, ASetSurvivesThinningAndAWayToAFolderAndBack) {
  const std::string password = "secret";
  TestRuns runs(password);
  for (int i = 0; i < 3; ++i) {
    // Each pass overwrites the file with other content, 100,000 times 'a' then 0, next 'b' then 1,
    // so every run has a change to store.
    std::ofstream(runs.source() + "/file") << std::string(100'000, static_cast<char>('a' + i)) << i;
    ASSERT_EQ(runs.run().errorCount, 0);
    if (i < 2) std::this_thread::sleep_for(std::chrono::seconds(1));  // records are named by the second
  }
  ASSERT_EQ(runs.records().size(), 3);

  BackupSetLocks locks;
  RecordsInUse recordsInUse;
  TestJobHost host;
  const StorageServices storage = runs.storage();
  const BackupSetJobServices services{storage, locks, recordsInUse, host};
  const BackupSetJobRequest request{{.createdDate = now(), .uuid = "job"}, runs.storageLocation, runs.plan.planUUID};
  // Gives the first error's text or an empty string, so a failed expectation prints the cause.
  const auto run = [&](BackupSetJob&& job) {
    job.run();
    const auto errors = job.errors();
    return errors.empty() ? "" : errors[0].description();
  };

  // Thinning settings change on a copy; runs.plan stays as it was for the final backup.
  BackupPlan plan = runs.plan;
  EXPECT_EQ(run(ThinningJob(plan, 2, {}, request, services)), "");
  EXPECT_EQ(runs.records().size(), 3) << "the plan keeps all";
  plan.retainAll = false;
  // The three records are seconds apart, so these limits keep one and delete two.
  plan.retainHours = plan.retainDays = 1;
  plan.retainWeeks = plan.retainMonths = 0;
  int deleted = 0;
  EXPECT_EQ(run(ThinningJob(
                plan, 2, [&](auto&, auto) { ++deleted; }, request, services)),
            "");
  EXPECT_EQ(deleted, 2);
  EXPECT_EQ(runs.records().size(), 1);
  EXPECT_EQ(host.last.message, "finished");

  const std::string folder = kTestRoot.directory + "/downloads";
  EXPECT_EQ(run(BackupSetDownloader(folder, request, services)), "");
  EXPECT_EQ(run(BackupDeleter(request, services)), "");
  EXPECT_FALSE(std::filesystem::exists(runs.setDirectory()));
  // The downloaded set sits in a subfolder named by the plan's UUID.
  EXPECT_EQ(run(BackupSetUploader(folder + "/" + runs.plan.planUUID, request, services)), "");
  EXPECT_EQ(runs.check(password), "");
  EXPECT_EQ(runs.run().errorCount, 0) << "backups go on";
  EXPECT_EQ(runs.check(password), "");
}

}  // namespace
}  // namespace kiv
