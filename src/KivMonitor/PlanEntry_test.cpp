/*
 * Checks the texts, the sign and the stop command of a menu item for backups not started, running,
 * paused, finished and aborted. Each case builds a PlanEntry from a piece of JSON and compares its
 * menuItem().
 */
#include "KivMonitor/PlanEntry.h"

#include <gtest/gtest.h>

#include "core/base/LocalFormats.h"

namespace kiv {
namespace {

TEST(PlanEntryTest, SaysHowTheBackupGoes) {
  // Date() is the start of the clock, the same moment as "finishedTime":0 in the cases. Going
  // through localText() keeps the test independent of the time zone.
  const std::string finished = "Finished " + localText(Date());
  const struct {
    const char* activity;
    const char* title;
    std::string status, secondLine;  // "-": not shown
    bool canStop;
    BackupMenuItem::Sign sign;
  } cases[] = {
      {"", "Home", "Not started yet", "-", false, BackupMenuItem::Sign::none},
      {"{}", "Home", "-", "-", true, BackupMenuItem::Sign::running},
      {R"({"countOfBytes":1500,"countOfBytesUploaded":1})", "Home", "Scanned 1.5 KB", "Uploaded 1 byte", true,
       BackupMenuItem::Sign::running},
      {R"({"countOfBytes":1500,"totalBytes":3000,"errorCount":1})", "Home (1 error)", "Scanned 1.5 KB of 3 KB (50%)",
       "-", true, BackupMenuItem::Sign::running},
      {R"({"countOfBytes":4000,"totalBytes":3000})", "Home", "Scanned 4 KB of 3 KB (100%)", "-", true,
       BackupMenuItem::Sign::running},
      {R"({"countOfBytes":1500,"pauseReason":"On battery"})", "Home", "On battery", "-", true,
       BackupMenuItem::Sign::running},
      {R"({"finishedTime":0})", "Home", finished, "next", false, BackupMenuItem::Sign::fine},
      {R"({"finishedTime":0,"errorCount":2})", "Home (2 errors)", finished + " (2 errors)", "next", false,
       BackupMenuItem::Sign::errors},
      {R"({"finishedTime":0,"aborted":true})", "Home", "Aborted", "next", false, BackupMenuItem::Sign::errors},
      {R"({"finishedTime":0,"aborted":true,"abortReason":"Disk full"})", "Home", "Aborted: Disk full", "next", false,
       BackupMenuItem::Sign::errors},
  };
  for (const auto& [activity, title, status, secondLine, canStop, sign] : cases) {
    // "next" must show up as the second line of finished backups only; running ones show their
    // upload there or nothing.
    PlanEntry entry{.plan = {.name = "Home"}, .nextBackup = "next"};
    // An empty text leaves the entry without an activity, while "{}" is a backup that has begun
    // but has no figures yet.
    if (*activity) entry.activity = Activity::fromJSON(*json::parse(activity), Form::client);
    const BackupMenuItem item = entry.menuItem();
    EXPECT_EQ(item.title, title);
    // "-" stands for an absent text, so a case can tell it from an empty one.
    EXPECT_EQ(item.status.value_or("-"), status);
    EXPECT_EQ(item.secondLine.value_or("-"), secondLine) << activity;
    EXPECT_EQ(item.canStop, canStop) << activity;
    EXPECT_EQ(item.sign, sign) << activity;
  }
}

}  // namespace
}  // namespace kiv
