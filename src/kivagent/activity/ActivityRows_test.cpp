/*
 * Checks that each column ends up in the field meant for it. selectRow() builds a SELECT without a
 * table in which a column's value is its own position, so two swapped fields show as wrong numbers
 * in the JSON. readRow() runs it on a database in the test directory and hands the row to the
 * function under test. A second test does the same for the dates in the JSON columns.
 */
#include "kivagent/activity/ActivityRows.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <optional>

#include "core/base/TestRoot.h"

namespace kiv {
namespace {

// A row in which each column holds its own number, apart from those given.
std::string selectRow(std::string_view columns, const std::map<std::string, std::string>& values) {
  std::string sql = "SELECT ";
  for (int number = 1; !columns.empty(); ++number) {
    const std::string name(columns.substr(0, columns.find(", ")));
    // The 2 stands for the comma and the space. The last name has neither behind it, hence the
    // min.
    columns.remove_prefix(std::min(name.size() + 2, columns.size()));
    // Given values go into the statement as SQL, so a text needs its own quotes, and NULL is a
    // real NULL.
    const auto value = values.find(name);
    sql += fmt::format("{}{} AS {}", number > 1 ? ", " : "",
                       value == values.end() ? std::to_string(number) : value->second, name);
  }
  return sql;
}

// Record is deduced from the function that is passed.
template <class Record>
Record readRow(const std::string& sql, Record (*read)(const Statement&)) {
  const auto db = Database::open(kTestRoot.directory + "/rows.db").value();
  return db->inDatabase([&](Connection& connection) { return allRows(connection.query(sql), read); }).value().at(0);
}

TEST(ActivityRows, FillTheFieldsOfTheirNames) {
  // Columns with given values still count: total_files is the 11th and NULL, so its neighbours
  // hold 10 and 12, and the JSON has no totalFiles. A NULL error_count reads as 0 instead. The
  // JSON columns are NULL so that the restore date keeps the 25 of its own column.
  const Activity activity = readRow(selectRow(kActivityColumns, {{"selected_keys", "'/a' || char(10) || '/b c'"},
                                                                 {"finished_time", "NULL"},
                                                                 {"total_files", "NULL"},
                                                                 {"error_count", "NULL"},
                                                                 {"pause_reason", "NULL"},
                                                                 {"snapshot_json", "NULL"},
                                                                 {"backup_record_json", "NULL"},
                                                                 {"kiv5_commit_json", "NULL"}}),
                                    activityFromRow);
  EXPECT_EQ(activity.toJSON(), json::parse(R"({
    "createdTime": 1, "updatedTime": 2, "dataVersion": 3, "uuid": "4", "type": "5", "subType": "6", "message": "7",
    "countOfBytes": 8, "countOfFiles": 9, "totalBytes": 10, "countOfBytesUploaded": 12, "countOfFilesUploaded": 13,
    "currentFile": "14", "snapshotPath": "16", "aborted": true, "abortReason": "18", "backupSetUUID": "19",
    "backupPlanDbId": 20, "storageLocationDbId": 21, "activityLogPath": "22", "remoteActivityLogDir": "23",
    "errorCount": 0, "maxErrorSeverity": 0, "restoreFromDate": 25, "selectedKeys": ["/a", "/b c"],
    "restoreOption": "27", "restoreDestination": "28"})")
                                   .value());

  // In place of its position, 12, created_time gets 1.25, to show that fractions of a second are
  // kept. path_is_directory holds 10, which reads as true.
  const ActivityError error =
      readRow(selectRow(kActivityErrorColumns, {{"created_time", "1.25"}}), activityErrorFromRow);
  EXPECT_EQ(error.toJSON(), json::parse(R"({
    "severity": 1, "errorDomain": "2", "errorCode": 3, "errorMessage": "4", "localPath": "5", "relativePath": "6",
    "volumeName": "7", "diskIdentifier": "8", "backupFolderUUID": "9", "pathIsDirectory": true,
    "aggregatedCount": 11, "createdTime": 1.25})")
                                .value());
}

TEST(ActivityRows, FindTheRestoreDateOfEarlierVersions) {
  // A single record gives its date, of two records the one in the later column wins, and text that
  // can't be parsed leaves the date empty.
  const std::tuple<const char*, const char*, std::optional<Date>> cases[] = {
      {R"('{"creationDate": 7}')", "NULL", dateFromSeconds(7)},
      {R"('{"creationDate": 7}')", R"('{"creationDate": 8}')", dateFromSeconds(8)},
      {"'no JSON'", "NULL", std::nullopt},
  };
  for (const auto& [snapshot, commit, date] : cases) {
    // restore_from_date must be NULL here, else its position, 25, would be the date in the case
    // where no record can be parsed.
    const auto sql = selectRow(kActivityColumns, {{"restore_from_date", "NULL"},
                                                  {"snapshot_json", snapshot},
                                                  {"backup_record_json", "NULL"},
                                                  {"kiv5_commit_json", commit}});
    EXPECT_EQ(readRow(sql, activityFromRow).restoreFromDate, date) << sql;
  }
}

}  // namespace
}  // namespace kiv
