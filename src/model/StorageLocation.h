#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/base/Result.h"
#include "model/DocumentFields.h"
#include "model/Provider.h"

namespace kiv {

// One configured place where backup sets lie. Never holds a password or key: those are in the secret store, under dbId.
struct StorageLocation {
  bool active = false;  // an inactive location is a deleted one
  bool managed = false;
  bool useSSL = false;
  bool hasPassword = false;
  bool hasPrivateKeyPassphrase = false;
  bool syncNeeded = false;  // from the database row, not part of the document
  std::optional<int64_t> dbId;
  std::optional<Date> creationDate;
  std::optional<Date> updatedDate;
  std::optional<std::string> uuid;
  std::optional<std::string> proGroupUUID;
  std::optional<std::string> name;
  std::optional<std::string> planType = "backup";
  std::string providerType;
  std::optional<std::string> hostname;
  std::optional<int64_t> port;
  std::optional<std::string> username;
  std::optional<std::string> privateKeyPath;
  std::optional<std::string> oauthClientName;
  std::optional<bool> s3BucketVersioningIsOn;  // absent: not yet determined
  std::optional<std::string> regionName;
  std::optional<std::string> path;  // its meaning depends on the provider

  static StorageLocation fromJSON(const Json& json, Form form = Form::agent);
  Json toJSON(Form form = Form::agent) const;
  // From the columns of a database row.
  static Result<StorageLocation> fromRow(int64_t id, std::string_view json, bool syncNeeded);

  const Provider& provider() const;
  std::string displayDescription() const;
  std::string nameAndDescription() const;
  std::optional<std::string> regionDescription() const;  // the region for people: "Europe (Ireland)"
  std::string generatedPrivateKeyPath() const;

  // These two are for clients.
  std::string_view providerTypeDisplayName() const;
  bool supportsConstrainedNetworks() const;  // whether a plan may depend on the kind of network
};

// Saves locations, and returns the saved copy with its id and new dates. The agent's database implements this.
class StorageLocationStore {
 public:
  virtual ~StorageLocationStore() = default;
  virtual Result<StorageLocation> saveStorageLocation(const StorageLocation& location) = 0;
};

}  // namespace kiv
