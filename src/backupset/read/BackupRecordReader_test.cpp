#include "backupset/read/BackupRecordReader.h"

#include <gmock/gmock.h>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/BackupRecordList.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/TestLocation.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Encryptor.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr int64_t kFirst = 1'699'999'999;  // the next second lies in another directory

class BackupRecordReaderTest : public TestLocation {
 protected:
  static Date date(int64_t number) { return dateFromSeconds(static_cast<double>(kFirst + number)); }
  BackupRecord record(int64_t number, bool isComplete = true) const {
    return {
        .isComplete = isComplete, .backupFolderUUID = folder_, .backupPlanUUID = uuid_, .creationDate = date(number)};
  }
  void put(const BackupRecord& record, const Encryptor* encryptor = nullptr) {
    Bytes object = LZ4Compressor::lz4Deflate(bytesOf(json::write(record.toJSON()))).value();
    if (encryptor) object = encryptor->encrypt(object, true).value();
    fs_->files[record.relativePath()] = object;
  }
  static std::vector<int64_t> numbers(std::span<const BackupRecord> records) {
    std::vector<int64_t> numbers;
    for (const auto& record : records) numbers.push_back(wholeSecondsSince1970(*record.creationDate) - kFirst);
    return numbers;
  }
  auto page(std::optional<Date> start, size_t limit) {
    return reader_.reverseChronoBackupRecordsForBackupFolderUUID(folder_, start, limit, nullptr);
  }

  const std::string folder_ = "FOLDER";
  const BackupRecordReader reader_{slfs_, uuid_, nullptr};
};

TEST_F(BackupRecordReaderTest, GivesPagesNewestFirst) {
  EXPECT_THAT(page({}, 0).value().backupRecords, IsEmpty());
  for (int64_t number : {0, 1, 2, 3, 4}) put(record(number));
  const std::string records = BackupSetPaths(uuid_).backupRecords(folder_);
  for (const auto* stray :
       {"/00170/x", "/00170/.DS_Store", "/00170/0000001.backuprecord.tmp", "/@eaDir/a/b", "/.DS_Store"})
    fs_->files[records + stray] = {};

  auto found = page({}, 0).value();
  EXPECT_THAT(numbers(found.backupRecords), ElementsAre(4, 3, 2, 1, 0));
  EXPECT_FALSE(found.nextStartDate);
  found = page({}, 2).value();
  EXPECT_THAT(numbers(found.backupRecords), ElementsAre(4, 3));
  EXPECT_EQ(found.nextStartDate, date(2));
  found = page(found.nextStartDate, 2).value();
  EXPECT_THAT(numbers(found.backupRecords), ElementsAre(2, 1));
  found = page(found.nextStartDate, 2).value();
  EXPECT_THAT(numbers(found.backupRecords), ElementsAre(0));
  EXPECT_FALSE(found.nextStartDate);

  const auto paths = reader_.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder_, nullptr).value();
  ASSERT_EQ(paths.size(), 5U);
  EXPECT_EQ(paths.back(), record(0).relativePath());
  EXPECT_THAT(reader_.backupFolderUUIDs(nullptr).value(), ElementsAre(folder_));

  fs_->beforeRead = [&](std::string_view request, const std::string& path) -> Result<> {
    if (request == "contents" && path == record(5).relativePath()) fs_->files.erase(path);
    return {};
  };
  for (const size_t limit : {0, 1}) {
    put(record(5));
    EXPECT_EQ(numbers(page({}, limit).value().backupRecords).front(), 4) << "the newest is deleted meanwhile";
  }

  fs_->files[record(2).relativePath()].clear();
  EXPECT_TRUE(page({}, 0)) << "the copy is good";
  CachedFile(slfs_, uuid_, record(2).relativePath()).removeCachedFile();
  EXPECT_THAT(numbers(page({}, 0).value().backupRecords), ElementsAre(4, 3, 1, 0));
  fs_->beforeRead = [&](std::string_view, const std::string& path) -> Result<> {
    if (path == record(2).relativePath()) return fail("Memory", -1, "no answer");
    return {};
  };
  EXPECT_FALSE(page({}, 0)) << "it may be whole";
  fs_->beforeRead = {};
  for (int64_t number : {0, 1, 3, 4}) fs_->files.erase(record(number).relativePath());
  EXPECT_FALSE(page({}, 0)) << "no other";
}

