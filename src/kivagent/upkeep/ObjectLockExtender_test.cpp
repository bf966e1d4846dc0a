#include "kivagent/upkeep/ObjectLockExtender.h"

#include <gmock/gmock.h>

#include "backupset/index/TestIndex.h"
#include "backupset/write/BackupSetWriter.h"
#include "core/base/TestRoot.h"
#include "storage/MemoryItemFS.h"

namespace kiv {
namespace {

using std::chrono::days;
using testing::IsSupersetOf;

struct LockingItemFS final : MemoryItemFS {
  Result<> lockFileAtPath(const std::string& path, Date until, OpDelegate*) override {
    const std::lock_guard lock(mutex);
    if (path == refused || refused == "all") return fail(errorDomain(), refusalCode, "refused");
    locks[path] = until;
    return {};
  }
  std::map<std::string, Date> locks;
  std::string refused;
  int64_t refusalCode = -1;
};

class ObjectLockExtenderTest : public TestIndex {
 protected:
  BlobLoc put(std::string_view text) {
    return writer_.putBlob(bytesOf(text), "file", "A", buffers_, {}).value().blobLoc;
  }
  BlobLoc putTree(std::vector<Node> nodes) {
    std::vector<Tree::Child> children;
    for (auto& node : nodes)
      children.push_back({std::to_string(children.size()), std::make_shared<const Node>(std::move(node))});
    return writer_.putTree(Tree(std::move(children)), "A", buffers_, {}).value();
  }
  std::string putRecord(int second, Node node) {
    const BackupRecord record{.isComplete = true,
                              .backupFolderUUID = "A",
                              .backupPlanUUID = plan_.planUUID,
                              .creationDate = dateFromSeconds(1'700'000'000 + second),
                              .storageClass = "STANDARD",
                              .node = std::make_shared<const Node>(std::move(node))};
    EXPECT_TRUE(writer_.putBackupRecord(record, {}));
    return record.relativePath();
  }
  // Returns the paths that one run locks, each for 37 days from now.
  Result<std::vector<std::string>> extend(const std::string& record) {
    fs_->locks.clear();
    std::atomic<uint64_t> count = 0;
    ObjectLockExtender extender(*db_, plan_, slfs_, count, nullptr);
    const auto extended = extender.extendObjectLocks({{"A", record}, {"new", {}}});
    failures_ = extended.value_or(ObjectLockExtender::Failures());
    fs_->locks.erase("/SET/backupconfig.json");  // locked only to see whether anything can be
    EXPECT_EQ(count, fs_->locks.size());
    std::vector<std::string> paths;
    for (const auto& [path, until] : fs_->locks) {
      EXPECT_LT(until - now() - days(37), std::chrono::seconds(1));
      EXPECT_GT(until - now() - days(37), -std::chrono::minutes(1));
      paths.push_back(path);
    }
    if (!extended) return fail(extended.error());
    return paths;
  }

  ObjectLockExtender::Failures failures_;  // of the last run
  BackupPlan plan_ = [] {
    BackupPlan plan{.planUUID = "SET", .objectLockDays = 30, .objectLockUpdateIntervalDays = 7};
    plan.backupFolderPlansByUUID["A"] = {.backupFolderUUID = "A", .blobStorageClass = "STANDARD"};
    return plan;
  }();
  LockingItemFS* const fs_ = new LockingItemFS;  // slfs_ owns it
  const StorageLocationFS slfs_{{.itemFS = std::unique_ptr<ItemFS>(fs_)}, Provider::ofType("s3"), 1};
  BufferSet buffers_{"test"};
  BackupSetWriter writer_{slfs_, plan_, nullptr, nullptr, 2, *db_, false};
};

TEST_F(ObjectLockExtenderTest, RenewsWhatTheLatestRecordsNeed) {
  const std::string earlier = putRecord(0, {.dataBlobLocs = {put("earlier")}});
  const BlobLoc standalone{.blobIdentifier = "S", .relativePath = "/SET/standardobjects/00/S", .length = 10};
  ASSERT_TRUE(db_->insertValidUnpackedBlobLoc(standalone, "STANDARD", {}, {}, {}));
  const BlobLoc small = put("small"), large = put(std::string(300'000, 'x'));
  const Node shared{.treeBlobLoc = putTree({{.dataBlobLocs = {small, standalone}}, {.dataBlobLocs = {large}}})};
  const BlobLoc root = putTree({shared, shared});
  const std::string record = putRecord(1, {.treeBlobLoc = root, .xattrsBlobLocs = {put("attributes")}});
  ASSERT_NE(*small.relativePath, *root.relativePath);

  std::vector<std::string> always = {"/SET/backupfolders/A/backupfolder.json",
                                     "/SET/backupfolders/new/backupfolder.json", record};
  std::vector<std::string> all = always;
  for (const BlobLoc& blobLoc : {standalone, small, large, root}) all.push_back(*blobLoc.relativePath);

  fs_->refused = "all";
  EXPECT_FALSE(extend(record));
  // An object that can't be locked doesn't hold up the others, and the next run tries again.
  for (const int64_t code : {-1, -2}) {
    execute("UPDATE pack_files SET locked_until = NULL");
    execute("UPDATE unpacked_blobs SET locked_until = NULL");
    fs_->refused = *large.relativePath;
    fs_->refusalCode = code;
    EXPECT_EQ(extend(record)->size(), all.size() - 1);
    EXPECT_EQ(failures_.count, 1);
    EXPECT_EQ(failures_.anyIsMissing, code == -2);
    fs_->refused.clear();
    EXPECT_THAT(extend(record).value(), IsSupersetOf({record, *large.relativePath}));
  }
  EXPECT_THAT(extend(record).value(), testing::UnorderedElementsAreArray(always));

  execute("UPDATE pack_files SET locked_until = strftime('%s') + 29 * 86400");
  execute("UPDATE unpacked_blobs SET locked_until = NULL");
  EXPECT_THAT(extend(record).value(), testing::UnorderedElementsAreArray(all)) << "and nothing for " << earlier;
  execute("UPDATE pack_files SET locked_until = strftime('%s') + 31 * 86400");
  EXPECT_THAT(extend(record).value(), testing::UnorderedElementsAreArray(always));
}

TEST_F(ObjectLockExtenderTest, LocksManyAtATime) {
  std::vector<Node> files;
  for (int i = 0; i < 300; ++i) {
    const BlobLoc blobLoc{.blobIdentifier = std::to_string(i),
                          .relativePath = "/SET/standardobjects/00/" + std::to_string(i),
                          .length = 10};
    ASSERT_TRUE(db_->insertValidUnpackedBlobLoc(blobLoc, "STANDARD", {}, {}, {}));
    files.push_back({.dataBlobLocs = {blobLoc}});
  }
  const std::string record = putRecord(0, {.treeBlobLoc = putTree(std::move(files))});
  EXPECT_EQ(extend(record).value().size(), 300 + 1 + 3);
  EXPECT_EQ(extend(record).value().size(), 3);
}

}  // namespace
}  // namespace kiv
