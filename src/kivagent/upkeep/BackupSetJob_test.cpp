#include <gmock/gmock.h>

#include <filesystem>

#include "backupset/read/CachedFile.h"
#include "core/base/TestRoot.h"
#include "kivagent/activity/TestJobHost.h"
#include "kivagent/upkeep/BackupDeleter.h"
#include "kivagent/upkeep/BackupSetDownloader.h"
#include "kivagent/upkeep/BackupSetRecoverer.h"
#include "kivagent/upkeep/BackupSetUploader.h"
#include "storage/MemoryItemFS.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// What a storage location holds. Some of the files may be deleted ones.
struct Location {
  std::map<std::string, Bytes> files;
  std::set<std::string> deleted;
  std::string refused;

  std::vector<std::string> paths() const {
    std::vector<std::string> paths;
    for (const auto& [path, contents] : files) paths.push_back(path);
    return paths;
  }
};

struct VersionedItemFS final : MemoryItemFS {
  explicit VersionedItemFS(Location& location) : location(location) {
    files = location.files;
    beforeChange = [&](auto, const std::string& path) -> Result<> {
      if (path == location.refused) return fail("Test", -1, "refused");
      return {};
    };
  }
  ~VersionedItemFS() override { location.files = files; }

  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeleted, OpDelegate* op) override {
    ItemsByName items = TRY(MemoryItemFS::itemsByNameInDirectory(path, includeDeleted, op));
    for (auto& [name, item] : items)
      if (location.deleted.contains(path + "/" + name)) item.isDeleted = true, item.versionIds = "1 2";
    return items;
  }
  Result<> recoverDeletedFileAtPath(const std::string& path, const std::string& versionIds, OpDelegate*) override {
    EXPECT_EQ(versionIds, "1 2");
    TRY(beforeChange("recover", path));
    const std::lock_guard lock(mutex);
    EXPECT_EQ(location.deleted.erase(path), 1);
    return {};
  }
  Location& location;
};

class BackupSetJobTest : public testing::Test, private StorageLocationStore {
 protected:
  BackupSetJobTest() {
    const auto open = [this](ItemFSRequest&) -> Result<OpenedItemFS> {
      auto itemFS = std::make_unique<VersionedItemFS>(location_);
      itemFS->beforeRead = [this](std::string_view, const std::string& path) -> Result<> {
        if (path == unreadable_) return fail("Test", -1, "unreadable");
        if (path.ends_with("backupconfig.json") && beforeRead_) beforeRead_();
        return {};
      };
      return OpenedItemFS{.itemFS = std::move(itemFS)};
    };
    for (const char* type : {"s3", "kivpremium"}) registry_.add(type, open);
    for (const std::string name : {"backupconfig.json", "blobpacks/00/a", "blobpacks/00/b", "treepacks/00/c"})
      location_.files[at(name)] = Bytes(10);
    location_.files["/other/backupconfig.json"] = Bytes(10);
  }
  std::string at(const std::string& name) const { return "/" + uuid_ + "/" + name; }

  template <class Job, class... First>
  std::unique_ptr<Job> job(First... first) {
    Activity activity{.createdDate = now(), .uuid = std::to_string(++lastActivity_), .backupSetUUID = uuid_};
    return std::make_unique<Job>(
        std::move(first)...,
        BackupSetJobRequest{std::move(activity), {.dbId = 1, .name = "memory", .providerType = providerType_}, uuid_},
        BackupSetJobServices{storage_, locks_, inUse_, host_, [](const StorageLocation&, const std::string& planUUID) {
                               return fail("Test", -1, "who is " + planUUID);
                             }});
  }
  // Runs the job, and returns the descriptions of its errors.
  template <class Job, class... First>
  std::vector<std::string> run(First... first) {
    const auto job = this->job<Job>(std::move(first)...);
    job->run();
    EXPECT_TRUE(host_.last.finishedDate);
    EXPECT_EQ(host_.last.errorCount, job->errors().size());
    std::vector<std::string> errors;
    for (const Error& error : job->errors()) errors.push_back(error.description());
    return errors;
  }

  std::string unreadable_, providerType_ = "s3";
  std::function<void()> beforeRead_;
  std::string uuid_ = "01234567-89AB-CDEF-0123-456789ABCDEF";
  Location location_;
  BackupSetLocks locks_;
  RecordsInUse inUse_;
  TestJobHost host_;

