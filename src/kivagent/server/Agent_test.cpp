#include "kivagent/server/Agent.h"

#include <gmock/gmock.h>

#include "kivagent/server/BackupSetJobs.h"
#include "kivagent/server/Locations.h"
#include "kivagent/server/TestServer.h"
#include "platform/TestMounts.h"

namespace kiv {
namespace {

struct OwnMounts {
  const bool isPossible = keepMountsToOurselves();  // before the server has threads
};

class AgentTest : protected OwnMounts, public TestServer {
 protected:
  Agent& agent() { return server_->agent; }
  // Runs these steps as one, in which no run can end.
  void atOnce(const std::function<void()>& steps) { server_->queue.runAndWait(steps); }
  bool isIdle() {
    bool isIdle = false;
    atOnce([&] { isIdle = agent().isIdle(); });
    return isIdle;
  }
  std::vector<Activity> activities() { return valueOf(server_->activities.allActivities()); }
  // Until the lease is given back, jobs on the plan's backup set wait.
  std::unique_ptr<BackupSetLocks::Lease> holdSet(const BackupPlan& plan) {
    return server_->locks.tryLease(*plan.storageLocationDbId, plan.planUUID);
  }
  Activity waitForBackup(bool aborted) {
    return waitForEnd([&](const Activity& activity) { return activity.aborted == aborted; });
  }
};

TEST_F(AgentTest, StopOfAUserStays) {
  const BackupPlan plan = addPlan();
  auto held = holdSet(plan);
  atOnce([&] {
    EXPECT_TRUE(agent().runBackupPlan(plan));
    agent().stopBackup(plan);
    agent().backupPlanWasModified(plan);
  });
  EXPECT_EQ(waitForBackup(true).abortReason, "Stop was requested");
  EXPECT_TRUE(isIdle());
  held.reset();

  atOnce([&] {
    EXPECT_TRUE(agent().runBackupPlan(plan));
    agent().stopBackup(plan);
    server_->stop();
  });
  end();
  start();
  EXPECT_TRUE(isIdle());
  EXPECT_EQ(activities().size(), 2u);
}

TEST_F(AgentTest, RefusedDeletionOfASetStopsNothing) {
  const BackupPlan plan = addPlan();
  auto held = holdSet(plan);
  valueOf(startBackupPlan(*server_, *plan.planDbId, RunRequest::kBackup));
  {
    const RecordsInUse::Use restore(server_->recordsInUse, {*plan.storageLocationDbId, plan.planUUID, "record"});
    EXPECT_FALSE(deleteBackupSet(*server_, *plan.storageLocationDbId, plan.planUUID));
  }
  held.reset();
  waitForBackup(false);
}

TEST_F(AgentTest, StartDuringAStopComesAfterIt) {
  const BackupPlan plan = addPlan();
  auto held = holdSet(plan);
  atOnce([&] {
    EXPECT_TRUE(agent().runBackupPlan(plan));
    agent().stopBackup(plan);
    EXPECT_TRUE(agent().runBackupPlan(plan));
    agent().stopBackup(plan);
  });
  waitForBackup(true);
  EXPECT_TRUE(isIdle());
  atOnce([&] {
    EXPECT_TRUE(agent().runBackupPlan(plan));
    agent().stopBackup(plan);
    EXPECT_TRUE(agent().runBackupPlan(plan));
  });
  held.reset();
  waitForBackup(false);
  EXPECT_EQ(activities().size(), 3u);
}

TEST_F(AgentTest, StartDuringASilentRetryIsHeardOf) {
  const BackupPlan plan = addPlan();
  const auto held = holdSet(plan);
  atOnce([&] { EXPECT_TRUE(agent().runBackupPlan(plan, RunRequest::kBackup, RunRequest::kRetry)); });
  EXPECT_TRUE(activities().empty());
  atOnce([&] {
    EXPECT_TRUE(agent().runBackupPlan(plan));
    agent().stopBackup(plan);
  });
  EXPECT_EQ(waitForBackup(true).abortReason, "Stop was requested");
}

TEST_F(AgentTest, PauseHoldsWhenTheSetIsFree) {
  const BackupPlan plan = addPlan();
  auto held = holdSet(plan);
  const auto waitFor = [&](const std::string& reason) {
    while (!activities().at(0).pauseReason.value_or("").starts_with(reason))
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
  };
  atOnce([&] { EXPECT_TRUE(agent().runBackupPlan(plan)); });
  waitFor("Waiting for another job");
  atOnce([&] { agent().pauseAllBackupsUntil(now() + std::chrono::hours(1)); });
  waitFor("Paused until");
  held.reset();
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  EXPECT_TRUE(holdSet(plan));
  atOnce([&] { agent().pauseAllBackupsUntil({}); });
  waitForBackup(false);
}

TEST_F(AgentTest, WaitingBackupGoesWhereItsLocationHasMoved) {
  const BackupPlan plan = addPlan();
  std::filesystem::copy(at("location"), at("new disk"), std::filesystem::copy_options::recursive);
  const auto before = contentsOfDirectory(at("location/" + plan.planUUID)).value();
  auto held = holdSet(plan);
  valueOf(startBackupPlan(*server_, *plan.planDbId, RunRequest::kBackup));
  valueOf(updateStorageLocationCredentials(
      *server_, {{"storageLocationId", *plan.storageLocationDbId}, {"path", at("new disk")}}));
  held.reset();
  EXPECT_EQ(waitForBackup(false).errorCount, 0u);
  EXPECT_EQ(contentsOfDirectory(at("location/" + plan.planUUID)).value(), before);
  EXPECT_TRUE(std::filesystem::exists(at("new disk/" + plan.planUUID + "/backupfolders")));
}

TEST_F(AgentTest, BackupThatEndsTheAgentWaitsForItsSchedule) {
  Json document = newPlan();
  document["scheduleJSON"] = {{"type", "Manual"}};
  const BackupPlan plan = valueOf(saveBackupPlan(*server_, document));
  const struct {
    uint64_t killedBefore;
    std::optional<std::string> reason;
    bool startsAgain;
  } interrupted[] = {{1, {}, true}, {2, {}, false}, {2, "Agent is ending", true}};
  for (const auto& [killedBefore, reason, startsAgain] : interrupted) {
    valueOf(server_->lasts.change(*plan.planDbId, [killedBefore = killedBefore](PlanLasts& lasts) {
      lasts.lastSessionEndDate = now() - std::chrono::days(2);
      lasts.killedSessions = killedBefore;
    }));
    valueOf(server_->activities.insertActivity({.createdDate = now(),
                                                .updatedDate = now(),
                                                .uuid = stringWithRandomUUID(),
                                                .type = "backup",
                                                .subType = "backup",
                                                .message = "Backing up",
                                                .abortReason = reason,
                                                .backupSetUUID = plan.planUUID,
                                                .backupPlanDbId = plan.planDbId}));
    const size_t before = pushCount();
    end();
    start();
    if (startsAgain)
      waitForEnd([](const Activity&) { return true; }, before);
    else
      EXPECT_TRUE(isIdle());
    EXPECT_EQ(server_->lasts.load(*plan.planDbId)->killedSessions, startsAgain ? std::nullopt : std::optional(3u));
  }
}

TEST_F(AgentTest, JobsEndWithTheAgent) {
  const std::string types[] = {"restore", "delete", "recover", "download", "upload"};
  for (const std::string& type : types)
    valueOf(server_->activities.insertActivity({.createdDate = now(),
                                                .uuid = type,
                                                .type = type,
                                                .message = "At work",
                                                .activityLogPath = at(type + ".log")}));
  end();
  start();
  for (const std::string& type : types) {
    const Activity ended = valueOf(server_->activities.activityWithUUID(type));
    EXPECT_EQ(ended.abortReason, "agent restarted") << type;
    EXPECT_EQ(ended.errorCount, 1);
    const auto errors = valueOf(server_->activities.activityErrors(type));
    EXPECT_THAT(read(at(type + ".log")), testing::EndsWith(errors.at(0).errorMessage.value() + "\n"));
  }
}

TEST_F(AgentTest, EndThatCantBeStoredIsStoredLater) {
  const auto execute = [&](std::string_view sql) {
    valueOf(server_->database.inDatabase([&](Connection& db) { return db.execute(sql); }));
  };
  const BackupPlan plan = addPlan();
  execute("CREATE TRIGGER full BEFORE UPDATE ON activities BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  const std::string uuid = backUp(plan).uuid;
  EXPECT_FALSE(valueOf(server_->activities.activityWithUUID(uuid)).finishedDate);
  execute("DROP TRIGGER full");
  while (!valueOf(server_->activities.activityWithUUID(uuid)).finishedDate)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
}

TEST_F(AgentTest, BackupThatCantStartIsHeardOf) {
  const BackupPlan plan = addPlan();
  valueOf(server_->database.inDatabase([](Connection& db) {
    return db.execute("CREATE TRIGGER full BEFORE INSERT ON activities BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  }));
  const auto started = startBackupPlan(*server_, *plan.planDbId, RunRequest::kBackup);
  ASSERT_FALSE(started);
  EXPECT_THAT(started.error().description(), testing::HasSubstr("disk full"));
  const Activity refused = waitForBackup(true);
  EXPECT_THAT(refused.abortReason.value_or(""), testing::HasSubstr("disk full"));
  EXPECT_EQ(refused.errorCount, 1u);
}

TEST_F(AgentTest, ScheduleGoesOnWhenARunCantStartAnew) {
  const BackupPlan plan = addPlan();
  std::filesystem::create_directories(server_->lasts.pathForId(*plan.planDbId));  // unreadable: it is always due
  valueOf(server_->plans.changeBackupPlan(*plan.planDbId, [](BackupPlan& stored) {
    stored.scheduleJSON = {{"type", "Daily"}};
    stored.creationDate = now() - std::chrono::days(2);
  }));
  auto held = holdSet(plan);
  atOnce([&] { EXPECT_TRUE(agent().runBackupPlan(plan, RunRequest::kValidate)); });
  valueOf(server_->database.inDatabase([](Connection& db) {
    return db.execute("CREATE TRIGGER full BEFORE INSERT ON activities WHEN NEW.sub_type = 'validate' "
                      "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  }));
  atOnce([&] { agent().backupPlanWasModified(plan); });
  held.reset();
  EXPECT_EQ(waitForBackup(false).subType, "backup");
}

TEST_F(AgentTest, StopsThinning) {
  const BackupPlan plan = addPlan();
  EXPECT_FALSE(thinBackupRecords(*server_, *plan.planDbId, 1'000'000'000));
  const auto held = holdSet(plan);
  valueOf(thinBackupRecords(*server_, *plan.planDbId, 3'660));
  valueOf(stopBackupPlan(*server_, *plan.planDbId));
  EXPECT_EQ(waitForBackup(true).subType, "retention");
}

TEST_F(AgentTest, StartsWithTheVolumeThatHoldsTheBackups) {
  if (!isPossible) GTEST_SKIP() << "no right to mount";
  const std::string disk = std::filesystem::canonical(at("location")).string();
  const auto mount = [&] { return ::mount(disk.c_str(), disk.c_str(), nullptr, MS_BIND, nullptr); };
  ASSERT_EQ(mount(), 0);
  end();
  start();
  Json document = newPlan();
  document["storageLocationId"] =
      valueOf(addStorageLocation(*server_, "folder", {{"path", disk}, {"name", "Disk"}})).dbId.value();
  document["scheduleJSON"]["startWhenVolumeIsConnected"] = true;
  valueOf(saveBackupPlan(*server_, document));
  end();
  ::umount2(disk.c_str(), MNT_DETACH);
  start();
  ASSERT_EQ(mount(), 0);
  EXPECT_EQ(waitForBackup(false).errorCount, 0u);
  end();
  ::umount2(disk.c_str(), MNT_DETACH);
  start();
}

}  // namespace
}  // namespace kiv
