// Folders that are read from a snapshot of their volume.
#include <gmock/gmock.h>

#include <fstream>

#include "TestRuns.h"
#include "kivagent/source/SnapshotSource.h"
#include "kivagent/source/TestBtrfs.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

class Snapshots : public testing::Test {
 protected:
  void SetUp() override {
    if (!disk_.isPossible) GTEST_SKIP() << TestBtrfs::kImpossible;
    runs_.plan.useAPFSSnapshots = true;
    // The second folder is there so that something happens between the snapshot and the first look at the files.
    for (const char* uuid : {"FOLDER", "FOLDER2"})
      runs_.plan.backupFolderPlansByUUID[uuid] = {
          .backupFolderUUID = uuid, .blobStorageClass = "STANDARD", .localPath = disk_.mountPoint};
  }
  void write(const std::string& name, std::string_view text) const { std::ofstream(at(name)) << text; }
  std::string at(const std::string& name) const { return disk_.mountPoint + "/" + name; }
  bool snapshotExists() const { return fs::exists(at("com_pellworth_kivagent_snapshots")); }
  void copyTree() const {
    fs::remove_all(runs_.source());
    ASSERT_TRUE(succeeds({"cp", "-a", disk_.mountPoint, runs_.source()}));
  }
  void expectClean(const Activity& activity) const {
    EXPECT_EQ(activity.errorCount, 0u);
    for (const ActivityError& error : runs_.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
    EXPECT_FALSE(snapshotExists());
  }

  const TestBtrfs disk_;  // before there are threads
  TestRuns runs_;
};

TEST_F(Snapshots, AreReadWhileFilesChange) {
  fs::create_directories(at("folder/mounted"));
  for (const char* name : {"changed", "deleted", "folder/moved"}) write(name, name);
  ASSERT_TRUE(succeeds({"btrfs", "subvolume", "create", at("folder/subvolume")}));
  fs::create_directory(at("folder/subvolume/inner"));
  write("folder/subvolume/inner/file", "of another subvolume");
  const std::string other = runs_.source() + "/../other";
  fs::create_directory(other);
  ASSERT_EQ(::mount(other.c_str(), at("folder/mounted").c_str(), nullptr, MS_BIND, nullptr), 0);
  write("folder/mounted/file", "of another volume");
  copyTree();

  bool hasChanged = false;
  runs_.moment = [&] {
    if (hasChanged || !snapshotExists()) return;
    hasChanged = true;
    write("changed", "other content");
    write("new", "");
    fs::remove(at("deleted"));
    fs::rename(at("folder/moved"), at("moved"));
  };
  expectClean(runs_.run());
  EXPECT_TRUE(hasChanged);
  EXPECT_EQ(runs_.check(), "");

  expectClean(runs_.run());
  copyTree();
  EXPECT_EQ(runs_.check(), "");

  // Files that are so young are read again. Both folders may have stored one, and then they agree on one copy.
  expectClean(runs_.run());

  // The next snapshot has other numbers, but nothing has changed.
  const auto records = runs_.records();
  expectClean(runs_.run());
  EXPECT_EQ(runs_.records(), records);
  ::umount2(at("folder/mounted").c_str(), MNT_DETACH);
}

TEST_F(Snapshots, AreGoneWhenThePostflightScriptRuns) {
  runs_.plan.postflightScript = "/usr/bin/true";
  const Activity activity = runs_.run();
  expectClean(activity);
  const Bytes log = contentsOfFile(activity.activityLogPath.value()).value();
  const size_t removed = textOf(log).find("Removed btrfs snapshot for " + disk_.mountPoint);
  EXPECT_LT(removed, textOf(log).find("Executing script"));
}

TEST_F(Snapshots, AreNotAskedForWhatTheyLack) {
  fs::create_directories(at("folder/inner"));
  ASSERT_TRUE(succeeds({"btrfs", "subvolume", "create", at("folder/subvolume")}));
  fs::create_directory(at("folder/subvolume/inner"));
  fs::create_directory_symlink(at("folder"), at("link"));
  fs::create_directory_symlink("folder/subvolume", at("out"));
  const auto snapshot =
      APFSSnapshot::create({.mountPoint = disk_.mountPoint, .isLocallyAttachedDisk = true}, "disk_1").value();
  for (const auto& [folder, isFrozen] : std::map<std::string, bool>{{"", true},
                                                                    {"folder/inner", true},
                                                                    {"link/inner", true},
                                                                    {"folder/subvolume", false},
                                                                    {"folder/subvolume/inner", false},
                                                                    {"out/inner", false}}) {
    const auto source = SnapshotSource::open(disk_.mountPoint + "/" + folder, snapshot);
    write(folder + "/new", "");
    const auto names = source->openDirectory("/").value()->names().value();
    EXPECT_EQ(std::ranges::count(names, "new") == 0, isFrozen) << folder;
  }
}

}  // namespace
}  // namespace kiv
