#include "kivagent/store/ActivityTable.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "kivagent/activity/ActivityRows.h"

namespace kiv {

namespace {

// In this table dates are whole seconds.
std::optional<int64_t> seconds(const std::optional<Date>& date) {
  return date ? std::optional(wholeSecondsSince1970(*date)) : std::nullopt;
}

// Selects activities, with the highest severity of their errors as the last column.
std::string selectActivities(std::string_view condition) {
  return fmt::format("SELECT {}, (SELECT MAX(severity) FROM activity_errors WHERE activity_uuid = activities.uuid) "
                     "FROM activities WHERE {}",
                     kActivityColumns, condition);
}

Activity activityWithSeverity(const Statement& row) {
  static const int kSeverity = 1 + static_cast<int>(std::ranges::count(kActivityColumns, ','));
  auto activity = activityFromRow(row);
  activity.maxErrorSeverity = row.integer(kSeverity);
  return activity;
}

Error notFound() {
  return Error("KivServerErrorDomain", code::kNotFound, "activity not found");
}

}  // namespace

Result<> ActivityTable::insertActivity(const Activity& a) {
  std::optional<std::string> selectedKeys;
  if (!a.selectedKeys.empty()) selectedKeys = fmt::format("{}", fmt::join(a.selectedKeys, "\n"));
  const auto oldLogs = TRY(database_.inTransaction([&](Connection& db) -> Result<std::vector<std::string>> {
    // An activity that a wrong clock has dated in the future would stay the latest, and hide how the plan's backups go.
    TRY(db.execute(
        "UPDATE activities SET updated_time = ?1 WHERE type = ?2 AND backup_plan_id = ?3 AND updated_time > ?1",
        seconds(a.createdDate), a.type, a.backupPlanDbId));
    TRY(db.execute(
        "INSERT INTO activities (active, created_time, updated_time, data_version, uuid, type, sub_type, message, "
        "processed_bytes, total_bytes, processed_files, total_files, uploaded_bytes, uploaded_files_count, "
        "current_file, finished_time, snapshot_path, aborted, abort_reason, plan_uuid, backup_plan_id, "
        "storage_location_id, activity_log_path, remote_activity_log_dir, error_count, selected_keys, restore_option, "
        "restore_destination, restore_from_date) "
        "VALUES (1, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
        seconds(a.createdDate), seconds(a.updatedDate), a.dataVersion, a.uuid, a.type, a.subType, a.message,
        a.countOfBytes, a.totalBytes, a.countOfFiles, a.totalFiles, a.countOfBytesUploaded, a.countOfFilesUploaded,
        a.currentFile, seconds(a.finishedDate), a.snapshotPath, a.aborted, a.abortReason, a.backupSetUUID,
        a.backupPlanDbId, a.storageLocationDbId, a.activityLogPath, a.remoteActivityLogDir, a.errorCount, selectedKeys,
        a.restoreOption, a.restoreDestination, seconds(a.restoreFromDate)));
    // Two at a time: even if there are many, or the clock is wrong, little is deleted at once. While the backups have
    // more than a million errors, which take half a gigabyte, those go sooner that have kept many for long.
    const Date date = a.createdDate.value_or(Date());
    return allRows(db.query("DELETE FROM activities WHERE id IN (SELECT id FROM activities WHERE (created_time < ? OR "
                            "type = 'backup' AND (? - created_time) * error_count > 3600000000 AND "
                            "(SELECT SUM(error_count) FROM activities WHERE type = 'backup') > 1000000) AND "
                            "finished_time IS NOT NULL AND id NOT IN (SELECT MAX(id) FROM activities WHERE "
                            "type = 'backup' AND finished_time IS NOT NULL GROUP BY backup_plan_id) "
                            "ORDER BY created_time LIMIT 2) RETURNING activity_log_path",
                            date - std::chrono::years(1), date),
                   [](const Statement& row) { return row.text(0); });
  }));
  std::error_code ignored;
  for (const std::string& log : oldLogs) std::filesystem::remove(log, ignored);
  return {};
}

Result<> ActivityTable::updateActivity(const Activity& a) {
  return database_.inTransaction([&](Connection& db) -> Result<> {
    const auto changed = TRY(db.execute(
        "UPDATE activities SET updated_time = ?, message = ?, processed_bytes = ?, total_bytes = ?, "
        "processed_files = ?, total_files = ?, uploaded_bytes = ?, uploaded_files_count = ?, current_file = ?, "
        "finished_time = ?, aborted = ?, abort_reason = ?, pause_reason = ?, activity_log_path = ?, "
        "remote_activity_log_dir = ?, error_count = ?, sync_needed = 1 WHERE uuid = ?",
        seconds(a.updatedDate), a.message.value_or(""), a.countOfBytes, a.totalBytes, a.countOfFiles, a.totalFiles,
        a.countOfBytesUploaded, a.countOfFilesUploaded, a.currentFile, seconds(a.finishedDate), a.aborted,
        a.abortReason, a.pauseReason, a.activityLogPath, a.remoteActivityLogDir, a.errorCount, a.uuid));
    if (changed == 0) return fail(notFound());
    return {};
  });
}

Result<> ActivityTable::markUnfinishedActivitiesAsAborted(std::string_view type, const std::string& reason) {
  const auto current = wholeSecondsSince1970(now());
  return database_.inTransaction([&](Connection& db) -> Result<> {
    TRY(db.execute("UPDATE activities SET aborted = 1, abort_reason = ?, updated_time = ?, finished_time = ?, "
                   "sync_needed = 1 WHERE active = 1 AND type = ? AND finished_time IS NULL",
                   reason, current, current, type));
    return {};
  });
}

Result<std::vector<Activity>> ActivityTable::allActivities(std::optional<int64_t> limit) {
  return database_.inDatabase([&](Connection& db) {
    return allRows(
        db.query(selectActivities("active = 1 ORDER BY created_time DESC, id DESC LIMIT ?"), limit.value_or(-1)),
        activityWithSeverity);
  });
}

Result<std::vector<Activity>> ActivityTable::latestBackupActivities() {
  return database_.inDatabase([](Connection& db) {
    return allRows(db.query(selectActivities("active = 1 AND type = 'backup' AND (backup_plan_id, updated_time) IN "
                                             "(SELECT backup_plan_id, MAX(updated_time) FROM activities "
                                             "WHERE type = 'backup' GROUP BY backup_plan_id) ORDER BY id DESC")),
                   activityWithSeverity);
  });
}

Result<Activity> ActivityTable::activityWithUUID(const std::string& uuid) {
  return database_.inDatabase([&](Connection& db) -> Result<Activity> {
    auto row = TRY(db.query(selectActivities("uuid = ?"), uuid));
    if (!TRY(row.next())) return fail(notFound());
    return activityWithSeverity(row);
  });
}

Result<std::vector<Activity>> ActivityTable::activitiesUnfinishedOrUpdatedSince(Date date) {
  return database_.inDatabase([&](Connection& db) {
    return allRows(
        db.query(selectActivities("active = 1 AND (finished_time IS NULL OR updated_time > ?) ORDER BY id"), date),
        activityWithSeverity);
  });
}

Result<std::vector<Activity>> ActivityTable::activitiesToSync(Connection& db) {
  return allRows(db.query(selectActivities("sync_needed = 1 ORDER BY id")), activityWithSeverity);
}

// --- Errors ---

Result<> ActivityTable::insertActivityErrors(const std::vector<ActivityError>& errors,
                                             const std::string& activityUUID) {
  if (errors.empty()) return {};
  return database_.inTransaction([&](Connection& db) -> Result<> {
    for (const auto& e : errors)
      TRY(db.execute("INSERT INTO activity_errors (activity_uuid, severity, error_domain, error_code, error_message, "
                     "local_path, relative_path, volume_name, disk_identifier, backup_folder_uuid, path_is_directory, "
                     "aggregated_count, created_time) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
                     activityUUID, e.severity, e.errorDomain, e.errorCode, e.errorMessage, e.localPath, e.relativePath,
                     e.volumeName, e.diskIdentifier, e.backupFolderUUID, e.pathIsDirectory, e.aggregatedCount,
                     e.createdDate.value_or(now())));
    return {};
  });
}

Result<std::vector<ActivityError>> ActivityTable::activityErrors(const std::string& activityUUID,
                                                                 std::optional<int64_t> limit) {
  return database_.inDatabase([&](Connection& db) {
    return allRows(db.query(fmt::format("SELECT {} FROM activity_errors WHERE activity_uuid = ? ORDER BY id LIMIT ?",
                                        kActivityErrorColumns),
                            activityUUID, limit.value_or(-1)),
                   activityErrorFromRow);
  });
}

Result<Json> ActivityTable::activityErrorsSummary(const std::string& activityUUID) {
  return database_.inDatabase([&](Connection& db) -> Result<Json> {
    Json bySeverity = Json::object();
    int64_t total = 0;
    auto severities = TRY(db.query(
        "SELECT severity, COUNT(*) FROM activity_errors WHERE activity_uuid = ? GROUP BY severity", activityUUID));
    while (TRY(severities.next())) {
      const std::string label(ActivityError{.severity = severities.integer(0)}.severityLabel());
      const int64_t count = severities.integer(1);
      bySeverity[label] = bySeverity.value(label, int64_t{0}) + count;
      total += count;
    }
    if (total == 0) return Json();
    auto folders = TRY(db.query(
        "SELECT COUNT(DISTINCT backup_folder_uuid) FROM activity_errors WHERE activity_uuid = ?", activityUUID));
    TRY(folders.next());
    return Json{{"total", total}, {"bySeverity", bySeverity}, {"backupFolders", folders.integer(0)}};
  });
}

}  // namespace kiv
