// Runs that take over a backup set of an earlier version, as tests/earliersets.py writes it.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/wait.h>

#include <fstream>

#include "TestRuns.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "core/base/KivAgentConstants.h"
#include "core/crypto/Cryptors.h"
#include "kivagent/activity/TestJobHost.h"
#include "kivagent/restore/RestoreJob.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Calls a function before each read. If that returns an error, the read fails with it.
class RefusingItemFS final : public WatchedItemFS {
 public:
  using Ask = std::function<Result<>(const std::string& path)>;
  // The function for the base class does nothing, since only reads matter here.
  RefusingItemFS(std::unique_ptr<ItemFS> itemFS, Ask ask)
      : WatchedItemFS(std::move(itemFS), [] {}), ask_(std::move(ask)) {}

  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refresh, DataTransferDelegate* dtd,
                                     OpDelegate* op) override {
    // Returns the error before the wrapped file system is asked. Only the two methods for reading
    // contents are refused, so operations such as listing a directory are not stopped by this
    // class.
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

// Has a plan with the password "p", a small source, and a set that the script writes into the
// plan's own directory. Tests let runs take that set over and then compare pointers(), read from
// the stored records, with commits_, noted when the backups were made.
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
    // A shell runs the line because the options are one text that must be split into words. The
    // quotes keep paths with spaces whole. The script is found beside this source file, and the
    // plan's UUID makes the set that of the plan.
    const std::string line = fmt::format("/usr/bin/python3 '{}/earliersets.py' {} '{}' '{}' --uuid {} {}",
                                         fs::path(__FILE__).parent_path().string(), version, location(), runs_.source(),
                                         runs_.plan.planUUID, options);
    Task task("/bin/sh", {"-c", line});
    EXPECT_TRUE(task.execute());
    EXPECT_EQ(task.exitCode(), 0) << textOf(task.stderrData());
    return json::parse(task.stdoutData()).value_or(Json());
  }
  // Adds a backup of version 5. The plan has taken the set over, but nothing is migrated yet.
  void backUpWithVersion5(const std::string& options = {}) {
    const Json made = backUp("kiv5", "--password p --migrated whole " + options);
    // The option makes a set that is already migrated. Without the folder descriptions it is one
    // that the next run still has to take over, and isMigrated() returns false.
    fs::remove_all(runs_.setDirectory() + "/backupfolders");
    fs::remove(runs_.setDirectory() + "/backupfolders.json");
    // The plan uses the bucket's UUID for its folder. New backups of the source thus continue the
    // folder that the migrated records belong to.
    bucket_ = made["buckets"][0]["bucketUUID"];
    runs_.plan.backupFolderPlansByUUID = {
        {bucket_, {.backupFolderUUID = bucket_, .blobStorageClass = "STANDARD", .localPath = runs_.source()}}};
    // Adds to the commits of earlier calls. A test that expects some of them to be lost has to
    // take them out of the map again.
    for (const Json& commit : made["buckets"][0]["commits"])
      commits_[commit["creationDate"]] = commit["treeBlobKey"]["sha1"];
  }

  std::string location() const { return fs::path(runs_.setDirectory()).parent_path(); }
  // Reads the records straight from the storage location, without the index of the runs. A mistake
  // in that index can't hide one here.
  std::vector<BackupRecord> records() const {
    const StorageLocationFS slfs(
        {.itemFS = std::make_unique<LocalItemFS>("/", location(), "/temp"), .pathPrefix = location()});
    std::unique_ptr<Decryptor> decryptor;
    // Without a key file the decryptor stays null, and the records are read without one.
    if (const auto file = contentsOfFile(runs_.setDirectory() + "/encryptedkeyset.dat"))
      decryptor = cryptorsFor(KeySet::openWithPassword(*file, "p")).value().second;
    const BackupRecordReader reader(slfs, runs_.plan.planUUID, decryptor.get());
    std::vector<BackupRecord> records;
    const auto folders = reader.backupFolderUUIDs(nullptr).value();
    for (const std::string& folder : folders) {
      const auto paths = reader.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder, nullptr).value();
      for (const std::string& path : paths)
        records.push_back(reader.backupRecordWithRelativePath(path, nullptr, BackupRecord::Errors::listed).value());
    }
    return records;
  }
  // The names of the commits' trees, by date in seconds since 1970.
  using Commits = std::map<int64_t, std::string>;
  // Leaves out records that name no tree of version 5. If the map equals commits_, no commit lacks
  // its record, none is left over, and each leads to the right tree. Records of the same second
  // share one entry.
  Commits pointers() const {
    Commits pointers;
    for (const BackupRecord& record : records())
      if (const auto sha1 = json::text(record.kiv5TreeBlobKey, "sha1"))
        pointers[wholeSecondsSince1970(*record.creationDate)] = *sha1;
    return pointers;
  }
  void expectCleanRun(RunRequest::Mode mode = RunRequest::kBackup) {
    // Forgets the errors of earlier runs, some of which are meant to fail, so that only those of
    // this run count.
    runs_.errors.clear();
    const Activity activity = runs_.run(mode);
    EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
    for (const ActivityError& error : runs_.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
  }
  // Needs the bucket of an earlier backUpWithVersion5(). The order is that of the directory and so
  // not fixed.
  std::vector<fs::path> treePacks() const {
    std::vector<fs::path> packs;
    for (const auto& entry : fs::directory_iterator(fmt::format("{}/packsets/{}-trees", runs_.setDirectory(), bucket_)))
      if (entry.path().extension() == ".pack") packs.push_back(entry);
    return packs;
  }
  std::string cacheDir() const {
    return CachedFile::cacheDirForStorageLocationDbId(*runs_.storageLocation.dbId, runs_.plan.planUUID);
  }
  // The set, the local index of it and the plan's note that it exists must go together. If one
  // stayed, the next run would find traces of a set that is gone. The source and commits_ are
  // kept.
  void startAnew() {
    fs::remove_all(runs_.setDirectory());
    fs::remove_all(cacheDir());
    runs_.plan.backupSetIsInitialized = false;
  }
  // Reads the count from the local database, so a run must have filled that before.
  uint64_t countOfUnreadableRecords() const {
    return BackupSetDB::open(cacheDir(), "folder").value()->countOfUnreadableBackupRecords().value();
  }
  // Runs a backup in a child process that ends at the given moment, counted from 0. _exit() skips
  // destructors and handlers, so nothing is tidied up, as after a real kill. A run with fewer
  // moments just comes to its end, and the caller isn't told which it was. The hook and other
  // changes in memory stay in the child. Only what it wrote to files remains for the next run.
  void killRunAtMoment(int end) {
    const pid_t child = ::fork();
    if (child == 0) {
      runs_.moment = [end, moment = std::make_shared<std::atomic<int>>()] {
        if ((*moment)++ == end) ::_exit(0);
      };
      runs_.run();
      ::_exit(0);
    }
    int status = 0;
    EXPECT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status));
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
  // The result is not examined here. What counts are the records that the run leaves.
  runs_.run();
  EXPECT_EQ(pointers(), commits_);
  // Three commits from the first call and the incomplete one from the second.
  EXPECT_THAT(commits_, SizeIs(4));
  for (const BackupRecord& record : records()) {
    EXPECT_EQ(record.localPath, runs_.source());
    // These are records that the run made for its own backup.
    if (record.kiv5TreeBlobKey.is_null()) continue;
    EXPECT_EQ(record.backupFolderUUID, bucket_);
    EXPECT_TRUE(record.kiv5BucketXML && record.copiedFromCommit);
    // The first three backups had a file that failed, and their records must keep this one error.
    // The incomplete backup was made without that option.
    EXPECT_EQ(record.errorCount(), record.isComplete ? 1 : 0);
  }
}

