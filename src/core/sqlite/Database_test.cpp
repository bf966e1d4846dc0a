#include "core/sqlite/Database.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <filesystem>
#include <future>

#include "core/sqlite/TestDisk.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class DatabaseTest : public testing::Test {
 protected:
  DatabaseTest() {
    std::string pattern = std::filesystem::temp_directory_path() / "DatabaseTest-XXXXXX";
    directory_ = mkdtemp(pattern.data());
    path_ = directory_ / "test.db";
    database_ = open();
    execute("CREATE TABLE names (id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE)");
  }
  ~DatabaseTest() override {
    survivors.clear();
    diskFails = false;
    database_.reset();
    std::filesystem::remove_all(directory_);
  }

  std::unique_ptr<Database> open() { return Database::open(path_).value(); }
  void execute(std::string_view sql) {
    ASSERT_TRUE(database_->inDatabase([&](Connection& connection) { return connection.execute(sql); }));
  }
  static Result<int64_t> add(Connection& connection, std::string_view name) {
    return connection.execute("INSERT INTO names (name) VALUES (?)", name);
  }
  static std::vector<std::string> names(Database& database) {
    return database
        .inDatabase([](Connection& connection) -> Result<std::vector<std::string>> {
          std::vector<std::string> names;
          auto rows = TRY(connection.query("SELECT name FROM names ORDER BY name"));
          while (TRY(rows.next())) names.push_back(rows.text(0));
          return names;
        })
        .value();
  }

  std::filesystem::path directory_, path_;
  std::unique_ptr<Database> database_;
};

TEST_F(DatabaseTest, ValuesComeBackAsTheyWent) {
  const std::string name("caf\xe9\0/x", 7);  // file names are bytes
  const Bytes bytes{0, 1, 255};
  const Date date = dateFromSeconds(1700000000.5);
  execute("CREATE TABLE all_types (a, b, c, d, e, f, g, h, i)");
  auto checked = database_->inDatabase([&](Connection& connection) -> Result<> {
    TRY(connection.execute("INSERT INTO all_types VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)", UINT64_MAX, true, 0.25, name,
                           bytes, date, std::optional<int64_t>(), std::string_view(), ByteView()));
    auto row = TRY(connection.query("SELECT * FROM all_types"));
    EXPECT_TRUE(TRY(row.next()));
    EXPECT_EQ(row.unsignedInteger(0), UINT64_MAX);
    EXPECT_EQ(row.optionalInteger(1), 1);
    EXPECT_EQ(row.real(2), 0.25);
    EXPECT_EQ(row.text(3), name);
    EXPECT_EQ(row.data(4), bytes);
    EXPECT_EQ(row.date(5), date);
    EXPECT_EQ(row.optionalInteger(6), std::nullopt);
    EXPECT_EQ(row.date(6), std::nullopt);
    EXPECT_EQ(row.optionalText(7), "") << "empty is not absent";
    EXPECT_FALSE(row.isNull(8)) << "empty is not absent";
    EXPECT_FALSE(TRY(row.next()));
    EXPECT_FALSE(TRY(row.next())) << "the rows must not start again";
    return {};
  });
  EXPECT_TRUE(checked);
}

TEST_F(DatabaseTest, CountsChangedRows) {
  auto checked = database_->inDatabase([&](Connection& connection) -> Result<> {
    EXPECT_EQ(TRY(add(connection, "a")), 1);
    EXPECT_EQ(TRY(add(connection, "b")), 1);
    EXPECT_EQ(connection.lastInsertRowId(), 2);
    EXPECT_EQ(TRY(connection.execute("UPDATE names SET name = name || '!'")), 2);
    EXPECT_EQ(TRY(connection.execute("CREATE TABLE other (id)")), 0);
    EXPECT_EQ(TRY(connection.execute("DELETE FROM names WHERE id = ?", 7)), 0);
    return {};
  });
  EXPECT_TRUE(checked);
}

