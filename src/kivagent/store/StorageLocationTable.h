#pragma once

#include <string>
#include <vector>

#include "kivagent/activity/KivServerDelegate.h"
#include "kivagent/store/ChangedBy.h"
#include "kivagent/store/ServerDatabase.h"
#include "storage/Secret.h"

namespace kiv {

// Where backups can go. A deleted location stays as an inactive row, and its id is never used again. Any thread.
class StorageLocationTable final : public StorageLocationStore {
 public:
  StorageLocationTable(ServerDatabase& database, const SecretStore& secrets, KivServerDelegate& delegate)
      : database_(database), secrets_(secrets), delegate_(delegate) {}

  Result<std::vector<StorageLocation>> activeStorageLocations();
  Result<std::vector<StorageLocation>> allStorageLocations();
  Result<StorageLocation> storageLocationWithDbId(int64_t dbId);  // active or not; -2 "storage location not found"
  Result<StorageLocation> kivPremiumStorageLocation();

  // Saves the location and tells clients. A location that stops being active loses its secrets.
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override {
    return saveStorageLocation(location, ChangedBy::user);
  }
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location, ChangedBy by);
  Result<> deleteStorageLocation(int64_t dbId);             // not while an active plan uses it
  Result<> deleteSecrets(const StorageLocation& location);  // and the file of the key that the agent keeps for it

  static Result<std::vector<StorageLocation>> lastChangedFirst(Connection& db);  // active or not

 private:
  ServerDatabase& database_;
  const SecretStore& secrets_;
  KivServerDelegate& delegate_;
};

}  // namespace kiv
