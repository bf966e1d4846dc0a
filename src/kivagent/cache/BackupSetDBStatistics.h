#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <unordered_map>

#include "core/base/DateFormats.h"
#include "core/base/Json.h"

namespace kiv {

// Dates are texts in the report.
inline std::string reportDate(Date date) {
  return textFromDate(date, "yyyy-MM-ddTHH:mm:ssZ");
}

// Whether the next backup needs a tree pack, by its path.
using NeededByTreepack = std::unordered_map<std::string, bool>;

// Reads a backup set's index for a cache usage report, and writes "db", "treepacks" and "backupRecords" into the set's
// record. Absent after a stop, or if the index can't be read or isn't loaded yet, which the record tells.
std::optional<NeededByTreepack> readBackupSetDB(const std::string& path, const std::stop_token& stop, Json& record);

}  // namespace kiv
