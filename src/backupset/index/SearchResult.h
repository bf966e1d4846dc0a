#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "backupset/format/BackupRecord.h"

namespace kiv {

// One hit of a search, or an error because of which hits may be missing.
struct SearchResult {
  std::optional<Error> error;  // when set, nothing else is
  std::shared_ptr<const BackupRecord> backupRecord;
  std::string relativePath;  // below the record's root: "/Documents/a.txt"
  int64_t storageLocationDbId = 0;

  Json toJSON() const;
};

}  // namespace kiv
