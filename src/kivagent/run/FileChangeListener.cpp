#include "kivagent/run/FileChangeListener.h"

#include <algorithm>
#include <filesystem>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/base/Sleep.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"
#include "platform/FileStatus.h"

namespace kiv {

namespace {

constexpr std::chrono::days kFullScanInterval{7};
constexpr double k2001 = 978'307'200;  // in seconds since 1970

// The dates of the plans' last complete full scans. A JSON file: seconds since 2001, by plan id.
class FileChangeLasts {
 public:
  explicit FileChangeLasts(const std::string& path) : path_(path) {
    const auto bytes = contentsOfFile(path);
    if (!bytes && bytes.error().isNotFound()) return;
    const auto dates = bytes ? json::parse(*bytes) : fail(bytes.error());
    // Without the dates every plan is scanned, which writes them anew.
    if (!dates || !dates->is_object())
      LOG_ERROR("error reading file change lasts: {}", dates ? "not a JSON object" : dates.error().description());
    else
      dates_ = *dates;
  }

  std::optional<Date> lastFullScanDateForId(int64_t planDbId) const {
    const auto seconds = json::number(dates_, std::to_string(planDbId));
    return seconds ? std::optional(dateFromSeconds(*seconds + k2001)) : std::nullopt;
  }
  void setLastFullScanDate(Date date, int64_t planDbId) {
    dates_[std::to_string(planDbId)] = secondsSince1970(date) - k2001;
  }
  Result<> save() const {
    TRY(ensureParentPathExists(path_));
    return writeAtomically(path_, bytesOf(json::write(dates_)), 0644);
  }

