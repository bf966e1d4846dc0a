#include "kivagent/server/IndexFigures.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include "backupset/index/BackupSetDB.h"
#include "backupset/read/CachedFile.h"

namespace kiv {
namespace {

// This text changes with every change of the index. It is empty when there is no index.
std::string stateOfIndex(const std::string& path) {
  std::string state;
  for (const char* suffix : {"", "-wal"}) {
    struct stat status {};
    if (::stat((path + suffix).c_str(), &status) != 0 || status.st_size == 0) continue;
    state += fmt::format("{} {} {}.{} ", status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
  }
  return state;
}

Result<std::optional<IndexFigures::Figures>> readFigures(const std::string& cacheDir, const std::string& providerType) {
  const auto index = TRY(BackupSetDB::open(cacheDir, providerType));
  if (!TRY(index->isInitialized())) return std::nullopt;
  IndexFigures::Figures figures{.date = now()};
  figures.totalStoredBytes = TRY(index->totalStoredBytes());
  figures.records = TRY(index->backupRecordTotals());
  return figures;
}

}  // namespace

Result<std::optional<IndexFigures::Figures>> IndexFigures::forBackupSet(
    int64_t storageLocationDbId, const std::string& backupSetUUID, const std::string& storageLocationProviderType) {
  const auto cacheDir = CachedFile::cacheDirForStorageLocationDbId(storageLocationDbId, backupSetUUID);
  const auto state = stateOfIndex(BackupSetDB::dbPath(cacheDir));
  if (state.empty()) return std::nullopt;

  const auto start = std::chrono::steady_clock::now();
  {
    const std::lock_guard lock(mutex_);
    const auto kept = kept_.find(cacheDir);
    if (kept != kept_.end() && (kept->second.state == state || start < kept->second.fresh)) return kept->second.figures;
  }
  auto figures = TRY(readFigures(cacheDir, storageLocationProviderType));
  // During a run the index changes all the time, so the figures stay fresh for nine times as long as it took to read
  // them.
  const auto end = std::chrono::steady_clock::now();
  const std::lock_guard lock(mutex_);
  kept_[cacheDir] = {state, end + 9 * (end - start), figures};
  return figures;
}

void IndexFigures::runDidEnd(int64_t storageLocationDbId, const std::string& backupSetUUID) {
  const std::lock_guard lock(mutex_);
  kept_.erase(CachedFile::cacheDirForStorageLocationDbId(storageLocationDbId, backupSetUUID));
}

}  // namespace kiv
