#include "kivagent/management/SyncCommands.h"

#include <algorithm>

#include "backupset/format/BackupSetPaths.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"
#include "kivagent/management/ReceivedLocation.h"
#include "kivagent/management/SyncCycle.h"
#include "kivagent/management/SyncReply.h"
#include "kivagent/server/BackupSetJobs.h"
#include "kivagent/server/Plans.h"
#include "online/LogFileSender.h"

namespace kiv {
namespace {

constexpr size_t kMostEntries = 200;

std::unexpected<Error> failed(std::string text) {
  return fail(SyncCycle::errorDomain, -1, std::move(text));
}

Json responseTo(const std::string& commandUUID, const Result<>& result) {
  Json response{{"status", result ? "success" : "error"}};
  if (!commandUUID.empty()) response["commandUUID"] = commandUUID;
  if (!result) response["error"] = result.error().toJSON();
  return response;
}

}  // namespace

SyncCommands::SyncCommands(KivServer& server)
    : server_(server), path_(server.constants.applicationSupportDir + "/proCommands.json") {
  const auto content = contentsOfFile(path_);
  if (!content && content.error().isNotFound()) return;
  const auto json = content ? json::parse(*content) : fail(content.error());
  if (!json || !json->is_array()) {
    LOG_ERROR("failed to read what became of earlier commands: {}",
              json ? path_ + " is damaged" : json.error().description());
    return;
  }
  for (const Json& object : *json) {
    Entry entry{.commandUUID = json::text(object, "commandUUID").value_or(""),
                .isSent = json::truth(object, "isSent").value_or(false),
                .storageLocationDbId = json::integer(object, "storageLocationId")};
    const Json* const response = json::object(object, "response");
    entry.response = response ? *response
                              : responseTo(entry.commandUUID,
                                           failed("The agent ended while it carried out this command. It may have been "
                                                  "carried out in part, and is not repeated."));
    entries_.push_back(std::move(entry));
  }
}

Result<> SyncCommands::save() const {
  Json json = Json::array();
  for (const Entry& entry : entries_) {
    Json object{{"commandUUID", entry.commandUUID}, {"isSent", entry.isSent}};
    if (!entry.response.is_null()) object["response"] = entry.response;
    json::setIfPresent(object, "storageLocationId", entry.storageLocationDbId);
    json.push_back(std::move(object));
  }
  return writeAtomically(path_, bytesOf(json::write(json)), 0600);
}

void SyncCommands::saveOrLog() const {
  if (const auto saved = save(); !saved) LOG_ERROR("failed to note what became of a command: {}", saved.error());
}

Json SyncCommands::responses() const {
  Json responses = Json::array();
  for (const Entry& entry : entries_)
    if (!entry.isSent) responses.push_back(entry.response);
  return responses;
}

void SyncCommands::responsesWereSent() {
  if (std::ranges::all_of(entries_, &Entry::isSent)) return;
  for (Entry& entry : entries_) entry.isSent = true;
  saveOrLog();
}

void SyncCommands::run(const Json& commands, const RSAKey& groupKey, OpDelegate& opDelegate) {
  for (const Json& command : commands) {
    const std::string uuid = json::text(command, "commandUUID").value_or("");
    const auto known = uuid.empty() ? entries_.end() : std::ranges::find(entries_, uuid, &Entry::commandUUID);
    if (known != entries_.end()) {
      known->isSent = false;
      continue;
    }
    while (entries_.size() >= kMostEntries && entries_.front().isSent && !entries_.front().storageLocationDbId)
      entries_.pop_front();
    Entry& entry = entries_.emplace_back(Entry{.commandUUID = uuid});
    Result<> result = save();
    const Json* const props = json::object(command, "props");
    if (result) result = run(props ? *props : Json::object(), groupKey, opDelegate, entry);
    if (!result) LOG_ERROR("command {} of the management service failed: {}", uuid, result.error());
    entry.response = responseTo(uuid, result);
    saveOrLog();
  }
}

// --- The commands ---

Result<> SyncCommands::run(const Json& props, const RSAKey& groupKey, OpDelegate& opDelegate, Entry& entry) {
  const std::string name = json::text(props, "command").value_or("");
  const std::string planUUID = json::text(props, "backupPlanUUID").value_or("");
  if (name == "backUpNow") {
    const auto plan = TRY(backupPlanWithUUID(server_, planUUID));
    if (!plan.active) return failed(fmt::format("failed to start backup plan {}: backup plan was deleted", planUUID));
    return startBackupPlan(server_, plan.planDbId.value_or(0), RunRequest::kBackup);
  }
  if (name == "stopBackup") {
    const auto plan = backupPlanWithUUID(server_, planUUID);
    if (!plan) return failed(fmt::format("failed to stop backup plan {}: {}", planUUID, plan.error().description()));
    return stopBackupPlan(server_, plan->planDbId.value_or(0));
  }
  if (name == "startRestoreJob") return startRestore(props, groupKey, entry);
  if (name == "sendAgentLogToSupport") {
    const auto emailAddress = json::text(props, "emailAddress");
    if (!emailAddress) return failed("missing email address");
    const KivService service(server_.services, &opDelegate);
    return LogFileSender(service, server_.constants).sendAgentLogFiles(emailAddress);
  }
  return failed("unknown command: " + name);
}

Result<> SyncCommands::startRestore(const Json& props, const RSAKey& groupKey, Entry& entry) {
  const Json* const object = json::object(props, "storageLocation");
  if (!object) return failed("missing 'storageLocation' parameter in start-restore-job command");
  const std::string backupSetUUID = json::text(props, "backupSetUUID").value_or("");
  if (!BackupSetPaths::isBackupSetUUID(backupSetUUID))
    return failed("missing or invalid 'backupSetUUID' parameter in start-restore-job command");
  for (const char* key : {"backupRecordRelativePath", "selectedRelativePaths", "destinationPath"})
    if (!props.contains(key)) return failed(fmt::format("missing '{}' parameter in start-restore-job command", key));
  const auto encryptionPassword =
      TRY(receivedText(props, "encryptedEncryptionPassword", groupKey, "encryptionPassword is not a string"));

  ReceivedLocation received = TRY(ReceivedLocation::open(*object, groupKey));
  received.location.active = false;  // no user sees it
  received.location = TRY(server_.locations.saveStorageLocation(received.location, ChangedBy::service));
  const int64_t locationDbId = received.location.dbId.value();
  entry.storageLocationDbId = locationDbId;
  TRY(save());
  TRY(received.storeSecrets(server_));
  if (received.privateKey) TRY(server_.locations.saveStorageLocation(received.location, ChangedBy::service));

  Json params{{"storageLocationId", locationDbId},
              {"planUUID", backupSetUUID},
              {"backupRecordRelativePath", props["backupRecordRelativePath"]},
              {"selectedRelativePaths", props["selectedRelativePaths"]},
              {"overwriteExistingFiles", json::text(props, "overwriteOption") == "overwrite"},
              {"destinationParams", {{"path", props["destinationPath"]}, {"restoreOption", "custom"}}}};
  json::setIfPresent(params, "encryptionPassword", encryptionPassword);
  // The service sends a password even for sets that are not encrypted.
  const auto plan = backupPlanWithUUID(server_, backupSetUUID);
  if (!plan && !plan.error().isNotFound()) return fail(plan.error());
  const Activity activity = TRY(startRestoreJob(server_, params, plan && plan->active && plan->isEncrypted));
  restoreUUIDs_[locationDbId] = activity.uuid;
  return {};
}

void SyncCommands::forgetEndedRestores() {
  bool hasChanged = false;
  for (Entry& entry : entries_) {
    if (!entry.storageLocationDbId) continue;
    const int64_t dbId = *entry.storageLocationDbId;
    // A restore without an activity never began, or ended with an earlier agent.
    if (const auto found = restoreUUIDs_.find(dbId); found != restoreUUIDs_.end()) {
      const auto activity = server_.activities.activityWithUUID(found->second);
      if (activity && !activity->finishedDate) continue;
    }
    const auto location = server_.locations.storageLocationWithDbId(dbId);
    // The group may have added this location for good since: then its secrets stay.
    const auto deleted = location && !location->active ? server_.locations.deleteSecrets(*location) : Result<>();
    if (!deleted) LOG_ERROR("failed to delete the passwords of a restore: {}", deleted.error());
    restoreUUIDs_.erase(dbId);
    entry.storageLocationDbId.reset();
    hasChanged = true;
  }
  if (hasChanged) saveOrLog();
}

}  // namespace kiv
