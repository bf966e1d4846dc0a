#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Json.h"

namespace kiv {

// An error met during a backup, as its record keeps it.
struct BackupRecordError {
  // The domain of errors about deleted files that the record should keep, but lacks. With kToTryAgain, the next backup
  // looks for them in earlier records.
  static constexpr std::string_view kKeptFilesDomain = "KeptFilesErrorDomain";
  static constexpr int64_t kToTryAgain = 1, kGivenUp = -1;
  bool needsEarlierRecords() const { return errorDomain == kKeptFilesDomain && errorCode == kToTryAgain; }

  bool pathIsDirectory = false;
  std::optional<std::string> errorMessage;
  std::optional<std::string> localPath;
  std::optional<std::string> diskIdentifier;
  std::optional<std::string> volumeName;
  std::optional<std::string> relativePath;  // below the backup folder
  int64_t severity = 0;                     // higher is more serious
  std::optional<std::string> errorDomain;
  int64_t errorCode = 0;

  bool operator==(const BackupRecordError&) const = default;
  static BackupRecordError fromJSON(const Json& json);
  Json toJSON() const;
};

}  // namespace kiv
