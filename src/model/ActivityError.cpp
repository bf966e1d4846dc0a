#include "model/ActivityError.h"

#include <algorithm>

#include "model/DocumentFields.h"

namespace kiv {

static void fields(auto& error, auto&& visit) {
  visit("severity", error.severity);
  visit("errorDomain", error.errorDomain);
  visit("errorCode", error.errorCode);
  visit("errorMessage", error.errorMessage);
  visit("localPath", error.localPath);
  visit("relativePath", error.relativePath);
  visit("volumeName", error.volumeName);
  visit("diskIdentifier", error.diskIdentifier);
  visit("backupFolderUUID", error.backupFolderUUID);
  visit("pathIsDirectory", error.pathIsDirectory);
  visit("aggregatedCount", error.aggregatedCount);
}

std::string_view ActivityError::severityLabel() const {
  constexpr std::string_view kLabels[] = {"Unclassified", "Filtered", "Retried", "Moderate", "High"};
  return kLabels[severity >= 1 && severity <= 4 ? severity : 0];
}

ActivityError ActivityError::fromJSON(const Json& json) {
  ActivityError error;
  fields(error, ReadDocument{json});
  error.aggregatedCount = std::max<uint64_t>(error.aggregatedCount, 1);
  error.createdDate = document::read<Date>(json, "createdTime");
  return error;
}

Json ActivityError::toJSON() const {
  Json json;
  fields(*this, WriteDocument{json});
  if (createdDate) json["createdTime"] = secondsSince1970(*createdDate);  // with its fraction
  return json;
}

int64_t ActivityErrorClassifier::severityForErrorDomain(std::string_view errorDomain, int64_t code,
                                                        bool backupFolderUUIDIsNil) {
  // A local database is read-only, corrupt, or no database at all.
  if (errorDomain == "SQLiteErrorDomain" && (code == 8 || code == 11 || code == 26)) return kHigh;
  if (errorDomain == "StorageLocationFSErrorDomain" && code == code::kDamaged) return kHigh;
  if ((errorDomain == "VEZRequestErrorDomain" || errorDomain == "KPSRequestErrorDomain") && code == 500) return kHigh;
  // Nothing fails with -5, -42, -44 or -54 here, but stored errors may have these codes.
  constexpr int64_t kHighCodes[] = {code::kLoginRevoked,
                                    code::kNotMounted,
                                    code::kKeysUnreadable,
                                    code::kAddressUnverified,
                                    code::kWrongPassword,
                                    code::kInternalError,
                                    code::kConnectionLost,
                                    -5,
                                    -42,
                                    -44,
                                    -54};
  return backupFolderUUIDIsNil || std::ranges::count(kHighCodes, code) ? kHigh : kModerate;
}

}  // namespace kiv
