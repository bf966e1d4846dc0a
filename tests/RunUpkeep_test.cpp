// What runs do for their backup set and its index besides backing up.
#include <gmock/gmock.h>

#include <fstream>
#include <set>

#include "TestRuns.h"
#include "backupset/read/CachedFile.h"
#include "core/crypto/Random.h"
#include "kivagent/source/LocalSource.h"
#include "storage/MemoryItemFS.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::SizeIs;

class RunUpkeep : public testing::Test {
 protected:
  void write(const std::string& name) { std::ofstream(runs_.source() + "/" + name) << "contents of " << name; }
  std::string indexDirectory() const {
    return CachedFile::cacheDirForStorageLocationDbId(*runs_.storageLocation.dbId, runs_.plan.planUUID);
  }
  PlanLasts lasts() const { return PlanLastsStore(kTestRoot.directory).load(*runs_.plan.planDbId).value(); }
  void expectCleanRun(RunRequest::Mode mode = RunRequest::kBackup) {
    const Activity activity = runs_.run(mode);
    EXPECT_EQ(activity.errorCount, 0u);
    EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
    for (const ActivityError& error : runs_.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
    EXPECT_EQ(runs_.check(), "");
  }
  void letAYearPass() const {
    EXPECT_TRUE(PlanLastsStore(kTestRoot.directory).change(*runs_.plan.planDbId, [](PlanLasts& lasts) {
      lasts.lastSessionStartDate = lasts.lastRetentionDate = now() - std::chrono::days(400);
    }));
  }
  // Deletes the oldest record, as a client may at any time.
  void deleteOldestRecord() const {
    const std::string record = std::ranges::min(runs_.records());
    fs::remove(record);
    const auto index = BackupSetDB::open(indexDirectory(), "folder").value();
    EXPECT_TRUE(
        index->deleteBackupRecordWithRelativePath(record.substr(record.find("/" + runs_.plan.planUUID))).has_value());
  }
  TestRuns runs_;
};

TEST_F(RunUpkeep, RebuildsTheIndex) {
  write("a");
  expectCleanRun();
  EXPECT_EQ(lasts().lastDBRebuildReason, "firstBackupOfPlan");
  EXPECT_EQ(lasts().lastCompleteSnapshotTotalFiles, 1u);
  EXPECT_EQ(lasts().lastRetentionOutcome, "keepAll");

  const auto records = runs_.records();
  fs::remove_all(indexDirectory());
  expectCleanRun();
  EXPECT_EQ(lasts().lastDBRebuildReason, "notLoaded");
  EXPECT_FALSE(lasts().lastDBRebuildDBFileExisted);
  EXPECT_EQ(runs_.records(), records);  // the new index knows them

  expectCleanRun(RunRequest::kValidate);
  EXPECT_EQ(lasts().lastDBRebuildReason, "backUpAndValidate");
  EXPECT_EQ(lasts().pendingDBRebuildReason, std::nullopt);
  EXPECT_EQ(lasts().dbRebuildCount, 3u);
  expectCleanRun(RunRequest::kCleanupOnly);
  EXPECT_EQ(lasts().dbRebuildCount, 3u);
}

// An index from an earlier day doesn't know what newer records need, which clean-up must not remove.
TEST_F(RunUpkeep, CompletesAnOldIndex) {
  write("a");
  expectCleanRun();
  const std::string copy = runs_.source() + "/../index";
  fs::copy(indexDirectory(), copy, fs::copy_options::recursive);
  write("b");
  expectCleanRun();
  fs::remove_all(indexDirectory());
  fs::copy(copy, indexDirectory(), fs::copy_options::recursive);
  expectCleanRun(RunRequest::kCleanupOnly);
  expectCleanRun();
  EXPECT_THAT(runs_.records(), SizeIs(2));
}

// A restored disk has neither the newest records nor what they need, whatever this computer remembers.
TEST_F(RunUpkeep, NoticesThatTheLocationIsAnOlderCopy) {
  const std::string copy = runs_.source() + "/../copy";
  write("a");
  expectCleanRun();
  fs::copy(runs_.setDirectory(), copy, fs::copy_options::recursive);
  write("b");
  expectCleanRun();
  fs::remove_all(runs_.setDirectory());
  fs::copy(copy, runs_.setDirectory(), fs::copy_options::recursive);
  expectCleanRun();
  write("c");
  expectCleanRun();
}

TEST_F(RunUpkeep, MendsDirectoriesThatAreLost) {
  fs::create_directory(runs_.source() + "/directory");
  write("directory/a");
  expectCleanRun();
  for (const bool isThere : {false, true}) {
    const auto record = runs_.records().at(0);
    for (const auto& entry : fs::recursive_directory_iterator(runs_.setDirectory() + "/treepacks")) {
      if (!entry.is_regular_file()) continue;
      if (isThere)
        fs::resize_file(entry, 10);
      else
        fs::remove(entry);
    }
    EXPECT_EQ(runs_.run().errorCount, 0u);
    fs::remove(record);  // nothing can mend this one
    EXPECT_EQ(runs_.check(), "");
    expectCleanRun();
    EXPECT_THAT(runs_.records(), SizeIs(1));
  }
}

TEST_F(RunUpkeep, ThinsNothingWhenTheClockMayBeAhead) {
  expectCleanRun();
  letAYearPass();
  runs_.plan.retainAll = false;
  for (const char* outcome : {"keepAll", "applied"}) {  // the first is still that of the run before
    expectCleanRun();
    EXPECT_EQ(lasts().lastRetentionOutcome, outcome);
  }
}

TEST_F(RunUpkeep, ReplacesARecordThatAClientDeletesMeanwhile) {
  write("a");
  expectCleanRun();
  runs_.openSource = [&](const std::string& path) {
    deleteOldestRecord();
    return std::make_unique<LocalSource>(path);
  };
  expectCleanRun();
  EXPECT_THAT(runs_.records(), SizeIs(1));
}

TEST_F(RunUpkeep, TouchesNoSetThatLacksItsFixedFiles) {
  fs::create_directories(runs_.setDirectory() + "/treepacks");
  const Activity activity = runs_.run();
  EXPECT_EQ(activity.errorCount, 1u);
  ASSERT_THAT(runs_.errors, SizeIs(1));
  EXPECT_THAT(runs_.errors[0].errorMessage.value_or(""), testing::HasSubstr("backupconfig.json"));
  EXPECT_TRUE(fs::is_empty(runs_.setDirectory() + "/treepacks"));
  EXPECT_EQ(std::distance(fs::directory_iterator(runs_.setDirectory()), {}), 1);
}

TEST_F(RunUpkeep, PutsTheFixedFilesInOrder) {
  write("a");
  expectCleanRun();
  const std::string path = runs_.setDirectory() + "/backupconfig.json";
  Json config = json::parse(contentsOfFile(path).value()).value();
  const Json expected = config;
  config["computerName"] = "an earlier name";
  std::ofstream(path) << json::write(config);
  const std::string temp = runs_.setDirectory() + "/temp/";
  for (const std::string& name : {stringWithRandomUUID(), std::string("somebody's")})
    std::ofstream(temp + name) << "data";
  expectCleanRun();
  EXPECT_EQ(json::parse(contentsOfFile(path).value()).value(), expected);
  EXPECT_EQ(contentsOfDirectory(temp).value(), std::vector<std::string>{"somebody's"});
}

// Without its keys, nobody can read a set.
TEST(RunUpkeepOfKeys, KeepsThemInTwoFiles) {
  TestRuns runs("secret"), other("other");
  for (TestRuns* each : {&runs, &other}) {
    std::ofstream(each->source() + "/file") << "contents";
    EXPECT_EQ(each->run().errorCount, 0u);
  }
  const std::string file = runs.setDirectory() + "/encryptedkeyset.dat";
  const std::string copies = runs.setDirectory() + "/keyset_history";
  const Bytes keys = contentsOfFile(file).value();
  const auto damage = [](const std::string& path) { std::ofstream(path) << "damaged"; };
  const std::pair<const char*, std::function<void()>> kHarms[] = {
      {"damaged file", [&] { damage(file); }},
      {"lost file", [&] { fs::remove(file); }},
      {"damaged copies",
       [&] {
         for (const auto& copy : fs::directory_iterator(copies)) damage(copy.path());
       }},
      {"lost copies", [&] { fs::remove_all(copies); }}};
  for (const auto& [harm, happens] : kHarms) {
    happens();
    EXPECT_EQ(runs.run().errorCount, 0u) << harm;
    EXPECT_EQ(contentsOfFile(file), keys) << harm;
    EXPECT_TRUE(std::ranges::any_of(fs::directory_iterator(copies), [&](const auto& copy) {
      return contentsOfFile(copy.path()).value() == keys;
    })) << harm;
  }
  EXPECT_EQ(runs.check("secret"), "");

  // Another set lies in the same place now, and has no copy of its keys.
  EXPECT_TRUE(CachedFile::removeCacheDirForStorageLocationDbId(*runs.storageLocation.dbId, runs.plan.planUUID));
  for (const char* name : {"encryptedkeyset.dat", "backupfolders"}) {
    fs::remove_all(runs.setDirectory() + "/" + name);
    fs::copy(other.setDirectory() + "/" + name, runs.setDirectory() + "/" + name, fs::copy_options::recursive);
  }
  ASSERT_NE(runs.run().errorCount, 0u);
  EXPECT_THAT(runs.errors.back().errorMessage.value_or(""), testing::HasSubstr("from another backup set"));
  EXPECT_EQ(contentsOfFile(file), contentsOfFile(other.setDirectory() + "/encryptedkeyset.dat").value());
}

TEST_F(RunUpkeep, DoesWithoutDamagedRecords) {
  for (int i = 0; i < 3'000; ++i) write(std::to_string(i));
  const auto runner = runs_.makeRun(RunRequest::kBackup, std::chrono::milliseconds(20));
  runs_.recordWasCreated = [&](const BackupRecord& record) {
    if (!record.isComplete) runner->stop("enough");
  };
  runner->start();
  runs_.waitForEnd();
  runs_.recordWasCreated = nullptr;
  const auto damageRecord = [&] {
    ASSERT_THAT(runs_.records(), SizeIs(1));
    fs::resize_file(runs_.records()[0], 10);
    fs::remove_all(indexDirectory() + "/files");
  };
  damageRecord();
  expectCleanRun();  // the incomplete one is gone

  damageRecord();
  EXPECT_EQ(runs_.run().errorCount, 0u);
  EXPECT_THAT(runs_.records(), SizeIs(2));

  // A new index does without the damaged record as well, and so does retention.
  fs::remove_all(indexDirectory());
  runs_.plan.retainAll = false;
  write("new");
  EXPECT_EQ(runs_.run().errorCount, 0u);
  EXPECT_TRUE(lasts().lastDBRebuildSucceeded);
  EXPECT_EQ(lasts().lastRetentionOutcome, "applied");
}

// Reports once that everything has changed, whenever a test sets `changed`.
struct ToldEvents final : FileSystemEvents {
  explicit ToldEvents(std::atomic<bool>& changed) : changed(changed) {}
  FileSystemChanges read() override {
    return changed.exchange(false) ? FileSystemChanges{.subtrees = {"/"}} : FileSystemChanges();
  }
  FileSystemChanges openFiles() override { return {}; }
  bool waitForEvents(std::stop_token stop) override {
    while (!stop.stop_requested()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return false;
  }
  std::atomic<bool>& changed;
};

// When the newest record has vanished, no record has what changed before it.
TEST_F(RunUpkeep, ReadsAgainWhatOnlyAVanishedRecordHad) {
  for (const auto mode : {RunRequest::kCleanupOnly, RunRequest::kRetentionOnly}) {
    std::atomic<bool> changed = false;
    TestRuns runs({}, std::make_unique<ToldEvents>(changed));
    for (const char* name : {"a", "b"}) {
      std::ofstream(runs.source() + "/" + name) << name;
      changed = true;
      EXPECT_EQ(runs.run().errorCount, 0u);
    }
    fs::remove(std::ranges::max(runs.records()));
    EXPECT_EQ(runs.run(mode).errorCount, 0u);
    EXPECT_EQ(runs.run().errorCount, 0u);
    EXPECT_EQ(runs.check(), "");
  }
}

// The agent was killed while it deleted records, and may even have lost its index.
TEST_F(RunUpkeep, DeletesNoHistoryForTheDataOfDeletedRecords) {
  for (const bool indexIsLost : {false, true}) {
    TestRuns runs;
    for (int i = 0; i < 7; ++i) {
      ASSERT_TRUE(writeAtomically(runs.source() + "/file", dataWithRandomBytesOfLength(100'000), 0600));
      EXPECT_EQ(runs.run().errorCount, 0u);
    }
    auto records = runs.records();
    std::ranges::sort(records);
    for (int i = 0; i < 3; ++i) fs::remove(records[i]);
    if (indexIsLost)
      fs::remove_all(CachedFile::cacheDirForStorageLocationDbId(*runs.storageLocation.dbId, runs.plan.planUUID));
    runs.plan.budgetGB = 0.00045;
    for (int i = 0; i < 2; ++i) EXPECT_EQ(runs.run().errorCount, 0u);
    for (int i = 3; i < 7; ++i) EXPECT_TRUE(fs::exists(records[i])) << i;
    EXPECT_EQ(runs.check(), "");
  }
}

// A storage location that can lock files. It lasts for one run.
class LockingItemFS final : public MemoryItemFS {
 public:
  explicit LockingItemFS(std::set<std::string>& locked) : locked_(locked) {}
  Result<> lockFileAtPath(const std::string& path, Date until, OpDelegate*) override {
    EXPECT_GT(until, now() + std::chrono::days(36));
    const std::lock_guard lock(mutex);
    EXPECT_TRUE(files.contains(path)) << path;
    locked_.insert(lastPathComponent(path));
    return {};
  }

 private:
  std::set<std::string>& locked_;
};

TEST_F(RunUpkeep, ExtendsLocksAndAppliesRetention) {
  std::set<std::string> locked;
  runs_.registry.add("locking", [&](ItemFSRequest&) -> Result<OpenedItemFS> {
    return OpenedItemFS{.itemFS = std::make_unique<LockingItemFS>(locked)};
  });
  runs_.storageLocation.providerType = "locking";
  runs_.plan.objectLockDays = 30;
  runs_.plan.objectLockUpdateIntervalDays = 7;
  runs_.plan.retainAll = false;
  write("a");
  EXPECT_EQ(runs_.run().errorCount, 0u);
  for (const ActivityError& error : runs_.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
  EXPECT_THAT(locked, testing::IsSupersetOf({"backupconfig.json", "backupfolders.json", "backupfolder.json"}));
  EXPECT_THAT(locked, testing::Contains(testing::EndsWith(".backuprecord")));
  EXPECT_EQ(lasts().lastRetentionOutcome, "applied");
}

// A storage location that is full until something is removed.
class FullItemFS final : public WatchedItemFS {
 public:
  FullItemFS(std::unique_ptr<ItemFS> itemFS, std::atomic<bool>& isFull)
      : WatchedItemFS(std::move(itemFS), [] {}), isFull_(isFull) {}
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* op) override {
    if (isFull_ && path.ends_with("/backupplan.json")) return fail(posixError(ENOSPC, path));
    return WatchedItemFS::createFile(contents, path, storageClass, lockUntil, dtd, op);
  }
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versions,
                            OpDelegate* op) override {
    if (path.contains("packs/")) isFull_ = false;
    return WatchedItemFS::removeFileAtPath(path, versions, op);
  }
  Result<uint64_t> freeBytesAtPath(const std::string&) override { return isFull_ ? 1'000 : 1'000'000'000'000; }
  static void use(TestRuns& runs, std::atomic<bool>& isFull) {
    runs.registry.add("full", [&](ItemFSRequest& request) {
      auto opened = runs.registry.provider("folder")->open(request);
      if (opened) opened->itemFS = std::make_unique<FullItemFS>(std::move(opened->itemFS), isFull);
      return opened;
    });
    runs.storageLocation.providerType = "full";
  }

 private:
  std::atomic<bool>& isFull_;
};

TEST_F(RunUpkeep, MakesRoomAtAFullLocation) {
  std::atomic<bool> isFull = false;
  FullItemFS::use(runs_, isFull);
  write("a");
  expectCleanRun();
  fs::remove(runs_.source() + "/a");
  write("b");
  expectCleanRun();
  deleteOldestRecord();
  EXPECT_TRUE(PlanLastsStore(kTestRoot.directory).change(*runs_.plan.planDbId, [](PlanLasts& lasts) {
    lasts.lastOtherAgentDate = now();  // a backup matters more than what that one may have left
  }));
  isFull = true;
  write("c");
  runs_.plan.name = "New";  // its copy in the backup set can't be written yet
  EXPECT_EQ(runs_.run().errorCount, 1u);
  EXPECT_FALSE(isFull);
  runs_.errors.clear();
  expectCleanRun();

  letAYearPass();  // or the clock is ahead
  runs_.plan.retainAll = false;
  isFull = true;
  const auto log = contentsOfFile(runs_.run().activityLogPath.value_or(""));
  EXPECT_THAT(std::string(textOf(*log)),
              testing::AllOf(testing::HasSubstr("Making room"), testing::Not(testing::HasSubstr("Thinning"))));
}

// Something of the first of two backups is lost. All else that it needs must stay.
TEST_F(RunUpkeep, AFullLocationWaitsForLostFilesUntilTheyAreGivenUp) {
  for (const std::string file : {"backuprecords/", "treepacks/"})
    for (const bool isMissing : {true, false}) {
      SCOPED_TRACE(file + (isMissing ? " missing" : " damaged"));
      std::atomic<bool> isFull = false;
      TestRuns runs;
      FullItemFS::use(runs, isFull);
      std::string lost;
      for (const std::string name : {"a", "b"}) {
        fs::create_directory(runs.source() + "/" + name);
        std::ofstream(runs.source() + "/" + name + "/file") << name;
        EXPECT_EQ(runs.run().errorCount, 0u);
        for (const auto& entry : fs::recursive_directory_iterator(runs.setDirectory()))
          if (lost.empty() && entry.is_regular_file() && entry.path().string().contains(file)) lost = entry.path();
      }
      if (isMissing)
        fs::remove(lost);
      else
        fs::resize_file(lost, 10);
      const std::string unneeded = runs.setDirectory() + "/blobpacks/00/unneeded.pack";
      fs::create_directories(fs::path(unneeded).parent_path());
      std::ofstream(unneeded) << "unneeded";
      for (const auto& entry : fs::recursive_directory_iterator(runs.setDirectory()))
        fs::last_write_time(entry, fs::file_time_type::clock::now() - std::chrono::days(2));
      runs.run(RunRequest::kValidate);
      const std::string problems = runs.check();

      isFull = true;
      runs.errors.clear();
      EXPECT_GE(runs.run().errorCount, 2u);
      const std::string advice = runs.errors.at(runs.errors.size() - 2).errorMessage.value_or("");
      EXPECT_THAT(advice, testing::HasSubstr(fs::path(lost).filename().string()));
      EXPECT_THAT(advice, testing::HasSubstr("giveUpLostFiles"));
      EXPECT_TRUE(fs::exists(unneeded));
      const auto cacheDir = CachedFile::cacheDirForStorageLocationDbId(*runs.storageLocation.dbId, runs.plan.planUUID);
      EXPECT_TRUE(BackupSetDB::open(cacheDir, "folder").value()->giveUpLostFiles().has_value());
      runs.errors.clear();
      runs.run(RunRequest::kValidate);  // with a new index
      for (const ActivityError& error : runs.errors)
        EXPECT_THAT(error.errorMessage.value_or(""), testing::Not(testing::HasSubstr("free"))) << "of space";
      EXPECT_FALSE(fs::exists(unneeded));
      EXPECT_EQ(std::ranges::count(runs.check(), '\n'), std::ranges::count(problems, '\n'));
    }
}

TEST_F(RunUpkeep, KeepsToItsBudget) {
  const auto change = [&] {
    ASSERT_TRUE(writeAtomically(runs_.source() + "/file", dataWithRandomBytesOfLength(100'000), 0600));
  };
  for (int i = 0; i < 3; ++i) {
    change();
    expectCleanRun();
  }
  runs_.plan.budgetGB = 1e-9;
  EXPECT_EQ(runs_.run(RunRequest::kCleanupOnly).errorCount, 0u);
  EXPECT_THAT(runs_.records(), SizeIs(3)) << "a clean-up deletes no history";
  change();
  expectCleanRun();
  EXPECT_THAT(runs_.records(), SizeIs(4)) << "nor does a budget that can't be reached";
  runs_.plan.budgetGB = 0.00015;
  change();
  expectCleanRun();
  EXPECT_THAT(runs_.records(), SizeIs(1));

  runs_.plan.budgetGB.reset();
  runs_.plan.budgetDollars = 1;
  EXPECT_EQ(runs_.run().errorCount, 1u) << "prices are known of S3 only";
}

TEST_F(RunUpkeep, ReloadsTheIndexWhenAsked) {
  write("a");
  ::setenv("CHECK_BACKUP_SET_DB", "1", 1);
  expectCleanRun();
  ::unsetenv("CHECK_BACKUP_SET_DB");
  const auto records = runs_.records();
  expectCleanRun();
  EXPECT_EQ(runs_.records(), records);
}

// Its address can still be reached, as while its programs start again.
TEST_F(RunUpkeep, StaysDueWhileTheServerIsInTrouble) {
  runs_.registry.add(
      "busy", [](ItemFSRequest&) -> Result<OpenedItemFS> { return fail("GoogleDriveErrorDomain", 503, "busy"); });
  runs_.storageLocation.providerType = "busy";
  EXPECT_EQ(runs_.run().errorCount, 1u);
  EXPECT_EQ(lasts().lastSessionEndDate, std::nullopt);
}

}  // namespace
}  // namespace kiv
