#include "kivagent/store/StorageLocationTable.h"

#include <fmt/format.h>
#include <unistd.h>

#include "backupset/read/CachedFile.h"
#include "core/base/ZoLog.h"
#include "storage/SharedSecrets.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "KivServerErrorDomain";

template <class... Args>
Result<std::vector<StorageLocation>> select(Connection& db, std::string_view condition, const Args&... args) {
  auto row = TRY(db.query(fmt::format("SELECT id, json, sync_needed FROM storage_locations {}", condition), args...));
  std::vector<StorageLocation> locations;
  while (TRY(row.next()))
    locations.push_back(TRY(StorageLocation::fromRow(row.integer(0), row.textView(1), row.integer(2) != 0)));
  return locations;
}

Result<StorageLocation> locationWithDbId(Connection& db, int64_t dbId) {
  auto found = TRY(select(db, "WHERE id = ?", dbId));
  if (found.empty()) return fail(kErrorDomain, code::kNotFound, "storage location not found");
  return std::move(found.front());
}

Result<StorageLocation> write(Connection& db, StorageLocation location, ChangedBy by = ChangedBy::user) {
  const bool syncNeeded = by == ChangedBy::user;
  location.updatedDate = now();
  if (!location.dbId) location.creationDate = location.updatedDate;
  const auto current = wholeSecondsSince1970(*location.updatedDate);
  const auto text = json::write(location.toJSON());
  if (location.dbId) {
    const auto changed = TRY(db.execute(
        "UPDATE storage_locations SET active = ?, updated_time = ?, json = ?, sync_needed = sync_needed OR ? "
        "WHERE id = ?",
        location.active, current, text, syncNeeded, *location.dbId));
    if (changed == 0) return fail(kErrorDomain, code::kNotFound, "storage location not found");
  } else {
    TRY(db.execute("INSERT INTO storage_locations (active, created_time, updated_time, json, sync_needed, name, "
                   "plan_type, provider_type) VALUES (?, ?, ?, ?, ?, '', '', '')",
                   location.active, current, current, text, syncNeeded));
    location.dbId = db.lastInsertRowId();
  }
  return locationWithDbId(db, *location.dbId);
}

// Deletes the file of the key that the agent may have made for this location.
void removePrivateKey(const StorageLocation& location) {
  const auto generated = location.generatedPrivateKeyPath();
  if (::unlink(generated.c_str()) != 0 && errno != ENOENT)
    LOG_ERROR("failed to delete private key file: {}", posixError(errno, generated));
}

}  // namespace

Result<std::vector<StorageLocation>> StorageLocationTable::activeStorageLocations() {
  return database_.inDatabase([](Connection& db) { return select(db, "WHERE active = 1 ORDER BY id"); });
}

Result<std::vector<StorageLocation>> StorageLocationTable::allStorageLocations() {
  return database_.inDatabase([](Connection& db) { return select(db, "ORDER BY id"); });
}

Result<std::vector<StorageLocation>> StorageLocationTable::lastChangedFirst(Connection& db) {
  return select(db, "ORDER BY updated_time DESC, id DESC");
}

Result<StorageLocation> StorageLocationTable::storageLocationWithDbId(int64_t dbId) {
  return database_.inDatabase([&](Connection& db) { return locationWithDbId(db, dbId); });
}

Result<StorageLocation> StorageLocationTable::kivPremiumStorageLocation() {
  for (auto& location : TRY(activeStorageLocations()))
    if (location.provider().isPremium) return std::move(location);
  return fail(kErrorDomain, code::kNotFound, "Kiv Premium storage location not found");
}

Result<StorageLocation> StorageLocationTable::saveStorageLocation(const StorageLocation& location, ChangedBy by) {
  if (!location.uuid) return fail(kErrorDomain, -1, "storage location uuid is nil; cannot save");
  bool wasActive = false;
  const auto saved = TRY(database_.inTransaction(
      [&](Connection& db) -> Result<StorageLocation> {
        if (location.dbId) wasActive = TRY(locationWithDbId(db, *location.dbId)).active;
        return write(db, location, by);
      },
      Durability::full));
  if (location.dbId)
    delegate_.kivServerStorageLocationWasModified(saved);
  else if (saved.active)
    delegate_.kivServerStorageLocationWasAdded(saved);
  if (wasActive && !saved.active) TRY(deleteSecrets(saved));
  const auto generated = saved.generatedPrivateKeyPath();
  if (saved.active && saved.privateKeyPath.value_or(generated) != generated) removePrivateKey(saved);
  return saved;
}

Result<> StorageLocationTable::deleteSecrets(const StorageLocation& location) {
  removePrivateKey(location);
  const auto password = deleteSharedSecret(secrets_, Secret::passwordForStorageLocationDbId(*location.dbId));
  TRY(deleteSharedSecret(secrets_, Secret::privateKeyPassphraseForStorageLocationDbId(*location.dbId)));
  return password;
}

Result<> StorageLocationTable::deleteStorageLocation(int64_t dbId) {
  const auto deleted = TRY(database_.inTransaction(
      [&](Connection& db) -> Result<StorageLocation> {
        auto location = TRY(locationWithDbId(db, dbId));
        auto plan = TRY(db.query("SELECT 1 FROM backup_plans WHERE active = 1 AND storage_location_id = ?", dbId));
        if (TRY(plan.next())) return fail(kErrorDomain, -1, "Storage location is in use by active backup plans");
        location.active = false;
        return write(db, std::move(location));
      },
      Durability::full));
  delegate_.kivServerStorageLocationWasModified(deleted);
  const auto forgotten = deleteSecrets(deleted);
  if (const auto removed = CachedFile::removeBackupsCacheDirForStorageLocationDbId(dbId); !removed)
    LOG_ERROR("error deleting cached data for storage location {}: {}", dbId, removed.error());
  return forgotten;
}

}  // namespace kiv
