#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Bytes.h"
#include "core/base/Date.h"
#include "core/base/Result.h"

struct sqlite3;
struct sqlite3_stmt;

namespace kiv {

inline constexpr std::string_view kSQLiteErrorDomain = "SQLiteErrorDomain";  // codes are SQLite's primary result codes

class Connection;

// A prepared statement in use. Its end resets it, so that no forgotten SELECT holds a read lock.
class Statement {
 public:
  Statement(Statement&&) noexcept;
  ~Statement();

  Result<bool> next();  // false after the last row

  // Columns of the current row, from 0.
  bool isNull(int column) const;
  int64_t integer(int column) const;
  uint64_t unsignedInteger(int column) const { return static_cast<uint64_t>(integer(column)); }
  double real(int column) const;
  std::string text(int column) const;
  std::string_view textView(int column) const;  // until the next call of next()
  Bytes data(int column) const;
  std::optional<int64_t> optionalInteger(int column) const;
  std::optional<std::string> optionalText(int column) const;
  std::optional<Date> date(int column) const;

 private:
  friend class Connection;
  Statement(Connection& connection, sqlite3_stmt* statement);
  Connection* connection_;
  sqlite3_stmt* statement_;
};

// What a block may do. Only Database hands it out, for the length of a block.
// Arguments are bound in order: integers (unsigned as the signed bits), doubles, texts, bytes, dates (seconds since 1970
// in a double), and optionals of these (absent is NULL).
class Connection {
 public:
  template <class... Args>
  Result<Statement> query(std::string_view sql, const Args&... args) {
    auto statement = prepare(sql);
    if (!statement) return statement;
    int index = 0;
    Result<> bound;
    ((bound = bound ? bind(*statement, ++index, args) : bound), ...);
    if (!bound) return std::unexpected(std::move(bound).error());
    return statement;
  }
  // Runs a statement to its end and gives the number of rows it changed.
  template <class... Args>
  Result<int64_t> execute(std::string_view sql, const Args&... args) {
    auto statement = query(sql, args...);
    if (!statement) return std::unexpected(std::move(statement).error());
    return finish(*statement);
  }
  int64_t lastInsertRowId() const;

  // Runs the block so that its failure undoes only its own changes.
  Result<> savepoint(const std::function<Result<>()>& block);

  // Makes every commit so far survive a power cut, whatever the durability they were made with.
  Result<> makeDurable();

  sqlite3* handle() const { return handle_; }

 private:
  friend class Database;
  friend class Statement;
  explicit Connection(sqlite3* handle);
  ~Connection();
  Result<Statement> prepare(std::string_view sql);
  Result<int64_t> finish(Statement& statement);
  Error error(std::string_view context) const;

  Result<> bind(Statement&, int index, std::nullopt_t);
  Result<> bind(Statement&, int index, int64_t value);
  Result<> bind(Statement&, int index, double value);
  Result<> bind(Statement&, int index, std::string_view text);
  Result<> bind(Statement&, int index, ByteView data);
  Result<> bind(Statement&, int index, Date date);
  template <class T>
    requires std::is_integral_v<T>
  Result<> bind(Statement& statement, int index, T value) {
    return bind(statement, index, static_cast<int64_t>(value));
  }
  Result<> bind(Statement& statement, int index, const std::string& text) {
    return bind(statement, index, std::string_view(text));
  }
  Result<> bind(Statement& statement, int index, const char* text) {
    return bind(statement, index, std::string_view(text));
  }
  template <class T>
  Result<> bind(Statement& statement, int index, const std::optional<T>& value) {
    return value ? bind(statement, index, *value) : bind(statement, index, std::nullopt);
  }

  sqlite3* handle_;
  struct Cache;
  std::unique_ptr<Cache> cache_;
};

enum class Durability { normal, full };  // full: the commit itself survives a power cut

// One SQLite file: one connection behind a mutex, used on the caller's thread. Entering it again from inside a block is
// an error, never a hang. WAL journal, 30 seconds of patience with other connections.
class Database {
 public:
  struct Options {
    bool create = true;
    mode_t mode = 0600;  // of a new file
  };
  static Result<std::unique_ptr<Database>> open(const std::string& path, Options options);
  static Result<std::unique_ptr<Database>> open(const std::string& path) { return open(path, Options()); }
  ~Database();

  // Both take a block Connection& -> Result<T> and return what it returns.
  template <class Block>
  auto inDatabase(Block&& block) -> std::invoke_result_t<Block, Connection&> {
    auto entered = enter();
    if (!entered) return std::unexpected(std::move(entered).error());
    return block(connection());
  }
  // BEGIN EXCLUSIVE; an error from the block rolls back.
  template <class Block>
  auto inTransaction(Block&& block, Durability durability = Durability::normal)
      -> std::invoke_result_t<Block, Connection&> {
    auto entered = enter();
    if (!entered) return std::unexpected(std::move(entered).error());
    if (auto begun = begin(durability); !begun) return std::unexpected(std::move(begun).error());
    auto result = block(connection());
    if (auto ended = end(durability, result.has_value()); !ended && result)
      return std::unexpected(std::move(ended).error());
    return result;
  }

  void interrupt();  // from any thread: the running statement fails with 9
  const std::string& path() const { return path_; }

 private:
  struct Entry {  // holds the mutex
    explicit Entry(Database& database);
    Entry(Entry&& other) noexcept;
    ~Entry();
    Database* database;
  };
  explicit Database(std::string path);
  Result<Entry> enter();
  Connection& connection();
  Result<> begin(Durability durability);
  Result<> end(Durability durability, bool commit);

  std::string path_;
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace kiv