 private:
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override { return location; }

  inline static int lastActivity_ = 0;
  ItemFSRegistry registry_;
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  const StorageServices storage_{registry_, secrets_, *this};
};

TEST_F(BackupSetJobTest, DeletesOneSetAndItsCache) {
  const std::string cache = CachedFile::cacheDirForStorageLocationDbId(1, uuid_);
  std::filesystem::create_directories(cache + "/files");
  const std::string archived = "/glacier/" + uuid_ + "/objects/d";
  location_.files[archived] = Bytes(10);
  EXPECT_THAT(run<BackupDeleter>(), IsEmpty());
  EXPECT_THAT(location_.paths(), ElementsAre("/other/backupconfig.json"));
  EXPECT_FALSE(std::filesystem::exists(cache));
  EXPECT_EQ(host_.last.countOfFiles, 4);
  EXPECT_EQ(host_.last.countOfBytes, 40);
  EXPECT_THAT(run<BackupDeleter>(), IsEmpty()) << "it is gone already";

  location_.files[archived] = location_.files["/" + uuid_ + "-glacier/backupconfig.json"] = Bytes(10);
  EXPECT_THAT(run<BackupDeleter>(), IsEmpty());
  EXPECT_THAT(location_.paths(), testing::Contains(archived)) << "both sets may need it";
}

TEST_F(BackupSetJobTest, DeletesWhatItCan) {
  location_.refused = at("blobpacks/00/a");
  EXPECT_THAT(run<BackupDeleter>(), ElementsAre("refused"));
  EXPECT_THAT(location_.paths(), testing::Contains(at("blobpacks/00/a")));
  EXPECT_THAT(location_.paths(), testing::Not(testing::Contains(at("treepacks/00/c"))));

  // Nothing else may go while the configuration is there, and makes the directory a set.
  location_.files[at("backupconfig.json")] = Bytes(10);
  location_.refused = at("backupconfig.json");
  const auto before = location_.paths();
  EXPECT_THAT(run<BackupDeleter>(), ElementsAre("refused"));
  EXPECT_EQ(location_.paths(), before);
}

TEST_F(BackupSetJobTest, TellsThePremiumServiceOfADeletion) {
  providerType_ = "kivpremium";
  EXPECT_THAT(run<BackupDeleter>(), ElementsAre("Error deleting backup plan from service: who is " + uuid_));
  EXPECT_THAT(location_.paths(), ElementsAre("/other/backupconfig.json"));
}

TEST_F(BackupSetJobTest, LeavesAloneWhatOthersUse) {
  const auto before = location_.paths();
  {
    const RecordsInUse::Use use(inUse_, {1, uuid_, "record"});
    EXPECT_THAT(run<BackupDeleter>(), ElementsAre(HasSubstr("in use")));
  }
  auto lease = locks_.tryLease(1, uuid_);
  const auto stopped = job<BackupDeleter>();
  {
    const std::jthread thread([&] { stopped->run(); });
    stopped->requestStop("enough");
  }
  EXPECT_EQ(host_.last.message, "Deleting");
  EXPECT_TRUE(host_.last.aborted);
  EXPECT_EQ(host_.last.errorCount, 0);
  EXPECT_EQ(location_.paths(), before);
  {
    const auto waiting = job<BackupDeleter>();
    const std::jthread thread([&] { waiting->run(); });
    lease.reset();
  }
  EXPECT_EQ(location_.files.size(), 1);

  for (const std::string name : {"", "other", "..", "other/01234567-89AB-CDEF-0123-456789ABCDEF"}) {
    uuid_ = name;
    EXPECT_THAT(run<BackupDeleter>(), ElementsAre(HasSubstr("not the UUID"))) << name;
  }
  EXPECT_EQ(location_.files.size(), 1);
}

TEST_F(BackupSetJobTest, RecoversDeletedFiles) {
  location_.deleted = {at("backupconfig.json"), at("blobpacks/00/a"), at("treepacks/00/c"), "/other/backupconfig.json"};
  location_.refused = at("treepacks/00/c");
  EXPECT_THAT(run<BackupSetRecoverer>(), ElementsAre("refused"));
  location_.refused.clear();
  EXPECT_THAT(run<BackupSetRecoverer>(), IsEmpty());
  EXPECT_THAT(location_.deleted, ElementsAre("/other/backupconfig.json"));
  EXPECT_EQ(host_.last.message, "Recovery complete");
  EXPECT_EQ(host_.last.countOfFiles, 1);
}

