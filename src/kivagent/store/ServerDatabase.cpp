#include "kivagent/store/ServerDatabase.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <cstdio>
#include <set>
#include <vector>

#include "backupset/index/Schema.h"
#include "core/base/ZoLog.h"
#include "model/ActivityError.h"

namespace kiv {

namespace {

constexpr int64_t kCurrentVersion = 16;

struct Table {
  std::string_view name;
  std::vector<std::string> columns;  // each with its type
};

// Times are seconds since 1970.
std::vector<Table> tables() {
  std::vector<Table> tables = {
      {"activities",
       {"id INTEGER PRIMARY KEY AUTOINCREMENT", "active INTEGER NOT NULL DEFAULT 1", "created_time REAL",
        "updated_time REAL", "data_version INTEGER", "uuid TEXT NOT NULL DEFAULT ''", "type TEXT NOT NULL DEFAULT ''",
        "sub_type TEXT NOT NULL DEFAULT ''", "message TEXT NOT NULL DEFAULT ''", "processed_bytes INTEGER",
        "total_bytes INTEGER", "processed_files INTEGER", "total_files INTEGER", "uploaded_bytes INTEGER",
        "uploaded_files_count INTEGER", "current_file TEXT",
        "finished_time REAL",  // NULL while the job runs
        "snapshot_path TEXT", "aborted INTEGER NOT NULL DEFAULT 0", "abort_reason TEXT", "pause_reason TEXT",
        "plan_uuid TEXT",  // of the backup set
        "backup_plan_id INTEGER", "storage_location_id INTEGER", "activity_log_path TEXT",
        "remote_activity_log_dir TEXT", "error_count INTEGER",
        "selected_keys TEXT",  // one a line
        "restore_option TEXT", "restore_destination TEXT", "restore_from_date REAL",
        // Documents that earlier releases wrote in place of the date.
        "snapshot_json TEXT", "backup_record_json TEXT", "kiv5_commit_json TEXT",
        "sync_needed INTEGER NOT NULL DEFAULT 1"}},
      {"activity_errors",
       {"id INTEGER PRIMARY KEY", "activity_uuid TEXT NOT NULL DEFAULT ''", "severity INTEGER NOT NULL DEFAULT 0",
        "error_domain TEXT", "error_code INTEGER", "error_message TEXT", "local_path TEXT", "relative_path TEXT",
        "volume_name TEXT", "disk_identifier TEXT", "backup_folder_uuid TEXT", "path_is_directory INTEGER",
        "aggregated_count INTEGER", "created_time REAL", "sync_needed INTEGER NOT NULL DEFAULT 1"}},
      {"storage_locations",
       {"id INTEGER PRIMARY KEY AUTOINCREMENT", "active INTEGER NOT NULL DEFAULT 1", "created_time REAL",
        "updated_time REAL", "name TEXT NOT NULL DEFAULT ''", "plan_type TEXT NOT NULL DEFAULT ''",
        "provider_type TEXT NOT NULL DEFAULT ''", "json TEXT", "sync_needed INTEGER NOT NULL DEFAULT 1"}},
      {"backup_plans",
       {"id INTEGER PRIMARY KEY", "active INTEGER NOT NULL DEFAULT 1", "created_time REAL", "updated_time REAL",
        "json TEXT", "sync_needed INTEGER NOT NULL DEFAULT 1", "storage_location_id INTEGER", "last_backed_up REAL"}},
  };
  auto& planColumns = tables.back().columns;
  for (const auto name : kUnusedPlanTexts) planColumns.push_back(fmt::format("{} TEXT NOT NULL DEFAULT ''", name));
  for (const auto name : kUnusedPlanNumbers) planColumns.push_back(fmt::format("{} INTEGER NOT NULL DEFAULT 0", name));
  return tables;
}

constexpr std::string_view kIndexesAndTriggers[] = {
    "CREATE INDEX IF NOT EXISTS activities_uuid ON activities (uuid)",
    "CREATE INDEX IF NOT EXISTS activities_created ON activities (created_time)",
    "CREATE INDEX IF NOT EXISTS activities_latest ON activities (type, backup_plan_id, updated_time)",
    "CREATE INDEX IF NOT EXISTS activity_errors_severity ON activity_errors (activity_uuid, severity)",
    "CREATE TRIGGER IF NOT EXISTS activity_errors_go_with_their_activity AFTER DELETE ON activities "
    "BEGIN DELETE FROM activity_errors WHERE activity_uuid = OLD.uuid; END"};

Result<> makeTable(Connection& db, const Table& table) {
  const auto names = TRY(allRows(db.query("SELECT name FROM pragma_table_info(?)", table.name),
                                 [](const Statement& row) { return row.text(0); }));
  if (names.empty()) {
    TRY(db.execute(fmt::format("CREATE TABLE {} ({})", table.name, fmt::join(table.columns, ", "))));
    return {};
  }
  const std::set<std::string> existing(names.begin(), names.end());
  for (const auto& column : table.columns)
    if (!existing.contains(column.substr(0, column.find(' '))))
      TRY(db.execute(fmt::format("ALTER TABLE {} ADD COLUMN {}", table.name, column)));
  return {};
}

// Earlier releases gave errors other severities, or none.
Result<> recomputeSeverities(Connection& db) {
  struct Kind {
    std::optional<std::string> domain;
    std::optional<int64_t> code;
    bool withoutFolder;
  };
  const auto kinds =
      TRY(allRows(db.query("SELECT DISTINCT error_domain, error_code, backup_folder_uuid IS NULL FROM activity_errors"),
                  [](const Statement& row) {
                    return Kind{row.optionalText(0), row.optionalInteger(1), row.integer(2) != 0};
                  }));
  for (const auto& kind : kinds)
    TRY(db.execute("UPDATE activity_errors SET severity = ? "
                   "WHERE error_domain IS ? AND error_code IS ? AND (backup_folder_uuid IS NULL) = ?",
                   ActivityErrorClassifier::severityForErrorDomain(kind.domain.value_or(""), kind.code.value_or(0),
                                                                   kind.withoutFolder),
                   kind.domain, kind.code, kind.withoutFolder));
  return {};
}

Result<> upgrade(Connection& db) {
  if (TRY(schemaVersion(db)) >= kCurrentVersion) return {};
  for (const auto& table : tables()) TRY(makeTable(db, table));
  for (const auto sql : kIndexesAndTriggers) TRY(db.execute(sql));
  TRY(recomputeSeverities(db));
  TRY(db.execute("CREATE TABLE IF NOT EXISTS index_schema (version INTEGER PRIMARY KEY)"));
  TRY(db.execute("DELETE FROM index_schema"));
  TRY(db.execute("INSERT INTO index_schema (version) VALUES (?)", kCurrentVersion));
  return {};
}

Result<std::unique_ptr<Database>> openCurrent(const std::string& path) {
  auto database = TRY(Database::open(path));
  TRY(database->inTransaction(upgrade, Durability::full));
  return database;
}

}  // namespace

Result<> ServerDatabase::initializeDB() {
  for (const char* suffix : {"", "-journal", "-wal", "-shm"})
    if (const auto file = path_ + suffix; ::chmod(file.c_str(), 0600) != 0 && errno != ENOENT)
      LOG_ERROR("{}", posixError(errno, "failed to set permissions of " + file));

  auto opened = openCurrent(path_);
  if (opened) {
    database_ = *std::move(opened);
    return {};
  }
  return fail(explained(opened.error()));
}

Error ServerDatabase::explained(const Error& error) const {
  if (!isDamage(error)) return error;
  return error.errorWithModifiedDescription(fmt::format(
      "The agent's settings are damaged, so there are no backups: {}. Stop the agent, remove the file and {}-wal, put "
      "a copy of the file in its place or begin without plans and storage locations, and start the agent again.",
      error.description(), path_));
}

Error ServerDatabase::closed() const {
  return Error("KivServerErrorDomain", -1, "failed to create database " + path_);
}

}  // namespace kiv
