/*
 * Runs the job with periods of milliseconds and watches for the set's blob packs to vanish, which
 * shows that a clean-up ran.
 */
#include "kivagent/cache/CacheCleanupJob.h"

#include "kivagent/cache/TestCache.h"

namespace kiv {
namespace {

using namespace std::chrono_literals;

class CacheCleanupJobTest : public TestCache {
 protected:
  // Ends the thread while the fixture, which is its host, is still whole.
  void TearDown() override { job_.reset(); }
  bool isCleanAfter(std::chrono::milliseconds time) const {
    for (const auto end = std::chrono::steady_clock::now() + time; std::chrono::steady_clock::now() < end;) {
      if (!std::filesystem::exists(set_.filesDir() + "/blobpacks")) return true;
      std::this_thread::sleep_for(5ms);
    }
    return false;
  }
  std::unique_ptr<CacheCleanupJob> job_;
};

TEST_F(CacheCleanupJobTest, WaitsForAQuietPeriodWithoutRestores) {
  file(inSet("blobpacks/AB/x.pack"));
  restoring_ = true;
  // First due after about 400 ms, the set is put off to about 800 ms by the restore, so its packs
  // are still there at 600 ms.
  job_ = std::make_unique<CacheCleanupJob>(*this, 400ms, 0ms);
  EXPECT_FALSE(isCleanAfter(600ms));
  restoring_ = false;
  for (int i = 0; i < 10; ++i) {
    job_->scheduleForStorageLocationDbId(3, set_.backupSetUUID);
    EXPECT_FALSE(isCleanAfter(50ms));
  }
  for (int i = 0; i < 100 && !isCleanAfter(100ms); ++i)
    job_->scheduleAfterBackupForStorageLocationDbId(3, set_.backupSetUUID);  // does not put it off
  EXPECT_TRUE(isCleanAfter(1ms));
}

}  // namespace
}  // namespace kiv
