#include "backupset/index/SearchResult.h"

namespace kiv {

Json SearchResult::toJSON() const {
  if (error) return {{"error", error->toJSON()}};
  return {{"backupRecord", backupRecord->toJSON()},
          {"relativePath", relativePath},
          {"storageLocationDbId", storageLocationDbId}};
}

}  // namespace kiv
