#include "kivagent/store/BackupPlanTable.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "backupset/read/PlanKeySet.h"
#include "core/base/ZoLog.h"
#include "storage/SharedSecrets.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "KivServerErrorDomain";

template <class... Args>
Result<std::vector<BackupPlan>> select(Connection& db, std::string_view condition, const Args&... args) {
  auto row = TRY(db.query(
      fmt::format("SELECT active, id, json, sync_needed, last_backed_up FROM backup_plans {}", condition), args...));
  std::vector<BackupPlan> plans;
  while (TRY(row.next()))
    plans.push_back(
        TRY(BackupPlan::fromRow({.active = row.integer(0) != 0,
                                 .id = row.integer(1),
                                 .json = row.optionalText(2),
                                 .syncNeeded = row.integer(3) != 0,
                                 .lastBackedUp = row.isNull(4) ? std::nullopt : std::optional(row.real(4))})));
  return plans;
}

Result<BackupPlan> planWithDbId(Connection& db, int64_t dbId) {
  auto found = TRY(select(db, "WHERE id = ?", dbId));
  if (found.empty()) return fail(kErrorDomain, code::kNotFound, "backup plan not found");
  return std::move(found.front());
}

// Gives the active plan of each set, else the one that was changed last.
Result<std::vector<BackupPlan>> onePlanForEachBackupSet(Connection& db) {
  auto plans = TRY(select(db, "ORDER BY active DESC, updated_time DESC, id DESC"));
  std::set<std::pair<std::optional<int64_t>, std::string>> seen;
  std::erase_if(plans, [&](const auto& plan) { return !seen.emplace(plan.storageLocationDbId, plan.planUUID).second; });
  return plans;
}

std::string insertStatement() {
  std::string names, values;
  for (const auto name : kUnusedPlanTexts) names.append(", ").append(name), values += ", ''";
  for (const auto name : kUnusedPlanNumbers) names.append(", ").append(name), values += ", 0";
  return fmt::format(
      "INSERT INTO backup_plans (active, created_time, updated_time, json, sync_needed, storage_location_id{}) "
      "VALUES (?, ?, ?, ?, ?, ?{})",
      names, values);
}

// Writes the plan, and returns it as the database has it.
Result<BackupPlan> write(Connection& db, BackupPlan plan, ChangedBy by = ChangedBy::user) {
  const bool syncNeeded = by == ChangedBy::user;
  plan.updatedDate = now();
  if (!plan.planDbId) plan.creationDate = plan.updatedDate;
  const auto current = wholeSecondsSince1970(*plan.updatedDate);
  const auto text = json::write(plan.toJSON());
  if (plan.planDbId) {
    TRY(db.execute("UPDATE backup_plans SET active = ?, updated_time = ?, json = ?, sync_needed = sync_needed OR ? "
                   "WHERE id = ?",
                   plan.active, current, text, syncNeeded, *plan.planDbId));
    return planWithDbId(db, *plan.planDbId);
  }
  TRY(db.execute(insertStatement(), plan.active, current, current, text, syncNeeded, plan.storageLocationDbId));
  return planWithDbId(db, db.lastInsertRowId());
}

}  // namespace

Result<std::vector<BackupPlan>> BackupPlanTable::activeBackupPlans() {
  return database_.inDatabase([](Connection& db) { return select(db, "WHERE active = 1 ORDER BY created_time, id"); });
}

Result<std::vector<BackupPlan>> BackupPlanTable::allBackupPlans() {
  auto plans = TRY(database_.inDatabase(onePlanForEachBackupSet));
  std::ranges::sort(plans, {}, [](const auto& plan) { return std::pair(plan.creationDate, plan.planDbId); });
  return plans;
}

Result<std::vector<BackupPlan>> BackupPlanTable::lastChangedFirst(Connection& db) {
  auto plans = TRY(onePlanForEachBackupSet(db));
  std::ranges::stable_sort(plans, std::greater(), &BackupPlan::updatedDate);
  return plans;
}

Result<BackupPlan> BackupPlanTable::backupPlanWithDbId(int64_t dbId) {
  return database_.inDatabase([&](Connection& db) { return planWithDbId(db, dbId); });
}

