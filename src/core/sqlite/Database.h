#pragma once

#include <sys/types.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>
#include <type_traits>
#include <vector>

#include "core/base/Bytes.h"
#include "core/base/Date.h"
#include "core/base/Result.h"

struct sqlite3;
struct sqlite3_stmt;

namespace kiv {

inline constexpr std::string_view kSQLiteErrorDomain = "SQLiteErrorDomain";  // codes are SQLite's primary result codes

class Connection;

// A prepared statement in use, which must not outlive the block that made it. Its destructor resets the statement, so
// that no forgotten SELECT holds a read lock.
class Statement {
 public:
  Result<bool> next();  // false after the last row

  // Columns of the current row, from 0.
  bool isNull(int column) const;
  int64_t integer(int column) const;
  uint64_t unsignedInteger(int column) const { return static_cast<uint64_t>(integer(column)); }
  double real(int column) const;
  std::string text(int column) const { return std::string(textView(column)); }
  std::string_view textView(int column) const;  // until the next call of next()
  Bytes data(int column) const;
  std::optional<int64_t> optionalInteger(int column) const;
  std::optional<std::string> optionalText(int column) const;
  std::optional<Date> date(int column) const;

 private:
  friend class Connection;
  using Idle = std::vector<sqlite3_stmt*>;
  struct Release {
    Idle* idle;  // where the statement waits for its next use; null when it has none
    void operator()(sqlite3_stmt* statement) const;
  };
  Statement(Connection& connection, sqlite3_stmt* statement, Idle* idle)
      : connection_(&connection), statement_(statement, Release{idle}) {}

  // These give SQLite's result code.
  int bind(int index, std::nullopt_t);
  int bind(int index, int64_t value);
  int bind(int index, double value);
  int bind(int index, std::string_view text);
  int bind(int index, ByteView data);
  int bind(int index, Date date) { return bind(index, secondsSince1970(date)); }
  template <class T>
  requires std::is_integral_v<T>
  int bind(int index, T value) { return bind(index, static_cast<int64_t>(value)); }
  int bind(int index, const std::string& text) { return bind(index, std::string_view(text)); }
  int bind(int index, const char* text) { return bind(index, std::string_view(text)); }
  template <class T>
  int bind(int index, const std::optional<T>& value) {
    return value ? bind(index, *value) : bind(index, std::nullopt);
  }

  Connection* connection_;
  std::unique_ptr<sqlite3_stmt, Release> statement_;
};

// The connection that Database lends to a block; valid only inside the block.
// Arguments are bound in order: integers (unsigned as the signed bits), doubles, texts, bytes, dates (seconds since
// 1970 in a double), and optionals of these (absent is NULL). Statements are kept for their next use by their text, so
// values belong in arguments.
class Connection {
 public:
  template <class... Args>
  Result<Statement> query(std::string_view sql, const Args&... args) {
    auto statement = TRY(prepare(sql, sizeof...(args)));
    int index = 0;
    int failed = 0;
    ((failed = failed ? failed : statement.bind(++index, args)), ...);
    if (failed) return fail(error(failed));
    return statement;
  }
  // Runs a statement to its end and gives the number of rows it changed.
  template <class... Args>
  Result<int64_t> execute(std::string_view sql, const Args&... args) {
    auto statement = TRY(query(sql, args...));
    return finish(statement);
  }
  int64_t lastInsertRowId() const;

  // Runs a block () -> Result<T> so that its failure undoes only its own changes. Outside a transaction it makes one.
  template <class Block>
  auto savepoint(Block&& block) -> std::invoke_result_t<Block> {
    const bool outermost = TRY(begin());
    auto result = block();
    if (auto ended = end(outermost, result.has_value()); !ended) return fail(std::move(ended).error());
    return result;
  }

  // The directory in which VACUUM makes its second copy of the file.
  Result<std::string> temporaryDirectory();

  // Moves the log into the file and empties it. False when another connection is in the way; that is harmless.
  Result<bool> checkpoint();

 private:
  friend class Database;
  friend class Statement;
  Connection(const std::string& path, sqlite3* handle) : path_(path), handle_(handle) {}
  ~Connection();
  Result<Statement> prepare(std::string_view sql, int valueCount);
  Result<int64_t> finish(Statement& statement);
  Result<bool> begin();  // whether this is the transaction itself, not a savepoint within
  Result<> end(bool outermost, bool commit);
  void rollBack();
  Error error(int result);

  const std::string& path_;  // the database's
  sqlite3* handle_;
  std::map<std::string, Statement::Idle, std::less<>> statements_;
  bool inTransaction_ = false;
  std::optional<Error> lost_;  // why the transaction can no longer be committed
};

// What a function makes of each row of a query:  allRows(db.query("..."), [](const Statement& row) { ... })
template <class Make>
auto allRows(Result<Statement> query, Make&& make)
    -> Result<std::vector<std::invoke_result_t<Make&, const Statement&>>> {
  std::vector<std::invoke_result_t<Make&, const Statement&>> values;
  auto row = TRY(std::move(query));
  while (TRY(row.next())) values.push_back(make(std::as_const(row)));
  return values;
}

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
  // Opens a file that others write, without changing it, and waits at most a second for their locks. After a stop,
  // statements that take long fail with 9, even one that is already running.
  static Result<std::unique_ptr<Database>> openReadOnly(const std::string& path, std::stop_token stop);

  // inDatabase and inTransaction take a block Connection& -> Result<T> and return what it returns.
  // In inDatabase every statement commits by itself: a block that reads and then writes belongs in a transaction.
  template <class Block>
  auto inDatabase(Block&& block) -> std::invoke_result_t<Block, Connection&> {
    auto entry = TRY(enter(Durability::normal));
    return block(connection_);
  }
  // BEGIN EXCLUSIVE; an error from the block rolls back.
  template <class Block>
  auto inTransaction(Block&& block, Durability durability = Durability::normal)
      -> std::invoke_result_t<Block, Connection&> {
    auto entry = TRY(enter(durability));
    return connection_.savepoint([&] { return block(connection_); });
  }

  void interrupt();  // from any thread: the running statement fails with 9
  const std::string& path() const { return path_; }

 private:
  struct Leave {
    void operator()(Database* database) const;
  };
  using Entry = std::unique_ptr<Database, Leave>;  // holds the mutex
  Database(std::string path, sqlite3* handle) : path_(std::move(path)), connection_(path_, handle) {}
  Result<Entry> enter(Durability durability);

  const std::string path_;
  std::stop_token stop_;
  std::mutex mutex_;  // guards the connection and its durability
  std::atomic<std::thread::id> owner_;
  Connection connection_;
  Durability durability_ = Durability::normal;
};

// Whether a file is damaged, or no database at all.
bool isDamage(const Error& error);

// Opens a database whose content can be had again. A file that proves to be damaged is removed, and `open` makes a new
// one.
Result<std::unique_ptr<Database>> openOrBeginAnew(const std::string& path,
                                                  const std::function<Result<std::unique_ptr<Database>>()>& open);

}  // namespace kiv
