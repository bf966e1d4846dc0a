#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "backupset/index/BackupSetDB.h"
#include "core/base/Date.h"

namespace kiv {

// How much backup sets hold, by their indexes. Reading that can take seconds, and clients ask often, so the figures are
// kept until the index changes. The agent has one of these; any thread may use it.
class IndexFigures final {
 public:
  struct Figures {
    uint64_t totalStoredBytes = 0;
    BackupRecordTotals records;
    Date date;  // when they were read
  };
  // Returns nothing while the index doesn't hold the whole set.
  Result<std::optional<Figures>> forBackupSet(int64_t storageLocationDbId, const std::string& backupSetUUID,
                                              const std::string& storageLocationProviderType);
  // To be called at the end of a run, during which old figures may have been kept.
  void runDidEnd(int64_t storageLocationDbId, const std::string& backupSetUUID);

 private:
  struct Kept {
    std::string state;  // of the file when they were read
    std::chrono::steady_clock::time_point fresh;
    std::optional<Figures> figures;
  };

  std::mutex mutex_;  // guards kept_; not held while an index is read
  std::map<std::string, Kept> kept_;
};

}  // namespace kiv