TEST_F(DatabaseTest, ErrorsCarryThePrimaryResultCode) {
  auto code = [&](auto block) -> int64_t {
    auto result = database_->inDatabase(block);
    if (result) return 0;
    EXPECT_EQ(result.error().domain(), kSQLiteErrorDomain);
    return result.error().code();
  };
  EXPECT_EQ(code([](Connection& connection) { return add(connection, "a"); }), 0);
  EXPECT_EQ(code([](Connection& connection) { return add(connection, "a"); }), 19);
  EXPECT_EQ(code([](Connection& connection) { return connection.execute("nonsense"); }), 1);
  EXPECT_EQ(code([](Connection& connection) { return connection.execute("SELECT 1; DELETE FROM names"); }), 21);
  EXPECT_EQ(code([](Connection& connection) { return connection.execute("SELECT ?, ?", 1); }), 21);

  const auto text = directory_ / "text";
  const int file = ::open(text.c_str(), O_WRONLY | O_CREAT, 0600);
  const std::string content(4096, 'x');
  ASSERT_EQ(write(file, content.data(), content.size()), 4096);
  close(file);
  EXPECT_EQ(Database::open(text).error().code(), 26);
  EXPECT_EQ(Database::open(directory_ / "missing", {.create = false}).error().code(), 14);
  EXPECT_EQ(Database::open(directory_ / "missing" / "file").error().code(), 14);
}

TEST_F(DatabaseTest, FilesAreForTheOwnerOnly) {
  for (const auto& entry : std::filesystem::directory_iterator(directory_))
    EXPECT_EQ(entry.status().permissions(), std::filesystem::perms(0600)) << entry;
}

TEST_F(DatabaseTest, PragmasAreNeverAnsweredFromTheCache) {
  for (const char* size : {"100", "200", "100"}) {
    execute(std::string("PRAGMA cache_size = ") + size);
    auto read = database_->inDatabase([](Connection& connection) -> Result<std::string> {
      auto row = TRY(connection.query("PRAGMA cache_size"));
      TRY(row.next());
      return row.text(0);
    });
    EXPECT_EQ(read.value(), size);
  }
}

TEST_F(DatabaseTest, EnteringAgainIsAnErrorThatNamesTheMistake) {
  auto outer = database_->inTransaction([&](Connection& connection) -> Result<> {
    TRY(add(connection, "a"));
    auto inner = database_->inDatabase([](Connection&) -> Result<> { return {}; });
    EXPECT_FALSE(inner);
    EXPECT_THAT(inner.error().description(), HasSubstr("entered again"));
    return {};
  });
  EXPECT_TRUE(outer);
  EXPECT_THAT(names(*database_), ElementsAre("a"));
}

TEST_F(DatabaseTest, AFailedBlockLeavesNoTrace) {
  auto result = database_->inTransaction([&](Connection& connection) -> Result<int> {
    TRY(add(connection, "a"));
    return fail("TestErrorDomain", -2, "gone");
  });
  EXPECT_TRUE(result.error().isErrorWithDomain("TestErrorDomain", -2));
  EXPECT_THROW(std::ignore = database_->inTransaction([&](Connection& connection) -> Result<> {
    TRY(add(connection, "b"));
    throw std::bad_alloc();
  }),
               std::bad_alloc);
  EXPECT_THAT(names(*database_), ElementsAre());
}

TEST_F(DatabaseTest, AFailedSavepointUndoesOnlyItself) {
  auto result = database_->inTransaction([&](Connection& connection) -> Result<> {
    TRY(add(connection, "outer"));
    for (const char* name : {"kept", "undone"}) {
      std::ignore = connection.savepoint([&]() -> Result<> {
        TRY(add(connection, name));
        if (name == std::string_view("undone")) return fail("TestErrorDomain", -1, "no");
        return {};
      });
    }
    return {};
  });
  EXPECT_TRUE(result);
  EXPECT_THAT(names(*database_), ElementsAre("kept", "outer"));
}

