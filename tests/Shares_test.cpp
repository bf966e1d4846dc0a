// Folders on a network share, storage locations on one, and restores to it.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>

#include "TestRuns.h"
#include "kivagent/activity/TestJobHost.h"
#include "kivagent/restore/RestoreJob.h"
#include "kivagent/source/ShareSource.h"
#include "storage/shares/ShareLocations.h"
#include "storage/shares/TestShare.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

class Shares : public testing::Test {
 protected:
  void SetUp() override {
    if (!share_.isPossible) GTEST_SKIP() << TestShare::kImpossible;
    registerShareLocations(runs_.registry, volumes_);
    runs_.networkVolumes = &volumes_;
    runs_.recordWasCreated = [this](const BackupRecord& record) { record_ = record; };
    runs_.storageLocation.path = "//nas/photos:/location";
    runs_.plan.backupFolderPlansByUUID["FOLDER"].localPath = "//nas/photos/source";
    runs_.plan.backupFolderPlansByUUID["FOLDER"].localMountPoint = "//nas/photos";
    ASSERT_TRUE(volumes_.save({.uncPath = "//nas/photos", .username = "me", .password = "secret"}));
    mounted_ = volumes_.acquire("//nas/photos").value();
    fs::create_directories(at("source/a/b"));
    for (int i = 0; i < 50; ++i) std::ofstream(at(fmt::format("source/a/{}", i))) << i;
    std::ofstream(at("source/a/b/large")) << std::string(3'000'000, 'x');
  }

  std::string at(const std::string& path) const { return mounted_->mountPoint() + "/" + path; }
  void expectClean(const Activity& activity) {
    EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
    EXPECT_EQ(activity.errorCount, 0u);
    for (const ActivityError& error : runs_.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
  }

  TestShare share_;  // before there are threads
  TestRuns runs_;
  NetworkVolumes volumes_{runs_.storage().secrets, share_};
  std::shared_ptr<UNCVolume> mounted_;
  BackupRecord record_;
  TestJobHost restore_;
};

TEST_F(Shares, AreBackedUpAndRestored) {
  expectClean(runs_.run());
  ASSERT_TRUE(record_.isComplete);
  EXPECT_EQ(record_.localPath, "//nas/photos/source");

  RestoreRequest request{.activity = {.createdDate = now(), .uuid = "restore"},
                         .storageLocation = runs_.storageLocation,
                         .backupRecord = record_,
                         .selectedRelativePaths = {"/"},
                         .destinationParams = {{"mountPoint", "//nas/photos"},
                                               {"relativePath", "/restored"},
                                               {"path", "//nas/photos/restored/source"}},
                         .requestor = {::geteuid(), ::getegid()}};
  RecordsInUse recordsInUse;
  const StorageServices storage = runs_.storage();
  RestoreJob(request, {storage, recordsInUse}, restore_).run();
  EXPECT_EQ(restore_.last.errorCount, 0);
  const std::string compare = fmt::format("diff -r '{}' '{}'", at("source"), at("restored/source"));
  EXPECT_EQ(std::system(compare.c_str()), 0);

  // Errors name the share: users know nothing of its mount point.
  fs::remove_all(at("restored/source/a"));
  std::ofstream(at("restored/source/a")) << "no directory";
  RestoreJob blocked(request, {storage, recordsInUse}, restore_);
  blocked.run();
  ASSERT_EQ(blocked.errors().size(), 1u);
  EXPECT_EQ(blocked.errors()[0].text("RestorePath"), "//nas/photos/restored/source/a");

  request.destinationParams["relativePath"] = "/../..";
  RestoreJob(request, {storage, recordsInUse}, restore_).run();
  EXPECT_EQ(restore_.last.errorCount, 1);
}

TEST_F(Shares, LoseNoFilesWithTheirConnection) {
  expectClean(runs_.run());
  TestShare::takeAway(mounted_->mountPoint());
  std::optional<BackupRecord> first = std::exchange(record_, {});
  const Activity again = runs_.run();
  expectClean(again);
  EXPECT_EQ(again.countOfFilesUploaded, 0u);
  EXPECT_EQ(again.totalFiles, 51u);

  // The connection is lost between two folders of one run.
  runs_.plan.backupFolderPlansByUUID["FOLDER2"] = runs_.plan.backupFolderPlansByUUID["FOLDER"];
  runs_.plan.backupFolderPlansByUUID["FOLDER2"].backupFolderUUID = "FOLDER2";
  std::ifstream old;
  runs_.recordWasCreated = [&](const BackupRecord&) {
    if (old.is_open()) return;
    old.open(at("source/a/0"));  // otherwise the next mount might have the same number
    TestShare::takeAway(mounted_->mountPoint());
  };
  std::ofstream(at("source/new")) << "in both";
  expectClean(runs_.run());
  EXPECT_TRUE(old.is_open());
  old.close();

  // The set is elsewhere now, and only the files are out of reach.
  fs::copy(at("location"), runs_.source() + "/../location", fs::copy_options::recursive);
  runs_.storageLocation.path = "ROOT:" + fs::canonical(runs_.source() + "/../location").string();
  share_.isDown = true;
  TestShare::takeAway(mounted_->mountPoint());
  const size_t records = runs_.records().size();
  const Activity without = runs_.run();
  EXPECT_GT(without.errorCount, 0u);
  EXPECT_EQ(runs_.records().size(), records);
  EXPECT_EQ(runs_.run(RunRequest::kRetentionOnly).errorCount, 0u);

  // A run that is under way stops at this error.
  for (const char* folder : {"/", "/source"}) {
    fs::create_directories(mounted_->mountPoint());
    ShareSource source(mounted_, folder);
    EXPECT_EQ(source.statusOf("/").error().code(), -55);
    EXPECT_EQ(source.openDirectory("/").error().code(), -55);
  }
}

}  // namespace
}  // namespace kiv
