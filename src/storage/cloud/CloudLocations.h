#pragma once

#include "core/base/Json.h"
#include "storage/ItemFSRegistry.h"

namespace kiv {

// For services whose accounts are drives: a request for a new location says only how to log in ("secret"). It begins in
// a folder of our own, and is called after the account, which `emailAddress` asks the service for.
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

}  // namespace kiv