TEST_F(Migration, LosesOnlyBackupsThatAreGone) {
  backUpWithVersion5("--backups 3");
  // The script also reports the two commits that are lost. Going back to this copy of the map
  // leaves 3 + 2 commits to be expected.
  const Commits before = commits_;
  backUpWithVersion5("--backups 2 --lost");
  commits_ = before;
  backUpWithVersion5("--backups 2");

  // The connection breaks after some commits, and the next run goes on.
  const auto open = runs_.registry.provider("folder")->open;
  runs_.registry.add("folder", [&](ItemFSRequest& request) {
    auto opened = open(request);
    if (opened)
      opened->itemFS = std::make_unique<RefusingItemFS>(std::move(opened->itemFS), [&](const std::string& path) {
        // Reading works until the first record is stored. From then on each pack is refused, so
        // exactly one commit gets its record before the connection is lost.
        if (!path.ends_with(".pack") || runs_.records().empty()) return Result<>();
        return Result<>(fail(kURLErrorDomain, -1005, "the network connection was lost"));
      });
    return opened;
  });
  EXPECT_GT(runs_.run().errorCount, 0u);
  // An interrupted takeover must not be marked as done, or the next run would leave out the
  // remaining commits.
  EXPECT_FALSE(isMigrated());
  EXPECT_THAT(records(), SizeIs(1));
  runs_.registry.add("folder", open);
  runs_.run();
  EXPECT_TRUE(isMigrated());
  EXPECT_EQ(pointers(), commits_);
}

