#pragma once

#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "backupset/format/BackupRecord.h"

namespace kiv {

// One folder's backup records as retention sees them: archived ones are left out. Never changes; what it returns lives
// as long as the list.
class BackupRecordList final {
 public:
  explicit BackupRecordList(std::vector<BackupRecord> reverseChronoBackupRecords);

  std::span<const BackupRecord> reverseChronoBackupRecords() const { return records_; }
  std::vector<std::string> reverseChronoBackupRecordRelativePaths() const { return relativePathsOf(records_); }
  // Created at these dates or between them.
  std::span<const BackupRecord> reverseChronoBackupRecordsBetween(Date from, Date to) const;
  std::vector<std::string> reverseChronoBackupRecordRelativePathsBetween(Date from, Date to) const {
    return relativePathsOf(reverseChronoBackupRecordsBetween(from, to));
  }

  // Null when there is none.
  const BackupRecord* newestBackupRecord() const { return records_.empty() ? nullptr : &records_.front(); }
  const BackupRecord* oldestBackupRecord() const { return records_.empty() ? nullptr : &records_.back(); }
  const BackupRecord* newestBackupRecordBetween(Date from, Date to) const;
  const BackupRecord* backupRecordWithRelativePath(const std::string& relativePath) const;

 private:
  static std::vector<std::string> relativePathsOf(std::span<const BackupRecord> records);

  std::vector<BackupRecord> records_;
  std::unordered_map<std::string, size_t> indexesByRelativePath_;
};

}  // namespace kiv