TEST_F(BackupRecordReaderTest, GivesThoseOfTheFutureLast) {
  const int64_t future = wholeSecondsSince1970(now()) - kFirst + 3600;
  put(record(future));
  put(record(future + 99'999));
  EXPECT_THAT(numbers(page({}, 1)->backupRecords), ElementsAre(future + 99'999)) << "the clock may be behind";
  for (int64_t number : {0, 1, 2}) put(record(number));
  EXPECT_EQ(reader_.latestCompleteBackupRecordForBackupFolderUUID(folder_, nullptr)->creationDate, date(2));
  auto found = page({}, 2).value();
  EXPECT_THAT(numbers(found.backupRecords), ElementsAre(2, 1));
  found = page(found.nextStartDate, 2).value();
  EXPECT_THAT(numbers(found.backupRecords), ElementsAre(0, future + 99'999, future));
  EXPECT_FALSE(found.nextStartDate);
}

TEST_F(BackupRecordReaderTest, FindsTheNewestRecordAndItsPlan) {
  const auto latest = [&] { return reader_.latestBackupRecordForBackupFolderUUID(folder_, nullptr); };
  const auto latestComplete = [&] { return reader_.latestCompleteBackupRecordForBackupFolderUUID(folder_, nullptr); };
  EXPECT_EQ(latest().error().description(), "no backup record found");
  put(record(1, false));
  put(record(2, false));
  EXPECT_EQ(latest()->creationDate, date(2));
  EXPECT_EQ(latestComplete().error().code(), -2);
  EXPECT_EQ(latestComplete().error().description(), "no complete backup record found");
  put(record(0));
  EXPECT_EQ(latestComplete()->creationDate, date(0));

  EXPECT_EQ(reader_.backupPlanJSONFromLatestBackupRecord(nullptr).error().code(), -2);
  BackupRecord other = record(0);
  other.backupFolderUUID = "OTHER FOLDER";
  other.backupPlanJSON = {{"name", "plan"}};
  put(other);
  EXPECT_EQ(reader_.backupPlanJSONFromLatestBackupRecord(nullptr), other.backupPlanJSON);
}

TEST_F(BackupRecordReaderTest, ReadsEncryptedRecordsWithTheirKeysOnly) {
  const auto keySet = std::make_shared<const KeySet>(KeySet::withRandomKeys({}));
  const auto encryptor = Encryptor::create(keySet).value();
  const auto decryptor = Decryptor::create(keySet).value();
  put(record(1), encryptor.get());
  put(record(2));
  const auto read = [&](const Decryptor* with, int64_t number) {
    return BackupRecordReader(slfs_, uuid_, with)
        .backupRecordWithRelativePath(record(number).relativePath(), nullptr, BackupRecord::Errors::listed);
  };
  EXPECT_TRUE(read(decryptor.get(), 1));
  EXPECT_TRUE(read(nullptr, 2));
  EXPECT_EQ(read(nullptr, 1).error().code(), -46);
  EXPECT_TRUE(read(decryptor.get(), 2).error().description().starts_with("Error decrypting backup record /"));
}

TEST_F(BackupRecordReaderTest, ListAnswersForDates) {
  std::vector<BackupRecord> records = {record(4), record(3), record(2), record(1), record(0)};
  records.front().archived = true;
  const BackupRecordList list(records);
  EXPECT_EQ(list.newestBackupRecord()->creationDate, date(3));
  EXPECT_EQ(list.oldestBackupRecord()->creationDate, date(0));
  const auto between = [&](int64_t from, int64_t to) {
    return numbers(list.reverseChronoBackupRecordsBetween(date(from), date(to)));
  };
  EXPECT_THAT(between(1, 2), ElementsAre(2, 1));
  EXPECT_THAT(between(-5, 9), ElementsAre(3, 2, 1, 0));
  EXPECT_THAT(between(2, 1), IsEmpty());
  EXPECT_THAT(between(5, 9), IsEmpty());
  const std::string first = record(0).relativePath(), second = record(1).relativePath();
  EXPECT_THAT(list.reverseChronoBackupRecordRelativePathsBetween(date(0), date(1)), ElementsAre(second, first));
  EXPECT_THAT(list.reverseChronoBackupRecordRelativePaths(), testing::SizeIs(4));
  EXPECT_EQ(list.newestBackupRecordBetween(date(0), date(2))->creationDate, date(2));
  EXPECT_EQ(list.newestBackupRecordBetween(date(7), date(8)), nullptr);
  EXPECT_EQ(list.backupRecordWithRelativePath(record(1).relativePath())->creationDate, date(1));
  EXPECT_EQ(list.backupRecordWithRelativePath(record(4).relativePath()), nullptr);
}

}  // namespace
}  // namespace kiv
