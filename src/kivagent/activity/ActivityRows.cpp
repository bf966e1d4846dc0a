/*
 * Turns rows of the agent's database into activities and their errors. readColumns() goes through
 * the given fields from column 0 on, and the type of each field picks the read() that fills it, so
 * the order of the arguments must match the column lists in the header. activityFromRow()
 * continues behind them with three JSON columns, which can replace the date of the restore.
 */
#include "kivagent/activity/ActivityRows.h"

#include <concepts>

#include "core/base/ZoLog.h"

namespace kiv {

namespace {

void read(const Statement& row, int column, std::string& field) {
  field = row.text(column);
}
void read(const Statement& row, int column, std::optional<std::string>& field) {
  field = row.optionalText(column);
}
void read(const Statement& row, int column, std::optional<Date>& field) {
  field = row.date(column);
}
// std::integral includes bool, for which any number but 0 becomes true.
void read(const Statement& row, int column, std::integral auto& field) {
  field = row.integer(column);
}
template <std::integral T>
void read(const Statement& row, int column, std::optional<T>& field) {
  field = row.optionalInteger(column);
}
void read(const Statement& row, int column, std::vector<std::string>& lines) {
  auto text = row.textView(column);
  while (!text.empty()) {
    const auto line = text.substr(0, text.find('\n'));
    lines.emplace_back(line);
    // The last line has no newline behind it, hence the min: of "/a", newline, "/b c" the first
    // round removes 3 characters, and the second the remaining 4, not 5.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
  }
}

// Answers the number of columns read.
int readColumns(const Statement& row, auto&... fields) {
  // A fold over the comma runs from left to right, so the fields get columns 0, 1, 2 and so on in
  // the order given.
  int column = 0;
  (read(row, column++, fields), ...);
  return column;
}

}  // namespace

Activity activityFromRow(const Statement& row) {
  Activity a;
  int column = readColumns(row, a.createdDate, a.updatedDate, a.dataVersion, a.uuid, a.type, a.subType, a.message,
                           a.countOfBytes, a.countOfFiles, a.totalBytes, a.totalFiles, a.countOfBytesUploaded,
                           a.countOfFilesUploaded, a.currentFile, a.finishedDate, a.snapshotPath, a.aborted,
                           a.abortReason, a.backupSetUUID, a.backupPlanDbId, a.storageLocationDbId, a.activityLogPath,
                           a.remoteActivityLogDir, a.errorCount, a.restoreFromDate, a.selectedKeys, a.restoreOption,
                           a.restoreDestination, a.pauseReason);
  // Earlier versions stored the whole record that was restored. Only its date is needed.
  for (const char* name : {"snapshot_json", "backup_record_json", "kiv5_commit_json"}) {
    // The column advances for NULL too, so that each name stays with its own column. If several
    // records can be parsed, the last one decides the date.
    const auto text = row.optionalText(column++);
    if (!text) continue;
    if (const auto document = json::parse(*text)) {
      a.restoreFromDate = json::date(*document, "creationDate");
    } else {
      LOG_ERROR("error parsing {}: {}", name, document.error());
    }
  }
  return a;
}

ActivityError activityErrorFromRow(const Statement& row) {
  ActivityError e;
  readColumns(row, e.severity, e.errorDomain, e.errorCode, e.errorMessage, e.localPath, e.relativePath, e.volumeName,
              e.diskIdentifier, e.backupFolderUUID, e.pathIsDirectory, e.aggregatedCount, e.createdDate);
  return e;
}

}  // namespace kiv
