#include "core/sqlite/Database.h"

#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>

#include "core/base/ZoLog.h"

namespace kiv {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr std::chrono::milliseconds kPatience = 30s;
constexpr size_t kMostKeptStatements = 500;

}  // namespace

void Statement::Release::operator()(sqlite3_stmt* statement) const {
  if (!idle) {
    sqlite3_finalize(statement);
    return;
  }
  sqlite3_reset(statement);
  idle->push_back(statement);
}

Result<bool> Statement::next() {
  if (!statement_) return false;
  const int result = sqlite3_step(statement_.get());
  if (result == SQLITE_ROW) return true;
  // Stepping on would start the statement again from its first row.
  const auto ended = std::move(statement_);
  if (result == SQLITE_DONE) return false;
  return fail(connection_->error(result));
}

bool Statement::isNull(int column) const {
  return sqlite3_column_type(statement_.get(), column) == SQLITE_NULL;
}

int64_t Statement::integer(int column) const {
  return sqlite3_column_int64(statement_.get(), column);
}

double Statement::real(int column) const {
  return sqlite3_column_double(statement_.get(), column);
}

std::string_view Statement::textView(int column) const {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_.get(), column));
  return {text, static_cast<size_t>(sqlite3_column_bytes(statement_.get(), column))};
}

Bytes Statement::data(int column) const {
  const auto* data = static_cast<const uint8_t*>(sqlite3_column_blob(statement_.get(), column));
  return {data, data + sqlite3_column_bytes(statement_.get(), column)};
}

std::optional<int64_t> Statement::optionalInteger(int column) const {
  if (isNull(column)) return std::nullopt;
  return integer(column);
}

std::optional<std::string> Statement::optionalText(int column) const {
  if (isNull(column)) return std::nullopt;
  return text(column);
}

std::optional<Date> Statement::date(int column) const {
  if (isNull(column)) return std::nullopt;
  return dateFromSeconds(real(column));
}

int Statement::bind(int index, std::nullopt_t) {
  return sqlite3_bind_null(statement_.get(), index);
}

int Statement::bind(int index, int64_t value) {
  return sqlite3_bind_int64(statement_.get(), index, value);
}

int Statement::bind(int index, double value) {
  return sqlite3_bind_double(statement_.get(), index, value);
}

// An empty view may have no address, which SQLite would take for NULL.
int Statement::bind(int index, std::string_view text) {
  return sqlite3_bind_text64(statement_.get(), index, text.empty() ? "" : text.data(), text.size(), SQLITE_TRANSIENT,
                             SQLITE_UTF8);
}

int Statement::bind(int index, ByteView data) {
  return sqlite3_bind_blob64(statement_.get(), index, data.empty() ? "" : static_cast<const void*>(data.data()),
                             data.size(), SQLITE_TRANSIENT);
}

Connection::~Connection() {
  for (auto& [sql, idle] : statements_)
    for (auto* statement : idle) sqlite3_finalize(statement);
  sqlite3_close_v2(handle_);
}

Result<Statement> Connection::prepare(std::string_view sql, int valueCount) {
  if (lost_) return fail(*lost_);
  auto kept = statements_.find(sql);
  sqlite3_stmt* prepared = nullptr;
  if (kept != statements_.end() && !kept->second.empty()) {
    prepared = kept->second.back();
    kept->second.pop_back();
  } else {
    const char* rest = nullptr;
    const int result = sqlite3_prepare_v3(handle_, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT,
                                          &prepared, &rest);
    if (result != SQLITE_OK) return fail(error(result));
    if (!prepared || std::string_view(rest, sql.data() + sql.size()).find_first_not_of("; \n") != sql.npos) {
      sqlite3_finalize(prepared);
      return fail(kSQLiteErrorDomain, SQLITE_MISUSE, fmt::format("not exactly one statement: {}", sql));
    }
    // A PRAGMA takes effect, or reads its value, when it is prepared.
    const bool isPragma = sqlite3_strlike("%PRAGMA%", sqlite3_sql(prepared), 0) == 0;
    if (kept == statements_.end() && !isPragma && statements_.size() < kMostKeptStatements)
      kept = statements_.try_emplace(std::string(sql)).first;
  }
  Statement statement(*this, prepared, kept == statements_.end() ? nullptr : &kept->second);
  if (sqlite3_bind_parameter_count(prepared) != valueCount)
    return fail(kSQLiteErrorDomain, SQLITE_MISUSE, fmt::format("{} values given for: {}", valueCount, sql));
  return statement;
}

Result<int64_t> Connection::finish(Statement& statement) {
  const auto before = sqlite3_total_changes64(handle_);
  while (TRY(statement.next())) {
  }
  // After a statement that changed no rows, sqlite3_changes64 still gives the number of an earlier one.
  return sqlite3_total_changes64(handle_) == before ? 0 : sqlite3_changes64(handle_);
}

int64_t Connection::lastInsertRowId() const {
  return sqlite3_last_insert_rowid(handle_);
}

Result<bool> Connection::begin() {
  const bool outermost = sqlite3_get_autocommit(handle_);
  TRY(execute(outermost ? "BEGIN EXCLUSIVE" : "SAVEPOINT inner_block"));
  if (outermost) inTransaction_ = true;
  return outermost;
}

Result<> Connection::end(bool outermost, bool commit) {
  if (outermost) {
    auto committed = commit ? execute("COMMIT") : 0;
    rollBack();
    if (!committed) return fail(std::move(committed).error());
    return {};
  }
  auto ended = commit ? 0 : execute("ROLLBACK TO inner_block");
  if (ended) ended = execute("RELEASE inner_block");
  if (ended) return {};
  // The inner block's changes may still be there, and must not be committed with the others.
  lost_ = ended.error();
  return fail(*lost_);
}

