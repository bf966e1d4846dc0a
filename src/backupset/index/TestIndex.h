#pragma once

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <cstdlib>
#include <filesystem>

#include "backupset/index/BackupSetDB.h"

namespace kiv {

// An index in a directory of its own, with short ways to make and see its content. A test may add other fixtures.
class TestIndex : virtual public testing::Test {
 protected:
  TestIndex() {
    std::string pattern = std::filesystem::temp_directory_path() / "TestIndex-XXXXXX";
    directory_ = mkdtemp(pattern.data());
    cacheDir_ = directory_ + "/set";
    db_ = open().value();
  }
  ~TestIndex() override {
    db_.reset();
    std::filesystem::remove_all(directory_);
  }

  Result<std::unique_ptr<BackupSetDB>> open(std::string_view providerType = "s3") const {
    return BackupSetDB::open(cacheDir_, providerType);
  }

  // These use the file itself, past the class under test. rows() gives the rows, with "|" between columns and "-" for
  // NULL.
  void execute(const std::string& sql) const { rows(sql); }
  std::vector<std::string> rows(const std::string& sql) const {
    if (db_) (void)db_->inDatabase([](Connection&) { return Result<>(); });  // writes what still waits
    return rowsOf(cacheDir_, sql);
  }
  static std::vector<std::string> rowsOf(const std::string& cacheDir, const std::string& sql) {
    std::vector<std::string> texts;
    sqlite3* handle = nullptr;
    char* error = nullptr;
    sqlite3_open(BackupSetDB::dbPath(cacheDir).c_str(), &handle);
    sqlite3_busy_timeout(handle, 10'000);
    sqlite3_exec(
        handle, ("PRAGMA synchronous = OFF; " + sql).c_str(),
        [](void* result, int count, char** values, char**) {
          std::string text;
          for (int i = 0; i < count; ++i) text.append(i ? "|" : "").append(values[i] ? values[i] : "-");
          static_cast<std::vector<std::string>*>(result)->push_back(text);
          return 0;
        },
        &texts, &error);
    EXPECT_EQ(error, nullptr) << sql << ": " << error;
    sqlite3_free(error);
    sqlite3_close(handle);
    return texts;
  }

  static BlobLoc packed(const std::string& identifier, const std::string& pack, uint64_t offset, uint64_t length = 10) {
    return {.blobIdentifier = identifier, .isPacked = true, .relativePath = pack, .offset = offset, .length = length};
  }
  static BlobLoc standalone(const std::string& identifier, const std::string& path, uint64_t length = 10) {
    return {.blobIdentifier = identifier, .relativePath = path, .length = length};
  }

  std::string directory_;
  std::string cacheDir_;
  std::unique_ptr<BackupSetDB> db_;
};

}  // namespace kiv