TEST_F(Migration, LeavesOutDamage) {
  backUpWithVersion5();
  // Must be taken now, while the packs of the first backup are the only ones.
  const fs::path pack = treePacks().at(0);
  // The first commit is the one that gets lost, so only those of the next two backups are
  // expected.
  commits_.clear();
  backUpWithVersion5("--backups 2");
  fs::resize_file(pack, fs::file_size(pack) - 10);  // the pack ends with a commit
  runs_.run();
  EXPECT_TRUE(isMigrated());
  EXPECT_EQ(pointers(), commits_);
}

// Copies of indexes on this computer may come from an installation of version 5.
TEST_F(Migration, TrustsNoOldCopyOfAnIndex) {
  backUpWithVersion5("--backups 3");
  expectCleanRun();
  // Takes back what the first run has added, so the set has to be taken over once more. The packs
  // of version 5 stay, and so do the copies of their indexes on this computer.
  for (const char* name : {"/backupfolders", "/backupfolders.json", "/treepacks"})
    fs::remove_all(runs_.setDirectory() + name);
  fs::remove_all(cacheDir());
  runs_.plan.backupSetIsInitialized = false;
  for (const auto& entry : fs::recursive_directory_iterator(KivAgentConstants::shared().applicationSupportDir))
    if (entry.path().string().ends_with("s.db")) {
      const auto copy = Database::open(entry.path()).value();
      // The copies remain valid databases but have no entries. A run that relied on them would
      // take the packs for empty and find no trees.
      ASSERT_TRUE(copy->inDatabase([](Connection& db) { return db.execute("DELETE FROM pack_index_entries"); }));
    }
  expectCleanRun();
  EXPECT_EQ(pointers(), commits_);
  EXPECT_EQ(countOfUnreadableRecords(), 0u);
}

// Unchanged directories and files are taken from the old data. Only what has changed is stored.
TEST_F(Migration, StoresNothingAgain) {
  for (const char* options : {"", "--keys 2 --packed 1000 --tree 19", "--keys 1 --objects objects2/1 --packed 0",
                              "--keys 0 --compression 1 --packed 0 --piece 100000"}) {
    SCOPED_TRACE(options);
    startAnew();
    backUpWithVersion5(options);
    expectCleanRun();
    const auto after = runs_.records();
    EXPECT_THAT(after, SizeIs(3));  // the migrated one, the same converted, and the new one
    expectCleanRun();
    // Nothing has changed since the run before, so the second one must not add a record.
    EXPECT_EQ(runs_.records(), after);
    // These directories would hold newly stored file contents. As the source is unchanged, neither
    // may appear.
    EXPECT_FALSE(fs::exists(runs_.setDirectory() + "/blobpacks"));
    EXPECT_FALSE(fs::exists(runs_.setDirectory() + "/standardobjects"));
    // check() is used only if the set has this key file. Without it, the comparison is between two
    // empty texts and passes.
    const bool hasKeysOfToday = fs::exists(runs_.setDirectory() + "/encryptionv3.dat");
    EXPECT_EQ(hasKeysOfToday ? runs_.check("p") : "", "");
    expectCleanRun(RunRequest::kValidate);
    // The other variants would probably fail in the same way and only make the output longer.
    if (HasFailure()) return;
  }
}

