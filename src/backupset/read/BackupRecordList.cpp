#include "backupset/read/BackupRecordList.h"

#include <algorithm>

namespace kiv {

BackupRecordList::BackupRecordList(std::vector<BackupRecord> reverseChronoBackupRecords)
    : records_(std::move(reverseChronoBackupRecords)) {
  std::erase_if(records_, [](const BackupRecord& record) { return record.archived; });
  for (size_t i = 0; i < records_.size(); ++i) indexesByRelativePath_.emplace(records_[i].relativePath(), i);
}

std::span<const BackupRecord> BackupRecordList::reverseChronoBackupRecordsBetween(Date from, Date to) const {
  const auto first =
      std::ranges::find_if(records_, [&](const BackupRecord& record) { return record.creationDate <= to; });
  const auto end =
      std::find_if(first, records_.end(), [&](const BackupRecord& record) { return record.creationDate < from; });
  return {first, end};
}

const BackupRecord* BackupRecordList::newestBackupRecordBetween(Date from, Date to) const {
  const auto found = reverseChronoBackupRecordsBetween(from, to);
  return found.empty() ? nullptr : &found.front();
}

const BackupRecord* BackupRecordList::backupRecordWithRelativePath(const std::string& relativePath) const {
  const auto found = indexesByRelativePath_.find(relativePath);
  return found == indexesByRelativePath_.end() ? nullptr : &records_[found->second];
}

std::vector<std::string> BackupRecordList::relativePathsOf(std::span<const BackupRecord> records) {
  std::vector<std::string> relativePaths;
  for (const BackupRecord& record : records) relativePaths.push_back(record.relativePath());
  return relativePaths;
}

}  // namespace kiv