void Connection::rollBack() {
  if (!sqlite3_get_autocommit(handle_)) sqlite3_exec(handle_, "ROLLBACK", nullptr, nullptr, nullptr);
  inTransaction_ = false;
  lost_.reset();
}

Error Connection::error(int result) {
  // "disk is full" and "disk I/O error" alone could mean any disk.
  Error error(kSQLiteErrorDomain, result & 0xff, fmt::format("{} ({})", sqlite3_errmsg(handle_), path_));
  // After a full disk and the like SQLite has undone the whole transaction. Whatever the block still does would be
  // committed statement by statement.
  if (inTransaction_ && !lost_ && sqlite3_get_autocommit(handle_)) lost_ = error;
  return error;
}

Result<std::string> Connection::temporaryDirectory() {
  char* name = nullptr;
  sqlite3_file_control(handle_, "main", SQLITE_FCNTL_TEMPFILENAME, &name);
  const std::unique_ptr<char, decltype(&sqlite3_free)> owner(name, sqlite3_free);
  if (!name) return fail(kSQLiteErrorDomain, SQLITE_CANTOPEN, "no directory for temporary files");
  const std::string_view path(name);
  return std::string(path.substr(0, path.rfind('/')));
}

Result<bool> Connection::checkpoint() {
  // With patience, the checkpoint would wait for readers, and hold up all other users of this connection.
  sqlite3_busy_timeout(handle_, 0);
  const int result = sqlite3_wal_checkpoint_v2(handle_, "main", SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
  sqlite3_busy_timeout(handle_, kPatience.count());
  if (result == SQLITE_BUSY) return false;
  if (result != SQLITE_OK) return fail(error(result));
  return true;
}

Result<std::unique_ptr<Database>> Database::open(const std::string& path, Options options) {
  // mknod instead of open: closing a descriptor would drop the locks of every other connection that this process has to
  // the file.
  if (options.create && mknod(path.c_str(), S_IFREG | options.mode, 0) != 0 && errno != EEXIST)
    return fail(kSQLiteErrorDomain, SQLITE_CANTOPEN, posixError(errno, "failed to create " + path).description());

  sqlite3* handle = nullptr;
  const int result = sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  std::unique_ptr<Database> database(new Database(path, handle));
  auto& connection = database->connection_;
  if (result != SQLITE_OK) return fail(connection.error(result));
  sqlite3_busy_timeout(handle, kPatience.count());

  // Two connections that switch a new file to WAL at the same time refuse each other at once, without patience.
  const auto deadline = steady_clock::now() + kPatience;
  auto switched = connection.execute("PRAGMA journal_mode = WAL");
  while (!switched && switched.error().code() == SQLITE_BUSY && steady_clock::now() < deadline) {
    std::this_thread::sleep_for(5ms);
    switched = connection.execute("PRAGMA journal_mode = WAL");
  }
  TRY(switched);
  TRY(connection.execute("PRAGMA synchronous = NORMAL"));
  TRY(connection.execute("PRAGMA wal_autocheckpoint = 8192"));
  TRY(connection.execute("PRAGMA journal_size_limit = 33554432"));
  return database;
}

Result<std::unique_ptr<Database>> Database::openReadOnly(const std::string& path, std::stop_token stop) {
  sqlite3* handle = nullptr;
  const int result = sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX, nullptr);
  std::unique_ptr<Database> database(new Database(path, handle));
  if (result != SQLITE_OK) return fail(database->connection_.error(result));
  sqlite3_busy_timeout(handle, 1000);
  // The statements themselves look at the stop: interrupt() would miss one that is just about to begin.
  database->stop_ = std::move(stop);
  constexpr int kInstructionsBetween = 10'000;
  sqlite3_progress_handler(
      handle, kInstructionsBetween,
      [](void* stop) -> int { return static_cast<const std::stop_token*>(stop)->stop_requested(); }, &database->stop_);
  return database;
}

Result<Database::Entry> Database::enter(Durability durability) {
  const auto self = std::this_thread::get_id();
  if (owner_ == self)
    return fail(kSQLiteErrorDomain, SQLITE_MISUSE, path_ + " was entered again from inside one of its own blocks");
  mutex_.lock();
  owner_ = self;
  Entry entry(this);
  if (durability != durability_) {
    TRY(connection_.execute(durability == Durability::full ? "PRAGMA synchronous = FULL"
                                                           : "PRAGMA synchronous = NORMAL"));
    durability_ = durability;
  }
  return entry;
}

void Database::Leave::operator()(Database* database) const {
  auto& connection = database->connection_;
  if (!sqlite3_get_autocommit(connection.handle_))
    LOG_ERROR("{}: rolling back a transaction that was left open", database->path_);
  connection.rollBack();
  database->owner_ = std::thread::id();
  database->mutex_.unlock();
}

void Database::interrupt() {
  sqlite3_interrupt(connection_.handle_);
}

bool isDamage(const Error& error) {
  return error.isErrorWithDomain(kSQLiteErrorDomain, SQLITE_CORRUPT) ||
         error.isErrorWithDomain(kSQLiteErrorDomain, SQLITE_NOTADB);
}

Result<std::unique_ptr<Database>> openOrBeginAnew(const std::string& path,
                                                  const std::function<Result<std::unique_ptr<Database>>()>& open) {
  auto database = open();
  if (database || !isDamage(database.error())) return database;
  LOG_ERROR("{} is damaged; beginning a new one: {}", path, database.error());
  for (const char* suffix : {"", "-shm", "-wal", "-journal"}) ::unlink((path + suffix).c_str());
  return open();
}

}  // namespace kiv