TEST_F(BackupSetJobTest, GoesOnWithACopyThatBrokeOff) {
  const std::string folder = kTestRoot.directory + "/copies", copy = folder + "/" + uuid_;
  const std::string record = "backupfolders/f/backuprecords/1/2.backuprecord";
  for (const std::string& name : {record, std::string("backupfolders/f/backupfolder.json"), std::string("temp/x")})
    location_.files[at(name)] = Bytes(10, 1);
  location_.files["/glacier/" + uuid_ + "/objects/d"] = {};
  for (auto& [path, contents] : location_.files) contents = Bytes(10, 1);
  const auto copied = [&] {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(copy))
      if (entry.is_regular_file()) names.insert(entry.path().lexically_relative(copy));
    return names;
  };

  unreadable_ = at("treepacks/00/c");
  EXPECT_THAT(run<BackupSetDownloader>(folder), ElementsAre("unreadable"));
  EXPECT_EQ(copied(), (std::set<std::string>{"blobpacks/00/a", "blobpacks/00/b"})) << "no record without its data";
  EXPECT_EQ(host_.last.totalFiles, 2);
  EXPECT_FALSE(inUse_.containsAnyOf(1, uuid_));

  // A download needs all records, so nobody may delete them meanwhile.
  unreadable_ = at("blobpacks/00/b");  // it was copied before, and is not read again
  beforeRead_ = [&] { EXPECT_TRUE(inUse_.contains({1, uuid_, at(record)})); };
  EXPECT_THAT(run<BackupSetDownloader>(folder), IsEmpty());
  EXPECT_EQ(host_.last.countOfFiles, 5);
  EXPECT_TRUE(copied().contains("backupconfig.json"));
  EXPECT_FALSE(copied().contains("temp/x"));

  // Settings are the only files that change.
  EXPECT_THAT(run<BackupSetDownloader>(folder), IsEmpty());
  EXPECT_EQ(host_.last.countOfFiles, 2);

  const auto before = location_.files;
  std::erase_if(location_.files, [&](const auto& file) { return file.first.contains(uuid_); });
  EXPECT_THAT(run<BackupSetDownloader>(folder), ElementsAre(HasSubstr("not found")));
  location_.refused = at(record);
  EXPECT_THAT(run<BackupSetUploader>(copy), ElementsAre("refused"));
  EXPECT_FALSE(location_.files.contains(at("backupconfig.json")));
  location_.refused.clear();
  const std::string cache = CachedFile::cacheDirForStorageLocationDbId(1, uuid_);
  std::filesystem::create_directories(cache);
  EXPECT_THAT(run<BackupSetUploader>(copy), IsEmpty());
  EXPECT_FALSE(std::filesystem::exists(cache)) << "it was of another set";
  location_.files[at("temp/x")] = Bytes(10, 1);
  EXPECT_EQ(location_.files, before);
  EXPECT_THAT(run<BackupSetUploader>(folder + "/no such folder/" + uuid_), testing::SizeIs(1));
}

TEST_F(BackupSetJobTest, TheSameCopyRunsOnce) {
  const std::string folder = kTestRoot.directory + "/once";
  auto lease = locks_.tryLease(1, uuid_);  // so that uploads wait
  JobManager manager;
  ASSERT_TRUE(manager.startJob("1", job<BackupSetUploader>(folder + "/" + uuid_)));
  EXPECT_TRUE(manager.startJob("2", job<BackupSetUploader>("/elsewhere/" + uuid_)));
  EXPECT_TRUE(manager.startJob("3", job<BackupSetRecoverer>()));
  const auto refused = manager.startJob("4", job<BackupSetUploader>(folder + "/" + uuid_));
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().description(), "Backup set is already being uploaded");
  manager.cancelJob("1");
  EXPECT_TRUE(manager.startJob("5", job<BackupSetUploader>(folder + "/" + uuid_)));
}

}  // namespace
}  // namespace kiv
