#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Date.h"
#include "core/base/Json.h"

namespace kiv {

// An error that did not stop its job. It may stand for many similar ones.
struct ActivityError {
  int64_t severity = 0;
  std::optional<std::string> errorDomain;
  int64_t errorCode = 0;
  std::optional<std::string> errorMessage;
  std::optional<std::string> localPath;
  std::optional<std::string> relativePath;  // below the backup folder
  std::optional<std::string> volumeName;
  std::optional<std::string> diskIdentifier;
  std::optional<std::string> backupFolderUUID;
  bool pathIsDirectory = false;
  uint64_t aggregatedCount = 1;  // how many similar errors this one stands for
  std::optional<Date> createdDate;

  std::string_view severityLabel() const;

  static ActivityError fromJSON(const Json& json);
  Json toJSON() const;
};

struct ActivityErrorClassifier {
  static constexpr int64_t kModerate = 3, kHigh = 4;

  static int64_t severityForErrorDomain(std::string_view errorDomain, int64_t code, bool backupFolderUUIDIsNil);
};

}  // namespace kiv
