#pragma once

#include <string>
#include <string_view>

#include "backupset/format/BackupFolderInfo.h"
#include "backupset/format/BackupRecord.h"
#include "core/base/Date.h"
#include "model/Activity.h"
#include "model/BackupPlan.h"
#include "model/StorageLocation.h"

namespace kiv {

// Where the agent and its jobs announce changes: here each becomes the message that clients read. Called from any
// thread, with no lock held; nobody waits for a client.
class KivServerDelegate {
 public:
  virtual ~KivServerDelegate() = default;

  // Whether any client is connected. Ask first where a message is costly: a plan's takes a look into its index.
  virtual bool hasClients() const = 0;

  // `plan` is the plan's document with its stored size.
  void kivServerBackupPlanWasAdded(const Json& plan) { push("kivServerBackupPlanWasAdded", {{"backupPlan", plan}}); }
  void kivServerBackupPlanWasModified(const Json& plan) {
    push("kivServerBackupPlanWasModified", {{"backupPlan", plan}});
  }
  void kivServerBackupPlanNoBackupsForDays(const BackupPlan& plan, int64_t days) {
    push("kivServerBackupPlanNoBackupsForDays", {{"backupPlan", plan.toJSON()}, {"days", days}});
  }
  void kivServerStorageLocationWasAdded(const StorageLocation& location) {
    push("kivServerStorageLocationWasAdded", {{"storageLocation", location.toJSON()}});
  }
  void kivServerStorageLocationWasModified(const StorageLocation& location) {
    push("kivServerStorageLocationWasModified", {{"storageLocation", location.toJSON()}});
  }
  void kivServerActivityDidUpdate(const Activity& activity) {
    push("kivServerActivityDidUpdate", {{"activity", activity.toJSON()}});
  }
  // `config` must come without the passwords.
  void kivAgentConfigDidChange(const Json& config) { push("kivAgentConfigDidChange", {{"kivAgentConfig", config}}); }
  void kivServerCacheUsageReportSendDidFail(const std::string& errorMessage) {
    push("kivServerCacheUsageReportSendDidFail", {{"errorMessage", errorMessage}});
  }
  void kivServerLogLevelDidChange(int32_t logLevel) { push("kivServerLogLevelDidChange", {{"logLevel", logLevel}}); }
  void kivServerHideMenubarIconDidChange(bool value) {
    push("kivServerHideMenubarIconDidChange", {{"hideMenubarIcon", value}});
  }
  void kivServerAnimateMenubarIconDidChange(bool value) {
    push("kivServerAnimateMenubarIconDidChange", {{"animateMenubarIcon", value}});
  }
  void kivServerSuppressAllUserNotificationsDidChange(bool value) {
    push("kivServerSuppressAllUserNotificationsDidChange", {{"suppressAllUserNotifications", value}});
  }
  void kivServerFullDiskAccessWasRevoked() { push("kivServerFullDiskAccessWasRevoked", Json::object()); }
  void kivServerComputerRemovedFromSubscription(const StorageLocation& location) {
    push("kivServerComputerRemovedFromSubscription",
         {{"storageLocationDbId", location.dbId.value_or(0)}, {"storageLocationName", location.name.value_or("")}});
  }
  void kivServerBackupRecordWasCreated(int64_t storageLocationDbId, const BackupRecord& record) {
    if (!hasClients()) return;  // the message can be long
    push("kivServerBackupRecordWasCreated",
         {{"storageLocationDbId", storageLocationDbId}, {"json", record.toJSON(BackupRecord::Errors::counted)}});
  }
  void kivServerBackupRecordWasDeleted(int64_t storageLocationDbId, const std::string& backupSetUUID,
                                       const std::string& backupFolderUUID, Date creationDate) {
    Json message{{"storageLocationDbId", storageLocationDbId},
                 {"backupSetUUID", backupSetUUID},
                 {"backupFolderUUID", backupFolderUUID}};
    json::setDate(message, "creationDate", creationDate);
    push("kivServerBackupRecordWasDeleted", std::move(message));
  }
  void kivServerBackupFolderWasCreated(int64_t storageLocationDbId, const std::string& backupSetUUID,
                                       const BackupFolderInfo& folder) {
    push("kivServerBackupFolderWasCreated",
         {{"storageLocationDbId", storageLocationDbId}, {"backupSetUUID", backupSetUUID}, {"json", folder.toJSON()}});
  }
  void kivServerBackupFolderWasDeleted(int64_t storageLocationDbId, const std::string& backupSetUUID,
                                       const std::string& backupFolderUUID) {
    push("kivServerBackupFolderWasDeleted", {{"storageLocationDbId", storageLocationDbId},
                                             {"backupSetUUID", backupSetUUID},
                                             {"backupFolderUUID", backupFolderUUID}});
  }
  void kivServerDidRequestWiFiSSID() { push("kivServerDidRequestWiFiSSID", Json::object()); }

 private:
  virtual void push(std::string_view command, Json message) = 0;  // the command is not in the message yet
};

}  // namespace kiv
