/*
 * Drives the recorder with a store that keeps each inserted list, so that both the number of
 * inserts and the rows in each can be checked.
 */
#include "kivagent/activity/ActivityErrorRecorder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "core/sqlite/Database.h"
#include "storage/StorageLocationFS.h"

namespace kiv {
namespace {

struct Store : ActivityErrorStore {
  Result<> insertActivityErrors(const std::vector<ActivityError>& errors, const std::string& activityUUID) override {
    EXPECT_EQ(activityUUID, "U");
    lists.push_back(errors);
    return {};
  }
  std::vector<std::vector<ActivityError>> lists;
};

TEST(ActivityErrorRecorder, StoresErrorsInListsAndFoldsMissingContents) {
  Store store;
  ActivityErrorRecorder recorder(store, "U");
  // Nothing is recorded yet, so the store must not be called: even an empty list would show up in
  // `lists`.
  recorder.storeRecorded();
  EXPECT_TRUE(store.lists.empty());

  const Error missing(kPosixErrorDomain, posix::kEDEADLK, "Resource deadlock avoided");
  // Five errors in folder A and one in B make two aggregates, which the next insert must not
  // contain.
  for (int i = 0; i < 5; ++i)
    recorder.recordError(missing, {.localPath = fmt::format("/a/{}", i), .backupFolderUUID = "A"});
  recorder.recordError(missing, {.backupFolderUUID = "B"});
  recorder.recordError(posixError(EACCES, "failed to open /a/x"), {.localPath = "/a/x", .backupFolderUUID = "A"});
  recorder.recordError(Error(kSQLiteErrorDomain, 11, "malformed"), {.backupFolderUUID = "A"});
  recorder.recordError(Error(StorageLocationFS::errorDomain, code::kDamaged, "zeros"), {.backupFolderUUID = "A"});
  recorder.storeRecorded();
  ASSERT_EQ(store.lists.size(), 1);
  // Nine errors were recorded, and six of them are held back as missing contents.
  ASSERT_EQ(store.lists[0].size(), 3);
  EXPECT_EQ(store.lists[0][0].localPath, "/a/x");
  EXPECT_EQ(store.lists[0][0].errorCode, posix::kEACCES);
  EXPECT_EQ(store.lists[0][0].severityLabel(), "Moderate");
  EXPECT_EQ(store.lists[0][1].severityLabel(), "High");
  EXPECT_EQ(store.lists[0][2].severityLabel(), "High");

  recorder.recordError(Error("D", -1, "outside any folder"), {});
  recorder.finalizeAggregates();
  // The first call has stored everything, so this one finds nothing left and the number of lists
  // stays at 2.
  recorder.finalizeAggregates();
  ASSERT_EQ(store.lists.size(), 2);
  ASSERT_EQ(store.lists[1].size(), 3);
  // The queued error comes first. The aggregates follow in the order of the map's keys, A before
  // B.
  EXPECT_EQ(store.lists[1][0].severityLabel(), "High");
  EXPECT_EQ(store.lists[1][1].aggregatedCount, 5);
  EXPECT_EQ(store.lists[1][1].localPath, "/a/0");
  EXPECT_EQ(store.lists[1][1].errorMessage, "Cloud file contents not present on disk");
  EXPECT_EQ(store.lists[1][1].severityLabel(), "Moderate");
  EXPECT_EQ(store.lists[1][2].aggregatedCount, 1);
}

}  // namespace
}  // namespace kiv
