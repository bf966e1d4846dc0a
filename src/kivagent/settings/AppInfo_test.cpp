// The small records that the agent keeps of its own life: versions, crashes.
#include "kivagent/settings/AppInfo.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "core/base/DateFormats.h"
#include "core/io/Files.h"
#include "kivagent/settings/AgentCrashReport.h"

namespace kiv {
namespace {

class AppInfoTest : public testing::Test {
 protected:
  ~AppInfoTest() override { std::filesystem::remove_all(directory_); }
  void write(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
  Json document() { return json::parse(contentsOfFile(path_).value()).value(); }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/appinfo-XXXXXX").value();
  const std::string path_ = directory_ + "/app_info.json";
};

TEST_F(AppInfoTest, RecordsEachNewVersionOnce) {
  AppInfo first = AppInfo::load(directory_).value();
  EXPECT_EQ(first.currentAppVersion().value(), std::nullopt);
  EXPECT_TRUE(first.allAppVersions()->empty());
  ASSERT_TRUE(first.updateAppVersion("5.2.1"));
  const Json written = document();
  EXPECT_EQ(written["app_version"], "5.2.1");
  const std::string installDate = written["app_version_history"][0]["install_date"];
  const auto date = dateFromText(installDate, "yyyy-MM-dd HH:mm:ss +0000");
  ASSERT_TRUE(date) << installDate;
  EXPECT_LT(now() - *date, std::chrono::minutes(1));

  std::filesystem::remove(path_);
  ASSERT_TRUE(first.updateAppVersion("5.2.1"));
  EXPECT_FALSE(std::filesystem::exists(path_));

  Json other = written;
  other["other"] = {1, 2};
  write(path_, other.dump());
  AppInfo second = AppInfo::load(directory_).value();
  ASSERT_TRUE(second.updateAppVersion("7.52"));
  EXPECT_EQ(document()["other"], other["other"]);
  EXPECT_EQ(second.currentAppVersion().value(), (AppVersion{7, 52}));
  EXPECT_EQ(second.allAppVersions().value(), (std::vector<AppVersion>{{5, 2}, {7, 52}}));
}

TEST_F(AppInfoTest, UnusableFiles) {
  for (const char* text : {"", "{", "[]"}) {
    write(path_, text);
    EXPECT_FALSE(AppInfo::load(directory_)) << text;
  }
  write(path_, R"({"app_version_history": [{"version": "7.1"}, {"version": "seven"}]})");
  EXPECT_EQ(AppInfo::load(directory_)->allAppVersions().error().description(), "major version not found in 'seven'");
}

TEST_F(AppInfoTest, SendsCrashReportsAndDeletesThem) {
  EXPECT_TRUE(AgentCrashReport::allCrashReports(directory_)->empty());

  const std::string reports = directory_ + "/Library/Logs/DiagnosticReports/";
  std::filesystem::create_directories(reports);
  for (const char* name : {"KivAgent_1.crash", "kivagent_2.crash", "KivAgent_3.log", "Other_4.crash"})
    write(reports + name, "report");
  const auto found = AgentCrashReport::allCrashReports(directory_).value();
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].path(), reports + "KivAgent_1.crash");

  EXPECT_FALSE(found[0].sendToKivService([](ByteView) -> Result<> { return fail("Test", -1, "offline"); }));
  EXPECT_TRUE(std::filesystem::exists(found[0].path()));
  std::string sent;
  EXPECT_TRUE(found[0].sendToKivService([&](ByteView report) {
    sent = textOf(report);
    return Result<>();
  }));
  EXPECT_EQ(sent, "report");
  EXPECT_FALSE(std::filesystem::exists(found[0].path()));
}

}  // namespace
}  // namespace kiv
