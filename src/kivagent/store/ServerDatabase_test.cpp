#include "kivagent/store/ServerDatabase.h"

#include <sys/stat.h>

#include <fstream>

#include "kivagent/store/TestStore.h"

namespace kiv {
namespace {

using ServerDatabaseTest = TestStore;

TEST_F(ServerDatabaseTest, KeepsItsRowsAndIsForItsOwnerOnly) {
  EXPECT_FALSE(plans_.activeBackupPlans()) << "before there are tables";
  ASSERT_TRUE(database_.initializeDB());
  const auto location = addLocation();
  ASSERT_TRUE(plans_.saveBackupPlan(newPlan("P", *location.dbId)));

  std::filesystem::copy_file(path_, path_ + ".copy");  // without its log
  ServerDatabase again(path_ + ".copy");
  ASSERT_TRUE(again.initializeDB());
  EXPECT_EQ(StorageLocationTable(again, secrets_, *this).activeStorageLocations().value().size(), 1);
  for (const char* suffix : {"", "-wal"}) {
    struct stat status {};
    ASSERT_EQ(stat((path_ + suffix).c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600);
  }
}

TEST_F(ServerDatabaseTest, UpgradesAnOlderFile) {
  ASSERT_TRUE(Database::open(path_).value()->inDatabase([](Connection& db) -> Result<> {
    for (const char* sql :
         {"CREATE TABLE index_schema (version INTEGER PRIMARY KEY)", "INSERT INTO index_schema VALUES (14)",
          "CREATE TABLE storage_locations (id INTEGER PRIMARY KEY AUTOINCREMENT, active INTEGER, created_time REAL, "
          "updated_time REAL, name TEXT NOT NULL, plan_type TEXT NOT NULL, provider_type TEXT NOT NULL, json TEXT)",
          "INSERT INTO storage_locations VALUES (4, 1, 0, 0, '', '', '', '{\"uuid\": \"L\", \"active\": true}')",
          "CREATE TABLE backup_plans (id INTEGER PRIMARY KEY, active INTEGER, created_time REAL, updated_time REAL, "
          "json TEXT, name TEXT NOT NULL, budget_gb INTEGER NOT NULL)",
          "CREATE TABLE activity_errors (id INTEGER PRIMARY KEY, activity_uuid TEXT, error_domain TEXT, "
          "error_code INTEGER, backup_folder_uuid TEXT)",
          "INSERT INTO activity_errors VALUES (1, 'A', 'D', -1, 'F'), (2, 'A', 'D', -1, NULL), (3, 'A', 'D', -46, "
          "'F')"})
      TRY(db.execute(sql));
    return {};
  }));
  ASSERT_TRUE(database_.initializeDB());

  EXPECT_EQ(locations_.storageLocationWithDbId(4).value().uuid, "L");
  EXPECT_TRUE(plans_.saveBackupPlan(newPlan("P", 4)));
  std::vector<int64_t> severities;
  const auto errors = activities_.activityErrors("A").value();
  for (const auto& error : errors) severities.push_back(error.severity);
  EXPECT_THAT(severities, testing::ElementsAre(3, 4, 4));
}

TEST_F(ServerDatabaseTest, TellsOfADamagedFileAtEachStart) {
  const std::string damaged(5000, 'x');
  std::ofstream(path_) << damaged;
  for (int start = 0; start < 2; ++start) {
    const auto initialized = ServerDatabase(path_).initializeDB();
    ASSERT_FALSE(initialized);
    EXPECT_EQ(initialized.error().code(), 26);
    EXPECT_THAT(initialized.error().description(), testing::HasSubstr("put a copy of the file in its place"));
  }
  EXPECT_EQ(textOf(contentsOfFile(path_).value()), damaged);
}

TEST_F(ServerDatabaseTest, TellsWhereTheDiskIsFull) {
  ASSERT_TRUE(database_.initializeDB());
  const auto written = database_.inDatabase([](Connection& db) -> Result<> {
    TRY(db.execute("PRAGMA max_page_count = 1"));
    TRY(db.execute("CREATE TABLE more (content)"));
    TRY(db.execute("INSERT INTO more VALUES (zeroblob(100000))"));
    return {};
  });
  EXPECT_THAT(written.error().description(), testing::HasSubstr(path_));
}

TEST_F(ServerDatabaseTest, TellsOfDamageThatIsFoundLater) {
  ASSERT_TRUE(database_.initializeDB());
  const auto rootPage = database_.inDatabase([](Connection& db) -> Result<int64_t> {
    TRY(db.checkpoint());
    auto row = TRY(db.query("SELECT rootpage FROM sqlite_master WHERE name = 'backup_plans'"));
    TRY(row.next());
    return row.integer(0);
  });
  constexpr int64_t kPageSize = 4096;
  std::fstream(path_, std::ios::in | std::ios::out).seekp((*rootPage - 1) * kPageSize) << std::string(kPageSize, 'x');

  ServerDatabase damaged(path_);
  ASSERT_TRUE(damaged.initializeDB());
  const auto read = damaged.inDatabase([](Connection& db) { return db.execute("SELECT * FROM backup_plans"); });
  EXPECT_THAT(read.error().description(), testing::HasSubstr("remove the file and " + path_ + "-wal"));
}

}  // namespace
}  // namespace kiv
