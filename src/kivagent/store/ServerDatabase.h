#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>

#include "core/sqlite/Database.h"

namespace kiv {

// Columns of backup_plans that only earlier releases use. They take no NULL, so a new row has '' and 0 in them.
inline constexpr auto kUnusedPlanTexts = std::to_array<std::string_view>(
    {"blob_storage_class", "files_option", "selected_keys", "smb_path", "smb_username", "smb_password", "exclude_rules",
     "encryption_password", "schedule_json", "transfer_rate_json", "excluded_network_interfaces",
     "excluded_wifi_network_names", "email_report_json", "name", "plan_uuid", "preflight_script", "postflight_script"});
inline constexpr auto kUnusedPlanNumbers = std::to_array<std::string_view>(
    {"retain_all", "retain_hours", "retain_days", "retain_weeks", "retain_months", "use_apfs_snapshots",
     "wake_for_backup", "keep_deleted_files", "prevent_sleep", "notify_on_error", "notify_on_success",
     "no_backups_alert_days", "thread_count", "pause_on_battery", "include_new_volumes", "use_buzhash",
     "skip_tm_excludes", "budget_gb", "cpu_usage"});

// "server.db": the only copy of plans, storage locations and activities. One object for the whole agent; any thread may
// use it, for short blocks that wait for nothing else.
class ServerDatabase final {
 public:
  explicit ServerDatabase(std::string path) : path_(std::move(path)) {}

  // Creates the tables or brings them up to date. Until then every use fails. A damaged file stays where it is: to
  // begin anew without its plans would end their backups, and nobody would notice.
  Result<> initializeDB();

  // These two are as in Database, but with Durability::full the file itself has the change at once. A backup of "/"
  // reads the file, which drops the agent's locks on it, and whoever then opens it with sqlite3 deletes the log. Where
  // the file can't be written now, the log still has the change, as it has all others.
  template <class Block>
  auto inDatabase(Block&& block) -> std::invoke_result_t<Block, Connection&> {
    if (!database_) return fail(closed());
    return explained(database_->inDatabase(std::forward<Block>(block)));
  }
  template <class Block>
  auto inTransaction(Block&& block, Durability durability = Durability::normal)
      -> std::invoke_result_t<Block, Connection&> {
    if (!database_) return fail(closed());
    auto result = explained(database_->inTransaction(std::forward<Block>(block), durability));
    if (durability == Durability::full) (void)database_->inDatabase([](Connection& db) { return db.checkpoint(); });
    return result;
  }

 private:
  Error closed() const;
  Error explained(const Error& error) const;  // says what helps if the file is damaged
  template <class T>
  Result<T> explained(Result<T> result) const {
    if (!result) result = fail(explained(result.error()));
    return result;
  }

  const std::string path_;
  std::unique_ptr<Database> database_;
};

}  // namespace kiv