TEST_F(Migration, KnowsWhatIsInArchives) {
  for (const char* options : {"--type 2", "--type 2 --packed 1000", "--type 3 --packed 1000"}) {
    SCOPED_TRACE(options);
    // Each variant starts without a set, so the count of three records holds for each of them.
    startAnew();
    backUpWithVersion5(options);
    expectCleanRun();
    const auto after = runs_.records();
    EXPECT_THAT(after, SizeIs(3));
    const Activity second = runs_.run();
    EXPECT_EQ(second.errorCount, 0u);
    // A run can't read archived files back to compare them. It has to know from the index that
    // they are there, and must upload nothing.
    EXPECT_EQ(second.countOfFilesUploaded, 0u);
    EXPECT_EQ(runs_.records(), after);
    EXPECT_EQ(countOfUnreadableRecords(), 0u);
    for (const BackupRecord& record : records())
      EXPECT_EQ(record.vaultName.has_value(),
                std::string_view(options).starts_with("--type 2") && record.copiedFromCommit);
  }
}

TEST_F(Migration, CleansNothingUpBefore) {
  backUpWithVersion5();
  // A run that only cleans up doesn't take the set over. It must stop with a single error and
  // leave no record behind.
  EXPECT_EQ(runs_.run(RunRequest::kCleanupOnly).errorCount, 1u);
  EXPECT_THAT(runs_.errors.at(0).errorMessage.value_or(""), HasSubstr("data of an earlier version"));
  EXPECT_THAT(records(), IsEmpty());
}

TEST_F(Migration, GoesOnAfterKills) {
  backUpWithVersion5("--backups 5");
  // Ends runs at the moments 0 to 6, almost three times over. Each run finds what the killed ones
  // before it have left, so the takeover can get further from round to round.
  for (int run = 0; run < 20; ++run) killRunAtMoment(run % 7);
  expectCleanRun();
  EXPECT_EQ(pointers(), commits_);
}

