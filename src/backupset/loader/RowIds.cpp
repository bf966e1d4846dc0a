#include "backupset/loader/RowIds.h"

#include <algorithm>

#include "backupset/index/BlobIndex.h"
#include "backupset/index/Names.h"
#include "backupset/index/Upkeep.h"
#include "core/base/ZoLog.h"

namespace kiv {

void RowIds::beginTransaction(Connection& db) {
  const auto version = dataVersion(db);
  if (!version)
    LOG_ERROR("failed to read backup set DB data_version; dropping pack file id cache: {}", version.error());
  else if (dataVersion_ && dataVersion_ != *version)
    LOG_INFO("backup set DB was modified by another connection; dropping pack file id cache");
  if (!version || dataVersion_ != *version) forget();
  dataVersion_ = version ? std::optional(*version) : std::nullopt;
}

void RowIds::forget() {
  packFiles_.clear();
  names_.clear();
}

// Forgets all ids when there are many, to limit the memory. Those that are needed again are soon back.
static Result<int64_t> keep(std::unordered_map<std::string, int64_t>& ids, const std::string& key, Result<int64_t> id) {
  constexpr size_t kMost = 100'000;
  if (ids.size() >= kMost) ids.clear();
  if (id) ids.emplace(key, *id);
  return id;
}

Result<int64_t> RowIds::dbIdForPackFileWithRelativePath(Connection& db, const std::string& relativePath) {
  if (const auto known = packFiles_.find(relativePath); known != packFiles_.end()) return known->second;
  return keep(packFiles_, relativePath, selectDbIdForPackFileWithRelativePath(db, relativePath, &stats_));
}

Result<int64_t> RowIds::dbIdForNamedPackFileWithRelativePath(Connection& db, const std::string& relativePath) {
  auto dbId = dbIdForPackFileWithRelativePath(db, relativePath);
  if (dbId || !dbId.error().isNotFound() || !isInDamagedDirectory(relativePath)) return dbId;
  const bool isLargePack = relativePath.contains("/largeblobpacks/");
  return keep(packFiles_, relativePath,
              insertCommittedPackFileWithRelativePath(db, relativePath, isLargePack, "STANDARD", 0, {}, {}, {}));
}

bool RowIds::isInDamagedDirectory(const std::string& relativePath) const {
  return std::ranges::any_of(damagedDirectories_,
                             [&](const auto& directory) { return relativePath.starts_with(directory + "/"); });
}

Result<int64_t> RowIds::selectOrInsertDbIdForName(Connection& db, const std::string& name) {
  const auto start = DBLStats::start();
  if (const auto known = names_.find(name); known != names_.end()) {
    stats_.recordBucket(DBLStats::kNameLookup, start, true);
    return known->second;
  }
  return keep(names_, name, kiv::selectOrInsertDbIdForName(db, name, &stats_));
}

}  // namespace kiv
