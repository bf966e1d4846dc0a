// A whole backup to an SFTP server, and back, while connections break.
#include "TestRuns.h"
#include "backupset/read/BackupRecordReader.h"
#include "core/crypto/Random.h"
#include "kivagent/activity/TestJobHost.h"
#include "kivagent/restore/RestoreJob.h"
#include "storage/sftp/SFTPLocations.h"
#include "storage/sftp/TestSFTPServer.h"

namespace kiv {
namespace {

class SFTPBackup : public testing::Test {
 protected:
  SFTPBackup() {
    registerSFTPLocations(runs.registry, servers);
    const SFTPLogin login = server.loginAsSelf();
    runs.storageLocation.providerType = "sftp";
    runs.storageLocation.hostname = login.hostname;
    runs.storageLocation.port = login.port;
    runs.storageLocation.username = login.username;
    runs.storageLocation.privateKeyPath = login.privateKeyPath;
    runs.storageLocation.path = std::filesystem::path(runs.setDirectory()).parent_path();
  }

  TestSFTPServer server;
  SFTPServerFactory servers;
  TestRuns runs;
};

TEST_F(SFTPBackup, SurvivesBrokenConnectionsAndRestores) {
  for (const size_t size : {10, 5'000, 20'000'000})
    ASSERT_TRUE(
        writeCopyAtomically(fmt::format("{}/{}", runs.source(), size), dataWithRandomBytesOfLength(size), 0644));
  server.piecesUntilCut = 200;
  const Activity backup = runs.run();
  EXPECT_FALSE(backup.aborted) << backup.abortReason.value_or("");
  EXPECT_EQ(backup.errorCount, 0);
  EXPECT_GT(server.piecesUntilCut, 1'000'000) << "no connection broke";
  EXPECT_EQ(runs.check(), "");

  const auto slfs = StorageLocationFS::open(runs.storageLocation, runs.storage(), nullptr).value();
  const BackupRecordReader reader(slfs, runs.plan.planUUID, nullptr);
  const std::string restored = server.files() + "/restored";
  const StorageServices storage = runs.storage();
  RecordsInUse recordsInUse;
  TestJobHost host;
  server.piecesUntilCut = 60;
  RestoreJob(
      RestoreRequest{.activity = {.createdDate = now(), .uuid = "restore", .backupSetUUID = runs.plan.planUUID},
                     .storageLocation = runs.storageLocation,
                     .backupRecord = reader.latestCompleteBackupRecordForBackupFolderUUID("FOLDER", nullptr).value(),
                     .selectedRelativePaths = {"/"},
                     .destinationParams = {{"path", restored}},
                     .requestor = {::geteuid(), ::getegid()}},
      {storage, recordsInUse}, host)
      .run();
  EXPECT_EQ(host.last.errorCount, 0);
  EXPECT_GT(server.piecesUntilCut, 1'000'000) << "no connection broke";
  Task diff("/usr/bin/diff", {"-r", runs.source(), restored});
  ASSERT_TRUE(diff.execute());
  EXPECT_EQ(diff.exitCode(), 0) << textOf(diff.stdoutData()) << textOf(diff.stderrData());
}

// A single thread with something to send gets the whole limit, however many threads there are.
TEST_F(SFTPBackup, UsesAllOfTheTransferLimit) {
  ASSERT_TRUE(writeCopyAtomically(runs.source() + "/file", dataWithRandomBytesOfLength(21'000'000), 0644));
  runs.plan.transferRateJSON = {{"enabled", true}, {"scheduleType", "Always"}, {"maxKBPS", 10'000}};
  runs.plan.threadCount = 10;  // a tenth of the limit would take 21 seconds
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(runs.run().errorCount, 0);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
  EXPECT_GT(time.count(), 2);
  EXPECT_LT(time.count(), 15);
}

}  // namespace
}  // namespace kiv