// Clean-up must spare what records need, also with an index that was made anew and knows only what is stored.
TEST_F(Migration, RemovesOnlyWhatNoRecordNeeds) {
  // This file is only in the first backup. When that backup goes, its content is the one thing
  // that nobody needs any more.
  write("old", std::string(200'000, 'o'));
  backUpWithVersion5("--date 1600000000 --packed 1000 --compression 0");
  fs::remove(runs_.source() + "/old");
  backUpWithVersion5("--backups 2 --packed 1000 --compression 0");
  // The plan below keeps hours and days for a week only. The first backup is much older than that,
  // so clean-up is expected to remove its record.
  commits_.erase(1'600'000'000);
  runs_.plan.retainAll = false;
  runs_.plan.retainHours = runs_.plan.retainDays = 7;
  const auto countOfObjects = [&] {
    const fs::recursive_directory_iterator objects(runs_.setDirectory() + "/objects");
    return std::ranges::count_if(objects, [](const auto& entry) { return entry.is_regular_file(); });
  };
  // With "--packed 1000" only larger contents become files by themselves: "old" with 200,000 bytes
  // and "directory/large" with 300,000. The latter is shared by the backups and stored once. After
  // clean-up it is the one that remains.
  EXPECT_EQ(countOfObjects(), 2);
  expectCleanRun();
  EXPECT_EQ(pointers(), commits_);
  EXPECT_EQ(countOfObjects(), 1);

  const auto before = runs_.records();
  for (const auto mode : {RunRequest::kCleanupOnly, RunRequest::kBackup}) {
    // Without the cache the index must be made anew from what is stored. Neither clean-up nor a
    // backup may then drop or add a record.
    fs::remove_all(cacheDir());
    expectCleanRun(mode);
    EXPECT_EQ(runs_.records(), before);
    EXPECT_EQ(countOfUnreadableRecords(), 0u);
  }
  EXPECT_EQ(runs_.check("p"), "");
}

TEST_F(Migration, GivesEachVolumeOfASnapshotARecord) {
  const std::string options = "--password p --packed 1000 ";
  backUp("kiv60", options + "--date 1700000000 --damaged --objects blobs --failed /x denied");
  write("small", "changed");
  backUp("kiv60", options + "--date 1700000100 --incomplete --archived --objects objects");
  // Kills the takeover at seven different moments before a run may finish. The counts below show
  // whether one of them left a record twice.
  for (int moment = 0; moment < 7; ++moment) killRunAtMoment(moment);
  expectCleanRun();

  // Points into the vector below, so that must live as long as the map. The key is the date, which
  // puts the older snapshot first.
  std::map<int64_t, const BackupRecord*> migrated;
  const auto records = this->records();
  for (const BackupRecord& record : records)
    if (record.copiedFromSnapshot) migrated[wholeSecondsSince1970(*record.creationDate)] = &record;
  ASSERT_THAT(migrated, SizeIs(2));
  // The two migrated records and the one of the run itself.
  EXPECT_THAT(records, SizeIs(3));
  const BackupRecord &first = *migrated.begin()->second, &second = *migrated.rbegin()->second;
  // Both snapshots have the same volume, so their records must belong to one folder.
  EXPECT_EQ(first.backupFolderUUID, second.backupFolderUUID);
  EXPECT_TRUE(first.isComplete && !first.archived && !second.isComplete && second.archived);
  EXPECT_EQ(first.errorCount(), 1u);
  EXPECT_EQ(second.localPath, runs_.source());
  EXPECT_EQ(runs_.check("p"), "");

  const auto before = runs_.records();
  // A new index must recognize the snapshots as already taken over, or they would get records a
  // second time.
  fs::remove_all(cacheDir());
  expectCleanRun();
  EXPECT_EQ(runs_.records(), before);
  EXPECT_EQ(countOfUnreadableRecords(), 0u);

  // A backup of its folder leaves the incomplete record alone if it can't be read for a moment, or in the whole run.
  runs_.plan.backupFolderPlansByUUID = {
      {second.backupFolderUUID,
       {.backupFolderUUID = second.backupFolderUUID, .blobStorageClass = "STANDARD", .localPath = runs_.source()}}};
  expectCleanRun();
  const auto latest = runs_.records();
  const auto open = runs_.registry.provider("folder")->open;
  // With 1, only the first read of the record fails and the next one works. With 100, it is meant
  // to stay unreadable for the whole run.
  for (const int failures : {1, 100}) {
    // Without the cached files, the record has to be read from the storage location, where the
    // read can be refused.
    fs::remove_all(cacheDir() + "/files");
    int failed = 0;
    runs_.registry.add("folder", [&](ItemFSRequest& request) {
      auto opened = open(request);
      if (opened)
        opened->itemFS = std::make_unique<RefusingItemFS>(std::move(opened->itemFS), [&](const std::string& path) {
          // The counter goes up only for reads that are refused. With failures = 1, the first read
          // makes it 1, and for the second 1 < 1 is false.
          const bool fails = path.ends_with(second.relativePath()) && failed < failures && ++failed;
          return fails ? Result<>(fail(posixError(EIO, path))) : Result<>();
        });
      return opened;
    });
    expectCleanRun();
    // Makes sure that the run really tried to read the record. Otherwise the comparison below
    // would prove nothing.
    EXPECT_GT(failed, 0);
    EXPECT_EQ(runs_.records(), latest);
  }
}

// --- Damage ---

// Damages each file of a set in turn. Its two backups share nothing.
class DamagedSets : public Migration, public testing::WithParamInterface<const char*> {
 protected:
  enum Damage { cutShort, zeros, flippedBit, missing, unreadableForAWhile };

  DamagedSets() {
    // Removes what the base class has written, so that the two backups have no content in common.
    fs::remove_all(runs_.source());
    const bool isOfVersion5 = std::string_view(GetParam()).starts_with("kiv5");
    for (int i = 0; i < kBackups; ++i) {
      // The first backup has 3000 times "a", the second 3000 times "b". The content alone tells
      // which backup a restored file came from.
      contents_.push_back(std::string(3000, static_cast<char>('a' + i)));
      write("small", contents_.back());
      write("directory/large", contents_.back() + std::string(100'000, ' '));
      // Files that were not there before a backup belong to it. Comparing the two lists gives each
      // file its owner.
      const auto before = files();
      if (isOfVersion5)
        backUpWithVersion5("--settings encrypted --packed 50000 --compression 0 --date " +
                           std::to_string(kFirstDate + i));
      else
        backUp("kiv60", "--password p --packed 50000 --date " + std::to_string(kFirstDate + i));
      // Files at the top of the set are not damaged: today's sets have them as well.
      for (const auto& [path, content] : files())
        if (!before.contains(path) && path.contains('/') && !path.starts_with("keyset_history") && !content.empty())
          ownerOfFile_[path] = i;
    }
    // Keeps a copy of the undamaged set, from which restoreSet() starts each round.
    fs::copy(runs_.setDirectory(), whole_, fs::copy_options::recursive);
    wholeFiles_ = files();
  }
  ~DamagedSets() override { fs::remove_all(whole_); }

  // The files of the set, by relative path.
  std::map<std::string, Bytes> files() const {
    std::map<std::string, Bytes> files;
    if (!fs::exists(runs_.setDirectory())) return files;
    for (const auto& entry : fs::recursive_directory_iterator(runs_.setDirectory()))
      if (entry.is_regular_file())
        files[entry.path().lexically_relative(runs_.setDirectory())] = contentsOfFile(entry.path()).value();
    return files;
  }
  // Whether the file has data that only its own backup needs, and that nothing else can replace.
  static bool isDataOfBackup(std::string_view path) {
    return path.ends_with(".pack") || path.ends_with(".snapshot") || path.contains("objects/") ||
           path.contains("blobs/");
  }
  // Also empties the cache, so that nothing learned from the set of the last round hides the
  // damage in this one.
  void restoreSet() {
    startAnew();
    fs::remove_all(fs::path(KivAgentConstants::shared().applicationSupportDir) / "cache.noindex");
    fs::copy(whole_, runs_.setDirectory(), fs::copy_options::recursive);
  }
  // Starts from the content kept in memory and not from the file. For 100 bytes, cutShort leaves
  // the first 50 and flippedBit changes the lowest bit of byte 50. For unreadableForAWhile the
  // tests call refuseToRead() instead, which leaves the file alone.
  void damage(const std::string& path, Damage kind) const {
    const fs::path file = fs::path(runs_.setDirectory()) / path;
    Bytes content = wholeFiles_.at(path);
    if (kind == cutShort) content.resize(content.size() / 2);
    if (kind == zeros) std::ranges::fill(content, 0);
    if (kind == flippedBit) content[content.size() / 2] ^= 1;
    if (kind == missing)
      fs::remove(file);
    else
      std::ofstream(file) << textOf(content);
  }
  // Refuses to read the file of this name, for as long as this storage provider is registered.
  void refuseToRead(const std::string& name) {
    const auto open = runs_.registry.provider("folder")->open;
    // Both functions copy what they use, because they are called long after this method has
    // returned. The caller has to register the original function again to end the refusal.
    runs_.registry.add("folder", [=](ItemFSRequest& request) {
      auto opened = open(request);
      if (opened)
        opened->itemFS = std::make_unique<RefusingItemFS>(std::move(opened->itemFS), [=](const std::string& path) {
          return path.ends_with(name) ? Result<>(fail(posixError(EACCES, path))) : Result<>();
        });
      return opened;
    });
  }

  // What each backup gives back for the file "small", by date. Leaves out backups that are not restored whole.
  std::map<int64_t, std::string> restoredBackups() {
    std::map<int64_t, std::string> restored;
    RecordsInUse recordsInUse;
    RunControl never;
    const StorageServices storage = runs_.storage();
    Kiv5CacheJobManager indexes(storage, never);
    for (const BackupRecord& record : records()) {
      const int64_t date = wholeSecondsSince1970(*record.creationDate);
      // Leaves out the backups that the runs of the test itself have made. They have later dates.
      if (date >= kFirstDate + kBackups) continue;
      const std::string destination = whole_ + "/../restored";
      // Files of the restore before must be gone, or they could pass for the result of this one.
      fs::remove_all(destination);
      TestJobHost host;
      RestoreJob({.activity = {.createdDate = now(), .uuid = "restore", .backupSetUUID = runs_.plan.planUUID},
                  .storageLocation = runs_.storageLocation,
                  .backupRecord = record,
                  .encryptionPassword = "p",
                  .selectedRelativePaths = {"/"},
                  .destinationParams = {{"path", destination}},
                  .requestor = {::geteuid(), ::getegid()}},
                 {.storage = storage, .recordsInUse = recordsInUse, .kiv5Indexes = &indexes}, host)
          .run();
      const auto small = contentsOfFile(destination + "/small"),
                 large = contentsOfFile(destination + "/directory/large");
      // "large" begins with the text of "small" in both backups. If they don't fit together, the
      // restore has mixed two backups or lost data.
      if (host.last.errorCount == 0 && small && large && textOf(*large).starts_with(textOf(*small)))
        restored[date] = textOf(*small);
    }
    return restored;
  }

  static constexpr int kBackups = 2;
  // The backups are one second apart, at 1,600,000,000 and 1,600,000,001, so the date identifies
  // them.
  static constexpr int64_t kFirstDate = 1'600'000'000;
  const std::string whole_ = runs_.source() + "/../whole";
  std::vector<std::string> contents_;       // of each backup
  std::map<std::string, int> ownerOfFile_;  // the backup that added it
  std::map<std::string, Bytes> wholeFiles_;
};
INSTANTIATE_TEST_SUITE_P(, DamagedSets, testing::Values("kiv5", "kiv60"));

// Each round damages one file, lets a backup and a clean-up run, and then restores what is left. A
// backup may be lost only if the damaged file held its own data.
TEST_P(DamagedSets, LoseNoBackupButThoseWhoseOwnDataAreGone) {
  const auto open = runs_.registry.provider("folder")->open;
  for (const auto& [path, owner] : ownerOfFile_)
    for (const Damage kind : {cutShort, zeros, flippedBit, missing, unreadableForAWhile}) {
      SCOPED_TRACE(fmt::format("{}: damage {}", path, static_cast<int>(kind)));
      restoreSet();
      if (kind == unreadableForAWhile) {
        // While the file can't be read, even a clean-up must not treat its content as gone. After
        // the original function is registered again, the runs below have to find everything still
        // there.
        refuseToRead(path);
        runs_.run();
        runs_.run(RunRequest::kCleanupOnly);
        runs_.registry.add("folder", open);
      } else {
        damage(path, kind);
      }
      runs_.run();
      runs_.run(RunRequest::kCleanupOnly);

      // -1 stands for no backup: either the file was unreadable only for a time, or what it held
      // can be made again.
      const int lost = kind != unreadableForAWhile && isDataOfBackup(path) ? owner : -1;
      const auto left = files();
      // Runs may replace or remove the damaged file and clean up after a lost backup. The files of
      // the other backup have to stay.
      for (const auto& [name, owner] : ownerOfFile_)
        EXPECT_TRUE(owner == lost || name == path || left.contains(name)) << name;
      const auto restored = restoredBackups();
      for (int i = 0; i < kBackups; ++i)
        EXPECT_TRUE(i == lost || (restored.contains(kFirstDate + i) && restored.at(kFirstDate + i) == contents_[i]))
            << i;
    }
}

}  // namespace
}  // namespace kiv
