#include "kivagent/run/RunLasts.h"

#include "kivagent/run/RunTransfer.h"
#include "kivagent/run/TestRun.h"
#include "kivagent/source/LocalSource.h"

namespace kiv {
namespace {

using std::chrono::days;
using std::chrono::seconds;

class RunLasts : public TestRun {
 protected:
  BackupRunnerFolder& addFolder(std::optional<Date> date, int64_t severity = 0) {
    auto created = BackupRunnerFolder::create({}, {.mountPoint = "/", .relativePath = "/"},
                                              std::make_unique<LocalSource>("/"), {});
    prepared.folders.push_back(std::move(created).value());
    if (date)
      prepared.folders.back()->latestCompleteBackupRecord = std::make_shared<const BackupRecord>(
          BackupRecord{.isComplete = true,
                       .creationDate = date,
                       .backupRecordErrors = std::vector<BackupRecordError>{{.severity = severity}},
                       .node = std::make_shared<const Node>(Node{.itemSize = 1000, .containedFilesCount = 10})});
    return *prepared.folders.back();
  }
  const Date now_ = dateFromSeconds(static_cast<double>(wholeSecondsSince1970(now())));
};

TEST_F(RunLasts, ValidateOnceAMonthWhereThatIsCheap) {
  struct Case {
    std::string provider;
    seconds since;
    Json schedule;
    RunRequest::Mode mode;
    bool validates;
  };
  for (const auto& [provider, since, schedule, mode, validates] :
       std::vector<Case>{{"sftp", days(30), {}, RunRequest::kBackup, true},
                         {"sftp", days(30) - seconds(1), {}, RunRequest::kBackup, false},
                         {"aws", days(60), {}, RunRequest::kBackup, false},
                         {"folder", days(60), {{"backUpAndValidate", false}}, RunRequest::kBackup, false},
                         {"aws", days(1), {}, RunRequest::kValidate, true},
                         {"folder", days(60), {}, RunRequest::kCleanupOnly, false}}) {
    SCOPED_TRACE(provider);
    request.storageLocation.providerType = provider;
    request.plan.scheduleJSON = schedule;
    request.mode = mode;
    kiv::Run run(request, this->run().environment);
    run.progress.validating = mode == RunRequest::kValidate;
    ASSERT_TRUE(lastsStore.change(
        run.planDbId(), [&](PlanLasts& lasts) { lasts.lastBackUpAndValidateSessionStartDate = now_ - since; }));
    saveSessionStart(run, now_);
    chooseValidation(run, now_);
    EXPECT_EQ(run.validates(), validates);
    EXPECT_EQ(lasts().lastSessionStartDate, now_);
    saveSessionEnd(run, now_);
  }
}

TEST_F(RunLasts, ABrokenOffValidationIsDueAgainAfterABackup) {
  request.storageLocation.providerType = "sftp";
  enum End { kBrokenOff, kComplete };
  ASSERT_TRUE(lastsStore.change(
      run().planDbId(), [&](PlanLasts& lasts) { lasts.lastBackUpAndValidateSessionStartDate = now_ - days(31); }));
  Date date = now_ - days(1);
  for (const auto& [end, validates] : {std::pair(kBrokenOff, true), std::pair(kComplete, false),
                                       std::pair(kComplete, true), std::pair(kComplete, false)}) {
    kiv::Run run(request, this->run().environment);
    saveSessionStart(run, date);
    chooseValidation(run, date);
    EXPECT_EQ(run.validates(), validates);
    if (end == kComplete && run.validates()) saveValidation(run);
    if (end == kComplete) saveSessionEnd(run, date);
    date += seconds(10);
  }
}

TEST_F(RunLasts, AClockThatWasBehindForAMomentIsNoYear) {
  ASSERT_TRUE(lastsStore.change(run().planDbId(), [&](PlanLasts& lasts) {
    lasts.lastSessionStartDate = lasts.lastSessionEndDate = lasts.lastRetentionDate = now_ + days(799);
  }));
  ASSERT_TRUE(lastsStore.load(run().planDbId()));  // as the agent does when it starts
  saveSessionStart(run(), now_ + days(800));
  EXPECT_FALSE(run().isAfterAYear);
}

TEST_F(RunLasts, EndTheSessionThatWasDue) {
  const auto noStop = [](kiv::Run&) {};
  const auto byUser = [](kiv::Run& run) { run.control.stopForGood("reason"); };
  const auto byError = [](int64_t code, std::string_view domain = "Test") {
    return [=](kiv::Run& run) { run.errors.errorOccurred(Error(domain, code, "text")); };
  };
  const struct {
    std::string stop;
    std::function<void(kiv::Run&)> doStop;
    RunRequest::Mode mode;
    bool isOver;
  } cases[] = {{"none", noStop, RunRequest::kBackup, true},
               {"none", noStop, RunRequest::kValidate, true},
               {"none", noStop, RunRequest::kCleanupOnly, false},
               {"none", noStop, RunRequest::kRetentionOnly, false},
               {"user", byUser, RunRequest::kBackup, true},
               {"end of the agent", [](kiv::Run& run) { run.control.stop("reason"); }, RunRequest::kBackup, false},
               {"lasting error", byError(code::kInternalError), RunRequest::kBackup, true},
               {"disk pulled out", byError(code::kNotMounted), RunRequest::kBackup, false},
               {"share gone", byError(code::kConnectionLost), RunRequest::kBackup, false},
               {"SFTP server away", byError(-37, "SFTPServerErrorDomain"), RunRequest::kBackup, false},
               {"network away", byError(-1003, kURLErrorDomain), RunRequest::kBackup, false}};
  request.plan.scheduleJSON = {{"type", "Daily"}};
  for (const auto& [stop, doStop, mode, isOver] : cases)
    for (const bool hadErrors : {false, true}) {
      SCOPED_TRACE(fmt::format("mode {}, stop: {}, errors {}", int(mode), stop, hadErrors));
      request.mode = mode;
      kiv::Run run(request, this->run().environment);
      ASSERT_TRUE(
          lastsStore.change(run.planDbId(), [&](PlanLasts& lasts) { lasts.lastSessionEndDate = now_ - days(1); }));
      if (hadErrors) run.errors.errorOccurred(Error("Test", 1, "an unreadable file"));
      doStop(run);
      saveSessionEnd(run, now_);
      EXPECT_EQ(lasts().lastSessionEndDate, isOver ? now_ : now_ - days(1));
    }
}

TEST_F(RunLasts, ABackupThatIsNotDueOutlastsItsServer) {
  for (const std::string type : {"Manual", "Daily"}) {
    request.plan.scheduleJSON = {{"type", type}};
    kiv::Run run(request, this->run().environment);
    run.errors.errorOccurred(Error(kURLErrorDomain, -1003, "text"));
    EXPECT_EQ(run.control.stopRequested(), type == "Daily");
  }
}

TEST_F(RunLasts, AShortCutOfTheLineCostsOneFile) {
  request.plan.scheduleJSON = {{"type", "Daily"}};
  auto& run = this->run();
  auto& folder = addFolder({});
  const auto failAt = [&](const std::string& path) {
    run.errors.errorOccurred(Error(kURLErrorDomain, -1003, "text"), folder, path, fail("Test", 1, "text"));
    return run.control.stopRequested();
  };
  EXPECT_TRUE(RunTransfer(run).dataTransferDidUploadBytes(1));
  EXPECT_FALSE(failAt("/a"));
  run.progress.lastUpload = std::chrono::steady_clock::now() - std::chrono::minutes(5);
  EXPECT_TRUE(failAt("/b"));
}

TEST_F(RunLasts, TellWhenAllWasLastBackedUp) {
  auto& run = this->run();
  saveSessionStart(run, now_);
  EXPECT_TRUE(run.isFirstSessionOfPlan);
  chooseValidation(run, now_);
  EXPECT_FALSE(run.validates());
  EXPECT_EQ(lasts().lastBackUpAndValidateSessionStartDate, now_);
  saveSessionStart(run, now_);
  EXPECT_FALSE(run.isFirstSessionOfPlan);

  addFolder(now_ - days(3), 4);  // counts only for the totals
  addFolder({});
  saveLastCompleteBackupStats(run, prepared);
  EXPECT_EQ(lasts().lastCompleteSnapshotCreationDate, std::nullopt);
  addFolder(now_ - days(1));
  addFolder(now_ - days(2)).noChangesSinceLastCompleteBackupRecord = true;
  saveLastCompleteBackupStats(run, prepared);
  EXPECT_EQ(lasts().lastCompleteSnapshotCreationDate, now_ - days(1));
  EXPECT_EQ(lasts().lastCompleteSnapshotTotalBytes, 3000u);
  EXPECT_EQ(lasts().lastCompleteSnapshotTotalFiles, 30u);
  prepared.folders.clear();
  saveLastCompleteBackupStats(run, prepared);
  EXPECT_EQ(lasts().lastCompleteSnapshotTotalFiles, 30u);
  addFolder(now_ - days(41));  // had no changes in yesterday's run, and can't be read now
  run.errors.errorOccurred(Error("Test", 1, "text"));
  saveLastCompleteBackupStats(run, prepared);
  EXPECT_EQ(lasts().lastCompleteSnapshotCreationDate, now_ - days(1));
  ASSERT_TRUE(lastsStore.change(run.planDbId(),
                                [&](PlanLasts& lasts) { lasts.lastCompleteSnapshotCreationDate = now_ + days(100); }));
  saveLastCompleteBackupStats(run, prepared);
  EXPECT_LE(lasts().lastCompleteSnapshotCreationDate, now()) << "the clock was ahead";

  saveRetentionOutcome(run, "applied");
  const auto applied = lasts().lastRetentionAppliedDate;
  EXPECT_TRUE(applied);
  const Error error("Test", 1, "no listing");
  saveRetentionOutcome(run, "failed", &error);
  EXPECT_EQ(lasts().lastRetentionError, "no listing");
  EXPECT_EQ(lasts().lastRetentionAppliedDate, applied);
  saveRetentionOutcome(run, "keepAll");
  EXPECT_EQ(lasts().lastRetentionError, std::nullopt);
}

}  // namespace
}  // namespace kiv
