#pragma once

#include <functional>
#include <map>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Json.h"
#include "core/base/Result.h"
#include "kivagent/cache/CacheFiles.h"
#include "kivagent/settings/PlanLasts.h"
#include "model/BackupPlan.h"
#include "model/StorageLocation.h"

namespace kiv {

// Measures the local cache: how much there is of each category of files, and how much of it is needed. Only reads. Each
// makes one report, on one thread; CacheUsageSummary has it as text.
class CacheUsageReport final {
 public:
  static constexpr std::string_view errorDomain = "CacheUsageReportErrorDomain";
  using Progress = std::function<void(std::string text)>;

  CacheUsageReport(std::vector<BackupPlan> allBackupPlans, std::vector<StorageLocation> allStorageLocations,
                   const PlanLastsStore& lasts, std::stop_token stop, Progress progress);

  Result<Json> generate();  // fails after a stop only: -7

 private:
  using Bytes = std::map<std::string, uint64_t, std::less<>>;  // by category or bucket

  Json backupSetJSON(const CachedBackupSet& set, const BackupPlan* plan);  // which may be null
  Json storageLocationJSON(int64_t dbId, const std::string& path);
  void addPlan(Json& record, const BackupPlan& plan) const;
  void addLastCleanup(Json& record, const CachedBackupSet& set) const;
  uint64_t bytesUnder(const std::string& path, std::string_view bucket);
  void add(uint64_t bytes, std::string_view category, std::string_view bucket);
  void addOrphanDir(const std::string& path, uint64_t bytes, std::string_view reason);

  const std::vector<BackupPlan> plans_;
  const std::vector<StorageLocation> locations_;
  const PlanLastsStore& lasts_;
  const std::stop_token stop_;
  const Progress progress_;
  const Json cleanupRuns_;

  Bytes categories_, buckets_;
  Json orphanDirs_ = Json::array();
  uint64_t walkErrorCount_ = 0;
};

}  // namespace kiv
