/*
 * Pairs each list of columns with the function that reads its rows; a query must select the list
 * in just this order, because the functions go by position, not by name.
 */
#pragma once

#include <string_view>

#include "core/sqlite/Database.h"
#include "model/Activity.h"
#include "model/ActivityError.h"

// How the agent's database holds activities and their errors: the columns to select, and what their rows say.
namespace kiv {

// The three JSON columns must stay last: activityFromRow() reads them after the 29 that go
// straight into fields.
inline constexpr std::string_view kActivityColumns =
    "created_time, updated_time, data_version, uuid, type, sub_type, message, processed_bytes, processed_files, "
    "total_bytes, total_files, uploaded_bytes, uploaded_files_count, current_file, finished_time, snapshot_path, "
    "aborted, abort_reason, plan_uuid, backup_plan_id, storage_location_id, activity_log_path, "
    "remote_activity_log_dir, error_count, restore_from_date, selected_keys, restore_option, restore_destination, "
    "pause_reason, snapshot_json, backup_record_json, kiv5_commit_json";
Activity activityFromRow(const Statement& row);

// Read by position, from 0 for severity to 11 for created_time.
inline constexpr std::string_view kActivityErrorColumns =
    "severity, error_domain, error_code, error_message, local_path, relative_path, volume_name, disk_identifier, "
    "backup_folder_uuid, path_is_directory, aggregated_count, created_time";
ActivityError activityErrorFromRow(const Statement& row);

}  // namespace kiv
