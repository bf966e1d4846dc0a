#include "backupset/index/BackupSetDB.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/Schema.h"
#include "backupset/index/Upkeep.h"
#include "backupset/read/CachedFile.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/Descriptor.h"
#include "core/io/Files.h"
#include "platform/FileStatus.h"

namespace kiv {

// What the instances of this process share for one file. Entries stay: there are only as many as backup sets.
struct BackupSetDB::File {
  std::mutex opening;  // held while the file is opened, upgraded or deleted
  std::atomic<int> instances = 0;

  std::mutex mutex;                  // guards all below
  std::string contentsAfterRemoval;  // of unreferenced data
  std::chrono::steady_clock::time_point lastRemoval;

  static File& atPath(const std::string& path) {
    static std::mutex mutex;  // guards files
    static std::map<std::string, File> files;
    const std::scoped_lock lock(mutex);
    return files[path];
  }
};

namespace {

std::string markerPath(const std::string& cacheDir) {
  return stringByAppendingPathComponent(cacheDir, "dbRecreatedAfterOpenError");
}

Result<> removeFile(const std::string& path) {
  if (unlink(path.c_str()) != 0 && errno != ENOENT) return fail(posixError(errno, "failed to remove " + path));
  return {};
}

// Removes the database before its log: a database that has lost its log would be an older one.
Result<> removeDatabase(const std::string& path) {
  for (const auto* suffix : {"", "-shm", "-wal", "-journal"}) TRY(removeFile(path + suffix));
  return {};
}

// SQLite silently reads zeros where the last page is cut off. While there is a log, that may have the whole page.
bool isCutShort(const std::string& path) {
  constexpr uint64_t kPageSize = 4096;
  const auto file = FileStatus::ofPath(path), log = FileStatus::ofPath(path + "-wal");
  return file && file->size % kPageSize != 0 && (!log || log->size == 0);
}

// An empty file doesn't help when the trouble may pass, or would befall the new file as well.
bool shouldRecreateAfterOpenError(const Error& error) {
  if (error.domain() != kSQLiteErrorDomain) return false;
  switch (error.code()) {
    case SQLITE_PERM:
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
    case SQLITE_NOMEM:
    case SQLITE_READONLY:
    case SQLITE_INTERRUPT:
    case SQLITE_IOERR:
    case SQLITE_FULL:
    case SQLITE_CANTOPEN:
    case SQLITE_PROTOCOL:
      return false;
    default:
      return true;
  }
}

}  // namespace

std::string BackupSetDB::dbPath(const std::string& cacheDir) {
  return stringByAppendingPathComponent(cacheDir, "backupset.db");
}

bool BackupSetDB::exists(const std::string& cacheDir) {
  return access(dbPath(cacheDir).c_str(), F_OK) == 0 || errno != ENOENT;
}

Result<std::unique_ptr<BackupSetDB>> BackupSetDB::open(const std::string& cacheDir,
                                                       std::string_view storageLocationProviderType) {
  const auto path = dbPath(cacheDir);
  LOG_DEBUG("BackupSetDB init: path={}", path);
  TRY(ensureDirectoryExists(cacheDir));

  auto& file = File::atPath(path);
  const std::scoped_lock lock(file.opening);
  const auto openDatabase = [&]() -> Result<std::unique_ptr<Database>> {
    if (file.instances == 0 && isCutShort(path))
      return fail(kSQLiteErrorDomain, SQLITE_CORRUPT, path + " is cut short");
    auto database = TRY(Database::open(path));
    const int64_t version = TRY(database->inDatabase(schemaVersion));
    // Nobody knows what a later release keeps in its file. That release can go on with the new file when it is back.
    if ((version == 1 || version > kCurrentSchemaVersion) && file.instances == 0) {
      LOG_INFO("backup set db schema version is {}; deleting backup set db and recreating it", version);
      database.reset();
      TRY(removeDatabase(path));
      database = TRY(Database::open(path));
    }
    TRY(upgradeSchema(*database, storageLocationProviderType));
    // 128 MB hold the inner pages of an index of ten million blobs, and all pages that one transaction changes. Each
    // new blob changes a page of its own, and pages that don't fit are written twice.
    TRY(database->inDatabase([](Connection& db) { return db.execute("PRAGMA cache_size = -131072"); }));
    // The log may grow to 256 MB: moving it into the file waits for the disk, and everybody else waits meanwhile.
    TRY(database->inDatabase([](Connection& db) { return db.execute("PRAGMA wal_autocheckpoint = 65536"); }));
    return database;
  };

  auto database = openDatabase();
  const bool recreate = !database && shouldRecreateAfterOpenError(database.error()) && file.instances == 0;
  if (recreate) {
    LOG_INFO("error creating {}; trying again: {}", path, database.error());
    TRY(removeDatabase(path));
    if (auto marked = touchFile(markerPath(cacheDir)); !marked)
      LOG_ERROR("failed to write {}: {}", markerPath(cacheDir), marked.error());
    database = openDatabase();
  }
  if (!database) {
    LOG_ERROR("error opening {}; not recreating it: {}", path, database.error());
    return fail(database.error());
  }
  return std::unique_ptr<BackupSetDB>(new BackupSetDB(file, *std::move(database), recreate));
}

BackupSetDB::BackupSetDB(File& file, std::unique_ptr<Database> database, bool recreatedAfterOpenError)
    : file_(&file), database_(std::move(database)), recreatedAfterOpenError_(recreatedAfterOpenError) {
  ++file.instances;
}

void BackupSetDB::Leave::operator()(File* file) const {
  --file->instances;
}

Result<> BackupSetDB::deleteFiles(const std::string& cacheDir) {
  const auto path = dbPath(cacheDir);
  auto& file = File::atPath(path);
  const std::scoped_lock lock(file.opening);
  if (file.instances > 0) return fail(kBackupSetDBErrorDomain, -1, path + " is in use and can't be deleted");
  TRY(removeDatabase(path));
  removeRecreatedAfterOpenErrorMarker(cacheDir);
  return {};
}

bool BackupSetDB::recreatedAfterOpenErrorMarkerExists(const std::string& cacheDir) {
  return access(markerPath(cacheDir).c_str(), F_OK) == 0;
}

void BackupSetDB::removeRecreatedAfterOpenErrorMarker(const std::string& cacheDir) {
  if (auto removed = removeFile(markerPath(cacheDir)); !removed) LOG_ERROR("{}", removed.error());
}

Result<> BackupSetDB::forgetObjects(const std::string& cacheDir, std::string_view storageLocationProviderType) {
  if (!exists(cacheDir)) return {};
  const auto forget = [&]() -> Result<> {
    const auto index = TRY(open(cacheDir, storageLocationProviderType));
    TRY(index->inTransaction(kiv::forgetObjects, Durability::full));
    return checkIntegrity(*index, nullptr);
  };
  const auto forgotten = forget();
  if (forgotten) return {};
  LOG_ERROR("deleting the damaged index {}: {}", dbPath(cacheDir), forgotten.error());
  return deleteFiles(cacheDir);
}

Result<> BackupSetDB::clearCache(const std::string& cacheDir, std::string_view storageLocationProviderType) {
  TRY(forgetObjects(cacheDir, storageLocationProviderType));
  const std::string keySet = BackupSetPaths(lastPathComponent(cacheDir)).keySet();
  if (!exists(cacheDir)) return CachedFile::removeCacheDirAtPath(cacheDir, "/files" + keySet);
  const auto names = TRY(contentsOfDirectory(cacheDir));
  for (const std::string& name : names)
    if (!name.starts_with(lastPathComponent(dbPath(cacheDir))))
      TRY(CachedFile::removeCacheDirAtPath(stringByAppendingPathComponent(cacheDir, name), keySet));
  return {};
}

Result<bool> BackupSetDB::isInitialized() {
  return inDatabase([](Connection& db) -> Result<bool> {
    auto row = TRY(db.query("SELECT 1 FROM initialized"));
    return row.next();
  });
}

Result<std::optional<Date>> BackupSetDB::dateOfInitialization() {
  return inDatabase([](Connection& db) -> Result<std::optional<Date>> {
    auto row = TRY(db.query("SELECT max(date) FROM initialized"));
    return TRY(row.next()) ? row.date(0) : std::nullopt;
  });
}

Result<> BackupSetDB::setInitialized() {
  return inTransaction(kiv::setInitialized, Durability::full);
}

// --- Whether unreferenced data has to be looked for ---

// This text changes whenever objects are added, records are added or deleted, or the index is built anew: row ids are
// never given twice.
static Result<std::string> contents(Connection& db) {
  auto row = TRY(db.query("SELECT format('%s %s %s', (SELECT group_concat(seq) FROM sqlite_sequence), "
                          "(SELECT count(*) FROM backup_records), (SELECT max(date) FROM initialized))"));
  TRY(row.next());
  return row.text(0);
}

Result<bool> BackupSetDB::isAsAfterRemoval() {
  const std::string now = TRY(inDatabase(contents));
  const std::lock_guard lock(file_->mutex);
  return now == file_->contentsAfterRemoval &&
         std::chrono::steady_clock::now() - file_->lastRemoval < std::chrono::days(1);
}

Result<> BackupSetDB::unreferencedDataWasRemoved() {
  std::string now = TRY(inDatabase(contents));
  const std::lock_guard lock(file_->mutex);
  file_->contentsAfterRemoval = std::move(now);
  file_->lastRemoval = std::chrono::steady_clock::now();
  return {};
}

// --- What a first backup doesn't have to look up ---

void BackupSetDB::willAdd(const std::string& blobIdentifier) {
  std::call_once(beganToAdd_, [&] {
    const auto hasObjects = database_->inDatabase([](Connection& db) -> Result<bool> {
      auto row = TRY(db.query("SELECT 1 FROM packed_blobs UNION ALL SELECT 1 FROM unpacked_blobs "
                              "UNION ALL SELECT 1 FROM trees LIMIT 1"));
      return row.next();
    });
    if (!hasObjects.has_value() || *hasObjects) return;
    newIdentifiers_ = std::make_unique<NewIdentifiers>();
    beganEmpty_ = true;
  });
  if (beganEmpty_) newIdentifiers_->add(blobIdentifier);
}

bool BackupSetDB::isNew(const std::string& blobIdentifier) const {
  return beganEmpty_ && !newIdentifiers_->mayHave(blobIdentifier);
}

}  // namespace kiv
