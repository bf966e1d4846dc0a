/*
 * Writes the lines of a job to a local file, and copies that file page by page to the storage
 * location. Both paths are worked out once, in the constructor, from the job, the backup set, the
 * start date and the UUID, so loggers made with the same values name the same places. writeLine()
 * opens the file for the first line and keeps it open, while saveToStorageLocationFS() reads it
 * back through its path.
 */
#include "kivagent/activity/ActivityLogger.h"

#include "backupset/format/BackupSetPaths.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/LocalFormats.h"
#include "core/base/Settings.h"
#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Random.h"
#include "core/io/FileInputStream.h"
#include "core/io/Files.h"
#include "platform/System.h"

namespace kiv {

static std::string localPath(ActivityLogger::Job job, Date startDate, const std::string& activityUUID) {
  const auto& constants = KivAgentConstants::shared();
  // Indexed by the enum, so the rows must keep the order of Job. Uploads share the directory of
  // downloads.
  const struct {
    const char* name;
    const std::string& directory;
  } jobs[] = {{"backup", constants.backupLogsDir},
              {"restore", constants.restoreLogsDir},
              {"delete", constants.deleteLogsDir},
              {"download", constants.downloadLogsDir},
              {"upload", constants.downloadLogsDir}};
  // Hundredths of a second, padded to 14 digits: 1,700,000,000.25 seconds become 00170000000025.
  const auto hundredths = startDate.time_since_epoch() / std::chrono::milliseconds(10);
  return fmt::format("{}/{}-{:014}-{}", jobs[job].directory, jobs[job].name, hundredths, activityUUID);
}

// The remote directory has the first five of twelve digits of the start second: 1,700,000,000 is
// padded to 001700000000 and cut to 00170. One such directory thus spans 10,000,000 seconds, about
// 116 days.
ActivityLogger::ActivityLogger(Job job, std::string_view backupSetUUID, Date startDate, std::string activityUUID)
    : activityUUID_(std::move(activityUUID)),
      localLogPath_(localPath(job, startDate, activityUUID_)),
      remoteLogDir_(fmt::format("{}/{:.5}/{}", BackupSetPaths(backupSetUUID).activityLogs(),
                                fmt::format("{:012}", wholeSecondsSince1970(startDate)), activityUUID_)) {}

void ActivityLogger::writeHeader(std::string_view jobName) {
  writeLine(fmt::format("{} activity started", jobName));
  writeLine(fmt::format("Kiv version {}", settings::kVersion));
  writeLine(System::productVersion().value_or("Unknown system"));
}

void ActivityLogger::writeLine(std::string_view text) {
  const std::lock_guard lock(mutex_);
  // Taken under the lock, so that a thread can't write an earlier time behind a later one just
  // because it waited.
  const Date date = now();
  // The text of the date is made anew only when the second changes, since many lines can fall into
  // one second.
  if (const int64_t second = wholeSecondsSince1970(date); second != second_) {
    second_ = second;
    dateText_ = logTextFromDate(date);
  }
  const std::string line = fmt::format("{} {}\n", dateText_, asUTF8(text));
  LOG_INFO("{}", std::string_view(line).substr(0, line.size() - 1));

  const auto write = [&]() -> Result<> {
    if (!file_) {
      TRY(ensureParentPathExists(localLogPath_));
      file_.emplace(localLogPath_, true);
    }
    return file_->writeFully(bytesOf(line));
  };
  if (const auto written = write(); !written) {
    LOG_ERROR("failed to write to {}: {}", localLogPath_, written.error());
    file_.reset();  // the next line tries anew
  }
}

Result<> ActivityLogger::saveToStorageLocationFS(const StorageLocationFS& slfs, std::optional<Date> retainUntil,
                                                 const Decryptor* decryptor, const Encryptor* encryptor) const {
  constexpr uint64_t kPageSize = 10'000'000;
  const auto stored = TRY(slfs.itemsByNameIfPresent(remoteLogDir_, nullptr));

  // With a key set of version 1, keys are neither read from a stored page nor passed on to the
  // next. With others, the decryptor must not be null.
  const bool objectsHaveKeys = encryptor && encryptor->keySet().encryptionVersion() != 1;
  const std::string prefix = activityUUID_ + "_page";  // network drives add files of their own to a directory
  std::optional<ObjectKeys> keys;
  // The names are sorted, so the first one not below the prefix is a page of this log, if there is
  // one.
  if (const auto first = stored.lower_bound(prefix);
      objectsHaveKeys && first != stored.end() && first->first.starts_with(prefix)) {
    const std::string path = remoteLogDir_ + "/" + first->first;
    keys = TRY(decryptor->objectKeys(TRY(slfs.contentsOfFileAtRelativePath(path, nullptr, nullptr))));
  }

  Buffer encrypted("activity log");
  // A page that is not full is the last. A log of exactly 20,000,000 bytes fills two pages, and
  // the third read finds nothing and ends the loop.
  for (uint64_t number = 0, length = kPageSize; length == kPageSize; ++number) {
    FileInputStream file(localLogPath_, number * kPageSize, kPageSize);
    const Bytes text = TRY(file.slurp(kPageSize));
    length = text.size();
    if (length == 0) break;

    const Bytes compressed = TRY(LZ4Compressor::lz4Deflate(text));
    ByteView page = compressed;
    if (encryptor) {
      page = encrypted.first(TRY(keys ? encryptor->encrypt(compressed, *keys, encrypted, true)
                                      : encryptor->encrypt(compressed, encrypted, true)));
      // The first page of a new log gets keys of its own, which are read back from it for the
      // pages that follow.
      if (objectsHaveKeys && !keys) keys = TRY(decryptor->objectKeys(page));
    }
    const std::string name = fmt::format("{}{:05}.dat", prefix, number);
    // A page counts as stored when the file there has the same size. Otherwise it is created again
    // under the same name.
    if (const auto old = stored.find(name); old != stored.end() && old->second.fileSize == page.size()) {
      LOG_DEBUG("not replacing log page {}", name);
      continue;
    }
    TRY(slfs.createFile(page, remoteLogDir_ + "/" + name, "STANDARD", retainUntil, nullptr, nullptr));
  }
  return {};
}

Activity newActivity(ActivityLogger::Job job, Activity activity) {
  activity.createdDate = activity.updatedDate = now();
  activity.uuid = stringWithRandomUUID();
  activity.message = "Initializing";
  // ActivityJob builds its logger from the same date, set and UUID, and so arrives at the same
  // paths if the job is the same.
  const ActivityLogger log(job, activity.backupSetUUID.value_or(""), *activity.createdDate, activity.uuid);
  activity.activityLogPath = log.localLogPath();
  activity.remoteActivityLogDir = log.remoteLogDir();
  return activity;
}

}  // namespace kiv