// SQLite undoes a whole transaction when the disk is full. A block that ignores the error must not go on outside of any
// transaction, nor may its end count as a commit.
TEST_F(DatabaseTest, AFullDiskIsReportedAndLeavesNoTrace) {
  execute("PRAGMA max_page_count = 20");
  auto result = database_->inTransaction([&](Connection& connection) -> Result<> {
    TRY(add(connection, "before"));
    auto large = connection.savepoint([&] { return add(connection, std::string(200'000, 'x')); });
    EXPECT_EQ(large.error().code(), 13);
    EXPECT_EQ(add(connection, "after").error().code(), 13);
    return {};
  });
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().code(), 13);
  EXPECT_THAT(names(*database_), ElementsAre());
  EXPECT_TRUE(database_->inTransaction([](Connection& connection) { return add(connection, "later"); }));
}

TEST_F(DatabaseTest, AFailedCommitIsReportedAndRolledBack) {
  diskFails = true;
  auto result = database_->inTransaction([](Connection& connection) { return add(connection, "a"); }, Durability::full);
  diskFails = false;
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().code(), 10);
  EXPECT_THAT(names(*database_), ElementsAre());

  execute("PRAGMA foreign_keys = ON");
  execute("CREATE TABLE refs (id REFERENCES names(id) DEFERRABLE INITIALLY DEFERRED)");
  result = database_->inTransaction(
      [](Connection& connection) { return connection.execute("INSERT INTO refs VALUES (9)"); });
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().code(), 19);
  EXPECT_TRUE(database_->inTransaction([](Connection& connection) { return add(connection, "b"); }));
}

TEST_F(DatabaseTest, WhatMustSurviveAPowerCutDoes) {
  survivors = directory_ / "survivors";
  std::filesystem::create_directory(survivors);
  ASSERT_TRUE(database_->inDatabase([](Connection& connection) { return connection.checkpoint(); }).value());
  auto afterPowerCut = [&] {
    const auto disk = std::exchange(survivors, {});
    std::filesystem::copy(disk, directory_ / "copy");
    auto result = names(*Database::open(directory_ / "copy" / "test.db").value());
    std::filesystem::remove_all(directory_ / "copy");
    survivors = disk;
    return result;
  };
  auto insert = [&](const char* name, Durability durability) {
    EXPECT_TRUE(database_->inTransaction([&](Connection& connection) { return add(connection, name); }, durability));
  };
  insert("a", Durability::full);
  EXPECT_THAT(afterPowerCut(), ElementsAre("a"));
  insert("b", Durability::normal);
  EXPECT_THAT(afterPowerCut(), ElementsAre("a")) << "a normal commit costs no sync";
  insert("c", Durability::full);
  EXPECT_THAT(afterPowerCut(), ElementsAre("a", "b", "c"));
}

TEST_F(DatabaseTest, AWriterWaitsForAnotherConnectionAndAReaderDoesNot) {
  auto other = open();
  std::promise<void> written, read;
  auto writer = std::async(std::launch::async, [&] {
    return database_->inTransaction([&](Connection& connection) -> Result<> {
      TRY(add(connection, "first"));
      written.set_value();
      read.get_future().wait();
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      return {};
    });
  });
  written.get_future().wait();
  EXPECT_THAT(names(*other), ElementsAre());
  read.set_value();
  EXPECT_TRUE(other->inTransaction([](Connection& connection) { return add(connection, "second"); }));
  EXPECT_TRUE(writer.get());
  EXPECT_THAT(names(*other), ElementsAre("first", "second"));
}

TEST_F(DatabaseTest, ManyMayOpenANewFileAtOnce) {
  for (int round = 0; round < 5; round++) {
    path_ = directory_ / std::to_string(round);
    std::vector<std::future<Result<std::unique_ptr<Database>>>> opened;
    for (int i = 0; i < 8; i++) opened.push_back(std::async(std::launch::async, [&] { return Database::open(path_); }));
    for (auto& each : opened) {
      auto database = each.get();
      ASSERT_TRUE(database) << database.error().description();
    }
  }
}

// A statement that was left after its first row would keep its read lock and hold up the emptying of the log.
TEST_F(DatabaseTest, AForgottenStatementHoldsNoLock) {
  ASSERT_TRUE(database_->inDatabase([](Connection& connection) { return add(connection, "a"); }));
  ASSERT_TRUE(database_->inDatabase([](Connection& connection) { return add(connection, "b"); }));
  auto other = open();
  auto result = database_->inDatabase([&](Connection& connection) -> Result<> {
    auto checkpoint = [&] { return other->inDatabase([](Connection& connection) { return connection.checkpoint(); }); };
    {
      auto rows = TRY(connection.query("SELECT * FROM names"));
      TRY(rows.next());
      EXPECT_FALSE(TRY(checkpoint())) << "at once, not after the patience for writers";
    }
    EXPECT_TRUE(TRY(checkpoint()));
    return {};
  });
  EXPECT_TRUE(result);
  EXPECT_EQ(std::filesystem::file_size(path_.string() + "-wal"), 0);
}

TEST_F(DatabaseTest, OneTextMayRunWithinItself) {
  auto result = database_->inDatabase([](Connection& connection) -> Result<std::vector<int64_t>> {
    constexpr auto sql = "SELECT value + ? FROM json_each('[1, 2]')";
    std::vector<int64_t> sums;
    auto outer = TRY(connection.query(sql, 0));
    while (TRY(outer.next())) {
      auto inner = TRY(connection.query(sql, outer.integer(0) * 10));
      while (TRY(inner.next())) sums.push_back(inner.integer(0));
    }
    return sums;
  });
  EXPECT_THAT(result.value(), ElementsAre(11, 12, 21, 22));
}

TEST_F(DatabaseTest, AKilledWriterLeavesNoTraceAndNoLock) {
  database_.reset();  // an open connection must not be carried into a child
  std::array<int, 2> pipe;
  ASSERT_EQ(pipe2(pipe.data(), O_CLOEXEC), 0);
  const pid_t child = fork();
  if (child == 0) {
    auto database = open();
    std::ignore = database->inTransaction([&](Connection& connection) -> Result<> {
      TRY(connection.execute("PRAGMA cache_size = 1"));  // so that changes reach the log before the commit
      for (int i = 0; i < 1000; i++) TRY(add(connection, std::to_string(i)));
      if (write(pipe[1], "", 1) == 1) pause();
      return {};
    });
    _exit(1);
  }
  char byte = 0;
  close(pipe[1]);
  ASSERT_EQ(read(pipe[0], &byte, 1), 1);
  close(pipe[0]);
  EXPECT_GT(std::filesystem::file_size(path_.string() + "-wal"), 10'000);
  database_ = open();
  auto waiting = std::async(std::launch::async, [&] {
    return database_->inTransaction([](Connection& connection) { return add(connection, "next"); });
  });
  EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  EXPECT_TRUE(waiting.get());
  EXPECT_THAT(names(*database_), ElementsAre("next"));
}

TEST_F(DatabaseTest, InterruptEndsARunningStatement) {
  auto endless = std::async(std::launch::async, [&] {
    return database_->inDatabase([](Connection& connection) {
      return connection.execute(
          "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n");
    });
  });
  while (endless.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready) database_->interrupt();
  EXPECT_EQ(endless.get().error().code(), 9);
  EXPECT_THAT(names(*database_), ElementsAre());
}

TEST_F(DatabaseTest, ReadsWhatOthersWriteUntilThereIsAStop) {
  std::stop_source stop;
  const auto reader = Database::openReadOnly(path_, stop.get_token()).value();
  execute("INSERT INTO names (name) VALUES ('a')");
  EXPECT_THAT(names(*reader), ElementsAre("a"));
  EXPECT_FALSE(reader->inDatabase([](Connection& connection) { return add(connection, "b"); }));

  const auto countForever = [&] {
    return reader->inDatabase([](Connection& connection) {
      return connection.execute("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT MAX(i) FROM n");
    });
  };
  auto running = std::async(std::launch::async, countForever);
  EXPECT_EQ(running.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  stop.request_stop();
  EXPECT_EQ(running.get().error().code(), 9);
  EXPECT_EQ(countForever().error().code(), 9);
}

}  // namespace
}  // namespace kiv
