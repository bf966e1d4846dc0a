#include "kivagent/activity/BackupSetLocks.h"

#include <gtest/gtest.h>

namespace kiv {
namespace {

TEST(BackupSetLocks, AJobHasASetForItself) {
  BackupSetLocks locks;
  auto lease = locks.tryLease(1, "A-1");
  ASSERT_TRUE(lease);
  EXPECT_FALSE(locks.tryLease(1, "A-1"));
  EXPECT_FALSE(locks.tryLease(1, "a-1"));  // the same directory, where case doesn't count
  EXPECT_TRUE(locks.tryLease(2, "A-1"));
  EXPECT_TRUE(locks.tryLease(1, "A-2"));
  lease.reset();
  EXPECT_TRUE(locks.tryLease(1, "a-1"));
}

}  // namespace
}  // namespace kiv
