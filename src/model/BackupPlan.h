#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/base/Result.h"
#include "core/net/NetworkInterface.h"
#include "model/BackupFolderPlan.h"

namespace kiv {

// What to back up, where to, when, and for how long to keep it. Its JSON document is stored by the agent, exchanged
// with clients and kept in every backup record.
struct BackupPlan {
  bool active = false;
  bool managed = false;
  std::optional<std::string> proGroupUUID;
  int64_t version = 0;
  std::optional<int64_t> planDbId;
  std::optional<Date> creationDate;
  std::optional<Date> updatedDate;
  std::optional<int64_t> storageLocationDbId;
  bool isEncrypted = false;
  Json scheduleJSON;
  bool retainAll = false;
  int64_t retainHours = 0;
  int64_t retainDays = 0;
  int64_t retainWeeks = 0;
  int64_t retainMonths = 0;
  bool useAPFSSnapshots = false;
  bool keepDeletedFiles = false;
  bool wakeForBackup = false;
  bool preventSleep = false;
  bool notifyOnError = false;
  bool notifyOnSuccess = false;
  Json transferRateJSON;
  bool includeNetworkInterfaces = false;
  std::set<NetworkInterface> excludedNetworkInterfaces;
  bool includeWiFiNetworks = false;
  std::set<std::string> excludedWiFiNetworkNames;
  Json emailReportJSON;
  // The "type" in emailReportJSON when the online service sends the mail. Storage locations of that service have a type
  // of the same text.
  static constexpr const char* kEmailThroughService = "kivpremium";
  std::optional<int64_t> noBackupsAlertDays;
  std::optional<std::string> name;
  std::string planUUID;     // names the backup set
  int64_t threadCount = 0;  // less than 1 means 1
  // What becomes of files whose contents are only in the cloud. Any other number reports them, too.
  enum : int32_t { kReportDatalessFiles = 0, kIgnoreDatalessFiles = 1, kReadDatalessFiles = 2 };
  int32_t datalessFilesOption = kReportDatalessFiles;
  bool pauseOnBattery = false;
  bool includeNewVolumes = false;
  bool useBuzhash = false;
  std::optional<double> budgetGB;
  std::optional<double> budgetDollars;
  int64_t cpuUsage = 0;
  std::optional<std::string> preflightScript;
  std::optional<std::string> postflightScript;
  bool needsKiv5Buckets = false;
  bool kiv5UseS3IA = false;
  bool includeFileListInActivityLog = false;
  bool objectLockAvailable = false;
  std::optional<int64_t> objectLockDays;
  uint64_t objectLockUpdateIntervalDays = 0;
  std::map<std::string, BackupFolderPlan> backupFolderPlansByUUID;
  std::optional<Date> lastBackedUp;
  bool syncNeeded = false;  // from the database row, not part of the document
  bool backupSetIsInitialized = false;
  bool createdAtProConsole = false;
  bool backupFolderPlanMountPointsAreInitialized = false;
  bool preventBackupOnConstrainedNetworks = false;
  bool preventBackupOnExpensiveNetworks = false;
  // The agent adds these two for its clients: fromJSON reads them, but they are not part of the document.
  bool hasBeenRun = false;
  std::optional<int64_t> totalStoredBytes;

  static BackupPlan fromJSON(const Json& json, Form form = Form::agent, std::string* misread = nullptr);
  Json toJSON() const;
  // A new plan for all drives. The agent's has no planUUID yet.
  static BackupPlan withDefaults(Form form = Form::agent);
  // A copy made through the JSON document, which loses syncNeeded and fractions of seconds.
  BackupPlan documentCopy() const { return fromJSON(toJSON()); }
  // To the agent, plans are equal when they back up the same things in the same way; to a client, when their documents
  // are equal.
  bool isEqualToBackupPlan(const BackupPlan& other, Form form = Form::agent) const;

  // After how many steps a job sleeps for a moment, so that it keeps to cpuUsage; 0: it never sleeps. The default
  // factor is for removing data.
  int64_t iterationsBetweenSleeps(double factor = 0.09) const {
    return cpuUsage > 99 ? 0 : static_cast<int64_t>(static_cast<double>(cpuUsage) * factor);
  }

  // The columns of a database row. They take precedence over the document.
  struct Row {
    bool active = false;
    int64_t id = 0;
    std::optional<std::string> json;
    bool syncNeeded = false;
    std::optional<double> lastBackedUp;  // seconds since 1970
  };
  static Result<BackupPlan> fromRow(const Row& row);
};

// Saves plans, and returns the saved copy. The agent's database implements this.
class PlanStore {
 public:
  virtual ~PlanStore() = default;
  virtual Result<BackupPlan> saveBackupPlan(const BackupPlan& plan) = 0;
};

}  // namespace kiv
