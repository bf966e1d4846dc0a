#pragma once

#include <sys/stat.h>

#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "model/BackupPlan.h"

// What lies in the agent's cache:
//
//   {application support}/cache.noindex/backups/{storage location}/{backup set}/backupset.db
//                                                                              /files/{backup set}/...
//                                      /storageLocations/{storage location}/...
//
// Others change the cache all the time, so a file that is gone before its turn is no error. Other failures are logged
// and counted.
namespace kiv {

std::string cacheRoot();

struct CachedBackupSet {
  int64_t storageLocationDbId = 0;
  std::string backupSetUUID;

  std::string key() const;  // as the records of clean-ups name it
  std::string cacheDir() const;
  std::string filesDir() const;
  bool isOf(const BackupPlan& plan) const {
    return plan.planUUID == backupSetUUID && plan.storageLocationDbId == storageLocationDbId;
  }
  auto operator<=>(const CachedBackupSet&) const = default;
};
std::vector<CachedBackupSet> cachedBackupSets();

// The number that a storage location's directory is named after.
std::optional<int64_t> storageLocationDbIdFromDirName(std::string_view name);
// Whether a directory was renamed to be deleted, which appends a UUID.
bool isRenamedForDeletion(std::string_view name);

bool isDirectory(const std::string& path);
std::vector<std::string> sortedNamesInDirectory(const std::string& path, uint64_t& errorCount);

// Visits the regular files below the directory, with their paths there, until a stop. Follows no links, and stays on
// the volume. The path may also be that of a file, which is then visited with an empty one.
using VisitFile = std::function<void(std::string_view relativePath, const struct stat& status)>;
void forEachFileBelow(const std::string& directory, const std::stop_token& stop, uint64_t& errorCount,
                      const VisitFile& visit);
inline uint64_t allocatedBytes(const struct stat& status) {
  return static_cast<uint64_t>(status.st_blocks) * 512;
}

// Deletes a directory with all that is in it, until a stop.
void deleteDirectory(const std::string& path, const std::stop_token& stop, uint64_t& errorCount);

}  // namespace kiv
