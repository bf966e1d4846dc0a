#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "core/crypto/Decryptor.h"
#include "core/crypto/Encryptor.h"
#include "core/io/FileOutputStream.h"
#include "model/Activity.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// The text log of one job, which its user reads: a line with the time for each event. It is a local file; at the end of
// some jobs it is also stored beside the backup set, in pages of 10,000,000 bytes:
//
//   /{backup set}/activitylogs/{5 digits}/{activity}/{activity}_page{5 digits}.dat
//
// Each page is compressed, and encrypted if the set is. All pages of a log are encrypted with the same keys, so that
// the same bytes make the same page again.
//
// Any thread may write lines.
class ActivityLogger final {
 public:
  enum Job { kBackup, kRestore, kDelete, kDownload, kUpload };  // kDelete is also for recovering what was deleted

  // Creates nothing on the disk.
  ActivityLogger(Job job, std::string_view backupSetUUID, Date startDate, std::string activityUUID);

  // The first lines: "<jobName> activity started" and the versions.
  void writeHeader(std::string_view jobName);
  // Never fails for the caller: a line that can't be written is in the agent's log.
  void writeLine(std::string_view text);

  const std::string& localLogPath() const { return localLogPath_; }
  const std::string& remoteLogDir() const { return remoteLogDir_; }

  // Stores the pages that are new or have grown. Both cryptors are null for a set that is not encrypted.
  Result<> saveToStorageLocationFS(const StorageLocationFS& slfs, std::optional<Date> retainUntil,
                                   const Decryptor* decryptor, const Encryptor* encryptor) const;

 private:
  const std::string activityUUID_;
  const std::string localLogPath_;
  const std::string remoteLogDir_;

  std::mutex mutex_;                      // guards all below, and keeps lines in order
  std::optional<FileOutputStream> file_;  // open since the first line
  int64_t second_ = -1;                   // the second that dateText_ shows
  std::string dateText_;
};

// Gives a new activity its identity, its dates and the paths of its log.
Activity newActivity(ActivityLogger::Job job, Activity activity);

}  // namespace kiv
