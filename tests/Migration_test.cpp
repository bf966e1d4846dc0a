// Runs that take over a backup set of an earlier version, as tests/earliersets.py writes it.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/wait.h>

#include <fstream>

#include "TestRuns.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "core/crypto/Cryptors.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Hears of what is read, and may refuse it.
class RefusingItemFS final : public WatchedItemFS {
 public:
  using Ask = std::function<Result<>(const std::string& path)>;
  RefusingItemFS(std::unique_ptr<ItemFS> itemFS, Ask ask)
      : WatchedItemFS(std::move(itemFS), [] {}), ask_(std::move(ask)) {}

  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refresh, DataTransferDelegate* dtd,
                                     OpDelegate* op) override {
    TRY(ask_(path));
    return WatchedItemFS::contentsOfFileAtPath(path, refresh, dtd, op);
  }
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* op) override {
    TRY(ask_(path));
    return WatchedItemFS::readContentsOfRange(range, path, buffer, dtd, op);
  }

 private:
  const Ask ask_;
};

class Migration : public testing::Test {
 protected:
  Migration() {
    write("small", "small");
    write("directory/large", std::string(300'000, 'x'));
    fs::create_symlink("small", runs_.source() + "/link");
  }

  void write(const std::string& name, std::string_view text) const {
    const fs::path path = fs::path(runs_.source()) / name;
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
  }
  // Adds a backup of the source.
  Json backUp(const std::string& version, const std::string& options) {
    const std::string line = fmt::format("/usr/bin/python3 '{}/earliersets.py' {} '{}' '{}' --uuid {} {}",
                                         fs::path(__FILE__).parent_path().string(), version, location(), runs_.source(),
                                         runs_.plan.planUUID, options);
    Task task("/bin/sh", {"-c", line});
    EXPECT_TRUE(task.execute());
    EXPECT_EQ(task.exitCode(), 0) << textOf(task.stderrData());
    return json::parse(task.stdoutData()).value_or(Json());
  }
  // The same with version 5. The plan has taken the set over, but nothing is migrated yet.
  void backUpWithVersion5(const std::string& options = {}) {
    const Json made = backUp("kiv5", "--password p --migrated whole " + options);
    fs::remove_all(runs_.setDirectory() + "/backupfolders");
    fs::remove(runs_.setDirectory() + "/backupfolders.json");
    bucket_ = made["buckets"][0]["bucketUUID"];
    runs_.plan.backupFolderPlansByUUID = {
        {bucket_, {.backupFolderUUID = bucket_, .blobStorageClass = "STANDARD", .localPath = runs_.source()}}};
    for (const Json& commit : made["buckets"][0]["commits"])
      commits_[commit["creationDate"]] = commit["treeBlobKey"]["sha1"];
  }

  std::string location() const { return fs::path(runs_.setDirectory()).parent_path(); }
  std::vector<BackupRecord> records() const {
    const StorageLocationFS slfs(
        {.itemFS = std::make_unique<LocalItemFS>("/", location(), "/temp"), .pathPrefix = location()});
    std::unique_ptr<Decryptor> decryptor;
    if (const auto file = contentsOfFile(runs_.setDirectory() + "/encryptedkeyset.dat"))
      decryptor = cryptorsFor(KeySet::openWithPassword(*file, "p")).value().second;
    const BackupRecordReader reader(slfs, runs_.plan.planUUID, decryptor.get());
    std::vector<BackupRecord> records;
    const auto folders = reader.backupFolderUUIDs(nullptr).value();
    for (const std::string& folder : folders) {
      const auto paths = reader.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder, nullptr).value();
      for (const std::string& path : paths)
        records.push_back(reader.backupRecordWithRelativePath(path, true, nullptr).value());
    }
    return records;
  }
  // Seconds since 1970, and the name of the tree.
  using Commits = std::map<int64_t, std::string>;
  Commits pointers() const {
    Commits pointers;
    for (const BackupRecord& record : records())
      if (const auto sha1 = json::text(record.kiv5TreeBlobKey, "sha1"))
        pointers[wholeSecondsSince1970(*record.creationDate)] = *sha1;
    return pointers;
  }
  void expectCleanRun(RunRequest::Mode mode = RunRequest::kBackup) {
    runs_.errors.clear();
    const Activity activity = runs_.run(mode);
    EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
    for (const ActivityError& error : runs_.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
  }
  std::vector<fs::path> treePacks() const {
    std::vector<fs::path> packs;
    for (const auto& entry : fs::directory_iterator(fmt::format("{}/packsets/{}-trees", runs_.setDirectory(), bucket_)))
      if (entry.path().extension() == ".pack") packs.push_back(entry);
    return packs;
  }
  bool isMigrated() const { return fs::exists(runs_.setDirectory() + "/backupfolders.json"); }

  TestRuns runs_{"p"};
  std::string bucket_;
  Commits commits_;
};

TEST_F(Migration, GivesEachCommitARecord) {
  backUpWithVersion5("--backups 3 --failed /x denied");
  write("small", "changed");
  backUpWithVersion5("--incomplete --stray");
  runs_.run();
  EXPECT_EQ(pointers(), commits_);
  EXPECT_THAT(commits_, SizeIs(4));
  for (const BackupRecord& record : records()) {
    EXPECT_EQ(record.localPath, runs_.source());
    if (record.kiv5TreeBlobKey.is_null()) continue;
    EXPECT_EQ(record.backupFolderUUID, bucket_);
    EXPECT_TRUE(record.kiv5BucketXML && record.copiedFromCommit);
    EXPECT_EQ(record.errorCount(), record.isComplete ? 1 : 0);
  }
}

TEST_F(Migration, EndsAChainOnlyWhereItIsBroken) {
  backUpWithVersion5("--backups 3");
  backUpWithVersion5("--backups 2 --lost");
  commits_.clear();
  backUpWithVersion5("--backups 2");

  // The line breaks after some commits, and the next run goes on.
  const auto open = runs_.registry.provider("folder")->open;
  runs_.registry.add("folder", [&](ItemFSRequest& request) {
    auto opened = open(request);
    if (opened)
      opened->itemFS = std::make_unique<RefusingItemFS>(std::move(opened->itemFS), [&](const std::string& path) {
        if (!path.ends_with(".pack") || runs_.records().empty()) return Result<>();
        return Result<>(fail(kURLErrorDomain, -1005, "the network connection was lost"));
      });
    return opened;
  });
  EXPECT_GT(runs_.run().errorCount, 0u);
  EXPECT_FALSE(isMigrated());
  EXPECT_THAT(records(), SizeIs(1));
  runs_.registry.add("folder", open);
  runs_.run();
  EXPECT_TRUE(isMigrated());
  EXPECT_EQ(pointers(), commits_);
}

TEST_F(Migration, LeavesOutDamage) {
  backUpWithVersion5();
  const fs::path pack = treePacks().at(0);
  commits_.clear();
  backUpWithVersion5("--backups 2");
  fs::resize_file(pack, fs::file_size(pack) - 10);  // its end is a commit
  runs_.run();
  EXPECT_TRUE(isMigrated());
  EXPECT_EQ(pointers(), commits_);
}

// Directories and files come from the old data. Only what has changed is stored.
TEST_F(Migration, StoresNothingAgain) {
  for (const char* options : {"", "--keys 2 --packed 1000 --tree 19", "--keys 1 --objects objects2/1 --packed 0",
                              "--keys 0 --compression 1 --packed 0 --piece 100000"}) {
    SCOPED_TRACE(options);
    fs::remove_all(runs_.setDirectory());
    fs::remove_all(CachedFile::cacheDirForStorageLocationDbId(*runs_.storageLocation.dbId, runs_.plan.planUUID));
    runs_.plan.backupSetIsInitialized = false;
    backUpWithVersion5(options);
    expectCleanRun();
    EXPECT_FALSE(fs::exists(runs_.setDirectory() + "/blobpacks"));
    EXPECT_FALSE(fs::exists(runs_.setDirectory() + "/standardobjects"));
    const auto after = runs_.records();
    EXPECT_THAT(after, SizeIs(3));  // as it was, whole, and with the plan
    expectCleanRun();
    EXPECT_EQ(runs_.records(), after);
    if (fs::exists(runs_.setDirectory() + "/encryptionv3.dat")) EXPECT_EQ(runs_.check("p"), "");
    expectCleanRun(RunRequest::kValidate);
    EXPECT_EQ(runs_.records(), after);
    if (HasFailure()) return;
  }
}

TEST_F(Migration, CleansNothingUpBefore) {
  backUpWithVersion5();
  EXPECT_EQ(runs_.run(RunRequest::kCleanupOnly).errorCount, 1u);
  EXPECT_THAT(runs_.errors.at(0).errorMessage.value_or(""), HasSubstr("data of an earlier version"));
  EXPECT_THAT(records(), IsEmpty());
}

TEST_F(Migration, GoesOnAfterKills) {
  backUpWithVersion5("--backups 5");
  constexpr int kDied = 42;
  for (int kill = 0; kill < 20; ++kill) {
    const pid_t child = ::fork();
    if (child == 0) {
      runs_.moment = [&, moment = std::make_shared<std::atomic<int>>()] {
        if ((*moment)++ == kill % 7) ::_exit(kDied);
      };
      const auto runner = runs_.makeRun();
      runner->start();
      runs_.waitForEnd();
      ::_exit(0);
    }
    int status = 0;
    EXPECT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status));
  }
  expectCleanRun();
  EXPECT_EQ(pointers(), commits_);
}

}  // namespace
}  // namespace kiv