 private:
  const std::string& path_;
  Json dates_ = Json::object();
};

std::string realPath(const std::string& path) {
  std::error_code error;
  const auto real = std::filesystem::weakly_canonical(path, error);
  return error ? path : real.string();
}

}  // namespace

FileChangeListener::FileChangeListener(std::unique_ptr<FileSystemEvents> events,
                                       const std::string& applicationSupportDir)
    : events_(std::move(events)),
      ignoredPath_(realPath(applicationSupportDir)),
      lastsPath_(stringByAppendingPathComponent(applicationSupportDir, "file_change_lasts.dat")) {
  if (!events_) return;
  reader_ = std::jthread([this](std::stop_token stop) {
    // Files that are written all the time would keep this thread busy without a pause. But the more events are waiting,
    // the longer the kernel holds up whoever causes the next one: some 500 each time are a good measure.
    constexpr std::chrono::milliseconds kShortest(10), kLongest(1000);
    auto pause = kLongest;
    while (events_->waitForEvents(stop)) {
      {
        const std::lock_guard lock(readMutex_);
        const FileSystemChanges changes = events_->read();
        add(changes);
        pause = std::clamp(pause * 500 / (changes.countOfEvents + 1), kShortest, kLongest);
      }
      sleepUntil(stop, std::chrono::steady_clock::now() + pause);
    }
  });
}

void FileChangeListener::add(const FileSystemChanges& changes) {
  const Date today = now();
  std::vector<std::pair<std::string, Date>> moved;
  for (const std::string& path : changes.moved)
    if (const auto status = FileStatus::ofPath(path)) moved.emplace_back(path, dateFromTimespec(status->creationTime));

  const std::lock_guard lock(mutex_);
  for (auto& [planDbId, plan] : plans_) {
    for (const auto& [path, created] : moved)
      if (created < plan.checkpoint || created > today) plan.moved.addSubtreeRealPath(path);
    for (const std::string& path : changes.subtrees)
      if (!isAtOrBelow(path, ignoredPath_)) plan.changes.addSubtreeRealPath(path);
    for (const std::string& path : changes.directories)
      if (!isAtOrBelow(path, ignoredPath_)) plan.changes.addScanDirectoryRealPath(path);
  }
}

ChangedDirSet FileChangeListener::saveCheckpointForId(int64_t planDbId, const std::string& planUUID) {
  const std::lock_guard readLock(readMutex_);
  const auto lastFullScan = FileChangeLasts(lastsPath_).lastFullScanDateForId(planDbId);
  const Date today = now();
  // A date in the future was written while the clock was wrong.
  const bool isDue = !lastFullScan || *lastFullScan > today || today - *lastFullScan >= kFullScanInterval;
  if (isDue) LOG_INFO("ChangedDirSet {} ({}): full scan needed", planUUID, planDbId);
  if (events_) {
    add(events_->openFiles());
    add(events_->read());
  }

  std::unique_lock lock(mutex_);
  const auto [plan, isFirst] = plans_.try_emplace(planDbId);
  ChangedDirSet changes = std::exchange(plan->second.changes, {});
  plan->second.moved = {};
  plan->second.checkpoint = today;
  lock.unlock();
  if (isFirst || isDue || !events_) changes.addSubtreeRealPath("/");
  LOG_INFO("ChangedDirSet {} ({}) checkpointed; changed dirs: {}", planUUID, planDbId, changes.description());
  return changes;
}

ChangedDirSet FileChangeListener::takeMovedDirs(int64_t planDbId) {
  const std::lock_guard readLock(readMutex_);
  if (events_) add(events_->read());
  const std::lock_guard lock(mutex_);
  return std::exchange(plans_[planDbId].moved, {});
}

void FileChangeListener::checkFolder(ChangedDirSet& changes, int64_t planDbId, const std::string& backupFolderUUID,
                                     const std::string& localPath,
                                     const std::optional<std::string>& latestCompleteRecord) const {
  const bool isReal = slashed(realPath(localPath)) == slashed(localPath);
  const std::lock_guard lock(mutex_);
  const auto plan = plans_.find(planDbId);
  if (isReal && latestCompleteRecord && plan != plans_.end()) {
    const auto record = plan->second.records.find(backupFolderUUID);
    if (record != plan->second.records.end() && record->second == *latestCompleteRecord) return;
  }
  changes.addSubtreeRealPath(localPath);
}

void FileChangeListener::changedDirSetDidBackUpCompletely(const ChangedDirSet& changes, int64_t planDbId,
                                                          const std::string& planUUID, Records records) {
  LOG_INFO("ChangedDirSet {} ({}): backup did complete", planUUID, planDbId);
  {
    const std::lock_guard lock(mutex_);
    plans_[planDbId].records = std::move(records);
  }
  if (!changes.containsRootDirectory()) return;
  LOG_INFO("ChangedDirSet {} ({}): updating last full scan date", planUUID, planDbId);
  const std::lock_guard lock(readMutex_);
  FileChangeLasts lasts(lastsPath_);
  lasts.setLastFullScanDate(now(), planDbId);
  if (const auto saved = lasts.save(); !saved) LOG_ERROR("error saving file change lasts: {}", saved.error());
}

void FileChangeListener::changedDirSetDidNotBackUpCompletely(const ChangedDirSet& changes, int64_t planDbId,
                                                             const std::string& planUUID, Records records) {
  LOG_INFO("ChangedDirSet {} ({}): backup did not complete; re-adding directories to checkpoint: {}", planUUID,
           planDbId, changes.description());
  std::unique_lock lock(mutex_);
  Plan& plan = plans_[planDbId];
  plan.changes.unionChangedDirSet(changes);
  for (auto& [backupFolderUUID, record] : records) plan.records[backupFolderUUID] = std::move(record);
  const size_t total = plan.changes.size();
  lock.unlock();
  LOG_INFO("ChangedDirSet {} ({}): backup did not complete; total changed directories now = {}", planUUID, planDbId,
           total);
}

void FileChangeListener::addChangedDirWithRealPath(const std::string& path) {
  const std::lock_guard lock(mutex_);
  for (auto& [planDbId, plan] : plans_) plan.changes.addSubtreeRealPath(path);
}

}  // namespace kiv
