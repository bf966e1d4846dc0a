#pragma once

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <filesystem>
#include <fstream>

#include "backupset/index/BackupSetDB.h"
#include "core/base/TestRoot.h"
#include "kivagent/cache/CacheCleaner.h"

namespace kiv {

// The cache of an agent with one active plan, which backs up to storage location 3.
class TestCache : public testing::Test, public CacheHost {
 protected:
  TestCache() {
    plans_.push_back({.active = true, .storageLocationDbId = 3, .name = "Home", .planUUID = set_.backupSetUUID});
    locations_.push_back({.active = true, .dbId = 3, .name = "NAS", .providerType = "folder"});
  }
  ~TestCache() override { std::filesystem::remove_all(cacheRoot()); }

  Result<std::vector<BackupPlan>> allBackupPlans() override { return plans_; }
  Result<std::vector<StorageLocation>> allStorageLocations() override {
    if (locations_.empty()) return fail("Test", -1, "no database");
    return locations_;
  }
  bool restoresUnfinished() override { return restoring_; }
  bool backupRunning(int64_t, const std::string&) override { return questionsUntilBackup_-- <= 0; }

  // A file of one block, below the cache, that was written and last read so many hours ago.
  static std::string file(const std::string& path, int hoursSinceWritten = 0, int hoursSinceRead = 1000) {
    const auto full = cacheRoot() + "/" + path;
    std::filesystem::create_directories(std::filesystem::path(full).parent_path());
    std::ofstream(full) << "content";
    const auto hoursAgo = [](int hours) { return timespec{.tv_sec = time(nullptr) - hours * 3600}; };
    const timespec times[] = {hoursAgo(hoursSinceRead), hoursAgo(hoursSinceWritten)};
    EXPECT_EQ(::utimensat(AT_FDCWD, full.c_str(), times, 0), 0);
    return full;
  }
  std::string inSet(const std::string& path) const {
    return fmt::format("backups/{}/files/{}/{}", set_.key(), set_.backupSetUUID, path);
  }

  // Folder F has an incomplete record over tree 1 in the pack "newest", and older complete ones over tree 2 in
  // "complete" and tree 4 in "old". Tree 3 in "below" is in tree 2. The pack "open" is still being written.
  void makeIndex(bool initialized = true) const {
    const auto index = BackupSetDB::open(set_.cacheDir(), "folder").value();
    std::vector<std::string> statements = {
        "INSERT INTO relative_dirs (id, path) VALUES (1, '/" + set_.backupSetUUID + "/treepacks/AB')",
        "INSERT INTO pack_files (id, relative_dir_id, filename, storage_class, committed, length) VALUES "
        "(1, 1, 'newest.pack', 'STANDARD', 1, 100), (2, 1, 'complete.pack', 'STANDARD', 1, 100), "
        "(3, 1, 'below.pack', 'STANDARD', 1, 100), (4, 1, 'old.pack', 'STANDARD', 1, 100), "
        "(5, 1, 'open.pack', 'STANDARD', 0, NULL)",
        "INSERT INTO trees (id, pack_file_id, blob_identifier, offset, length, backup_folder_uuid) VALUES "
        "(1, 1, 'a', 0, 9, 'unused'), (2, 2, 'b', 0, 10, 'unused'), (3, 3, 'c', 0, 50, 'F'), (4, 4, 'c', 0, 100, 'F')",
        "INSERT INTO backup_records (id, backup_folder_uuid, relative_path, date_created, is_complete, unreadable) "
        "VALUES "
        "(1, 'F', 'r1', 1000, 0, 0), (2, 'F', 'r2', 900, 1, 0), (3, 'F', 'r3', 800, 1, 0), (4, 'F', 'r4', 2000, 1, 1)",
        "INSERT INTO backup_record_tree_refs VALUES (1, 1), (2, 2), (3, 4), (4, 4)",
        "INSERT INTO tree_tree_refs VALUES (2, 1, 3)"};
    for (const auto& sql : statements)
      ASSERT_TRUE(index->inDatabase([&](Connection& db) { return db.execute(sql); })) << sql;
    ASSERT_TRUE(!initialized || index->setInitialized());
  }

  const CachedBackupSet set_{3, "AAAAAAAA-0000-4000-8000-000000000001"};
  std::vector<BackupPlan> plans_;
  std::vector<StorageLocation> locations_;
  std::atomic<bool> restoring_ = false;
  int questionsUntilBackup_ = 1'000'000;
};

}  // namespace kiv
