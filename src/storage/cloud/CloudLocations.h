#pragma once

#include "core/base/Json.h"
#include "core/base/ZoLog.h"
#include "storage/ItemFSRegistry.h"

namespace kiv {

// Describes a location at a service whose accounts are drives. A request for a new location says only how to log in
// ("secret"). The location gets a folder of our own, and the account's name, for which `emailAddress` asks the service.
template <class EmailAddress>
Result<> describeDrive(ItemFSRequest& request, const Json& params, EmailAddress emailAddress) {
  StorageLocation& location = request.location;
  if (const auto secret = json::text(params, "secret")) request.password = secret;
  if (location.dbId) return {};
  location.username = TRY(emailAddress());
  if (!location.name) location.name = location.username.value_or(std::string(location.provider().displayName));
  if (!location.path) location.path = "/Kiv Backup Data";
  return {};
}

// Whether a bucket keeps old versions. `ask` asks the service, and the location remembers the answer. While the service
// can't be asked, the result is "no", which isn't remembered: it would stand for ever.
template <class Ask>
Result<bool> isBucketVersioned(ItemFSRequest& request, const std::string& bucket, Ask ask) {
  StorageLocation& location = request.location;
  if (location.s3BucketVersioningIsOn || bucket.empty()) return location.s3BucketVersioningIsOn.value_or(false);
  LOG_INFO("checking for versioning on bucket {}", bucket);
  const Result<bool> isOn = ask();
  if (!isOn.has_value()) {
    TRY(shouldContinue(request.opDelegate));
    LOG_ERROR("error getting versioning for bucket {}: {}", bucket, isOn.error());
    return false;
  }
  location.s3BucketVersioningIsOn = *isOn;
  TRY(request.saveLocation());
  LOG_INFO("bucket versioning for storage location {} is {}", location.dbId.value_or(0), *isOn ? "ON" : "OFF");
  return *isOn;
}

}  // namespace kiv