Result<BackupPlan> BackupPlanTable::saveBackupPlan(const BackupPlan& plan, ChangedBy by) {
  if (!plan.planDbId)
    return insertBackupPlan(
        plan, [](int64_t) -> Result<> { return {}; }, by);
  const auto saved = TRY(database_.inTransaction(
      [&](Connection& db) -> Result<BackupPlan> {
        const auto stored = TRY(planWithDbId(db, *plan.planDbId));
        if (plan.planUUID != stored.planUUID) return fail(kErrorDomain, -1, "changing the planUUID is not allowed");
        if (plan.storageLocationDbId != stored.storageLocationDbId)
          return fail(kErrorDomain, -1, "changing the storage location is not allowed");
        auto changed = plan;
        // The caller's copy may be older than the last run. A set that seems new would get new keys.
        changed.backupSetIsInitialized |= stored.backupSetIsInitialized;
        changed.isEncrypted = stored.isEncrypted;
        return write(db, std::move(changed), by);
      },
      Durability::full));
  // The set of a deleted plan opens only with its password from now on.
  const auto deleted = saved.active ? Result<>() : deleteKeys(*saved.planDbId);
  listener_.backupPlanWasModified(saved);
  TRY(deleted);
  return saved;
}

Result<BackupPlan> BackupPlanTable::insertBackupPlan(const BackupPlan& plan,
                                                     const std::function<Result<>(int64_t dbId)>& beforeInsertEnds,
                                                     ChangedBy by) {
  const auto saved = TRY(database_.inTransaction(
      [&](Connection& db) -> Result<BackupPlan> {
        auto added = plan;
        added.planDbId.reset();
        added = TRY(write(db, std::move(added), by));
        // An insertion that was broken off may have left keys under this id.
        TRY(deleteKeys(*added.planDbId));
        TRY(beforeInsertEnds(*added.planDbId));
        return added;
      },
      Durability::full));
  if (saved.active)
    listener_.backupPlanWasAdded(saved);
  else
    TRY(deleteKeys(*saved.planDbId));
  return saved;
}

Result<> BackupPlanTable::deleteKeys(int64_t dbId) {
  Result<> result;
  for (const auto& [secret, isKey] : secretsOfPlan(dbId))
    if (auto deleted = deleteSharedSecret(secrets_, secret); !deleted && result) result = std::move(deleted);
  return result;
}

Result<BackupPlan> BackupPlanTable::changeBackupPlan(int64_t dbId, const std::function<void(BackupPlan&)>& change) {
  return database_.inTransaction(
      [&](Connection& db) -> Result<BackupPlan> {
        auto plan = TRY(planWithDbId(db, dbId));
        change(plan);
        return write(db, std::move(plan));
      },
      Durability::full);
}

Result<> BackupPlanTable::setLastBackedUp(int64_t dbId, Date date) {
  return database_.inTransaction([&](Connection& db) -> Result<> {
    TRY(db.execute("UPDATE backup_plans SET last_backed_up = ?, sync_needed = 1 WHERE id = ?", date, dbId));
    return {};
  });
}

Result<> BackupPlanTable::correctFutureDates() {
  const Date current = now();
  for (const auto& plan : TRY(activeBackupPlans())) {
    if (plan.lastBackedUp > current) TRY(setLastBackedUp(*plan.planDbId, current));
    if (plan.creationDate > current)
      TRY(changeBackupPlan(*plan.planDbId, [&](BackupPlan& stored) { stored.creationDate = current; }));
  }
  return {};
}

Result<> BackupPlanTable::deactivateBackupPlansWithInactiveStorageLocations() {
  std::set<std::optional<int64_t>> active;
  for (const auto& location : TRY(locations_.activeStorageLocations())) active.insert(location.dbId);
  for (auto& plan : TRY(activeBackupPlans())) {
    if (active.contains(plan.storageLocationDbId)) continue;
    LOG_INFO("deactivating backup plan {} ({}): storage location {} is inactive or missing", plan.planUUID,
             plan.name.value_or(""), plan.storageLocationDbId.value_or(0));
    plan.active = false;
    TRY(saveBackupPlan(plan));
  }
  return {};
}

Result<> BackupPlanTable::validateNoActiveBackupPlan(const std::string& planUUID, int64_t storageLocationDbId) {
  // The same place may have been added twice.
  const auto isSamePlace = [&](int64_t dbId) {
    if (dbId == storageLocationDbId) return true;
    const auto a = locations_.storageLocationWithDbId(dbId),
               b = locations_.storageLocationWithDbId(storageLocationDbId);
    return a && b && a->path == b->path && a->providerType == b->providerType && a->hostname == b->hostname &&
           a->port == b->port && a->username == b->username;
  };
  for (const auto& plan : TRY(activeBackupPlans()))
    if (plan.planUUID == planUUID && isSamePlace(plan.storageLocationDbId.value_or(0)))
      return fail(kErrorDomain, -1,
                  fmt::format("Kiv is already backing up to this backup set with backup plan \"{}\". Adopting it again "
                              "would create a second backup plan writing to the same data.",
                              plan.name.value_or("")));
  return {};
}

}  // namespace kiv
