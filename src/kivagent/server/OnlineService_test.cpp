#include "kivagent/server/OnlineService.h"

#include <gmock/gmock.h>

#include "core/http/TestHTTPServer.h"
#include "kivagent/server/TestServer.h"

namespace kiv {
namespace {

class OnlineServiceTest : public TestServer {
 protected:
  OnlineServiceTest() {
    end();
    write("Library/Application Support/KivAgent/services.json",
          json::write({{"online", {{"url", service_.url("")}, {"supportSecret", "s"}, {"reportsSecret", "r"}}}}));
    start();
  }
  StorageLocation addPremiumLocation() {
    StorageLocation location = addLocation("kivpremium");
    location.username = "anna@example.com";
    valueOf(server_->secrets.save(Secret::passwordForStorageLocationDbId(*location.dbId), "creds"));
    return valueOf(server_->locations.saveStorageLocation(location));
  }
  // The body of the newest request.
  Json received(const std::string& path) {
    const TestHTTPRequest request = service_.requests().back();
    EXPECT_EQ(request.path, path);
    return json::parse(request.body).value();
  }

  TestHTTPServer service_{[](const TestHTTPRequest&) { return TestHTTPResponse{.body = R"({"storedSize": 5})"}; }};
};

TEST_F(OnlineServiceTest, SpeaksForThePremiumLocation) {
  EXPECT_EQ(kivPremiumStoredSize(*server_, "plan").error().code(), -2);
  const StorageLocation location = addPremiumLocation();
  const std::string serial = server_->identity.serial().value();

  EXPECT_EQ(kivPremiumStoredSize(*server_, "plan").value(), Json({{"storedSize", 5}}));
  EXPECT_EQ(received("/premiumapi/v2/computers/storedSize"),
            Json({{"gcsCreds", "creds"}, {"computerSerial", serial}, {"planUUID", "plan"}}));

  ASSERT_TRUE(sendTestEmail(*server_, {{"emailReportJSON", {{"type", "kivpremium"}}}}));
  EXPECT_EQ(received("/premiumapi/v1/emailReports")["subject"], "Kiv Backup test email");

  const BackupPlan plan{.storageLocationDbId = location.dbId, .name = "Home", .planUUID = "plan"};
  const BackupRecord record{.backupFolderUUID = "folder", .backupRecordErrors = std::vector<BackupRecordError>(1)};
  ASSERT_TRUE(
      uploadKivPremiumStats(*server_, plan, 7, {std::make_shared<BackupRecord>(record)}, server_->opDelegate()));
  const Json stats = received("/premiumapi/v2/computers/stats");
  EXPECT_EQ(stats["planName"], "Home");
  EXPECT_EQ(stats["totalStoredSize"], 7);
  EXPECT_EQ(stats["backupRecords"], Json::array({record.toJSON(BackupRecord::Errors::counted)}));
}

TEST_F(OnlineServiceTest, GetsCrashReportsIfTheUserAgrees) {
  addPremiumLocation();
  const std::string report = "Library/Logs/DiagnosticReports/KivAgent_1.crash";
  write(report, "stack");
  ASSERT_TRUE(server_->settings.setSendCrashReports(false));
  sendCrashReports(*server_);
  EXPECT_TRUE(service_.requests().empty());
  ASSERT_TRUE(server_->settings.setSendCrashReports(true));
  sendCrashReports(*server_);
  const TestHTTPRequest request = service_.requests().at(0);
  EXPECT_EQ(request.body, "stack");
  EXPECT_EQ(request.headers.at("x-kiv-email-address"), "anna@example.com");
  EXPECT_FALSE(std::filesystem::exists(at(report)));
}

}  // namespace
}  // namespace kiv
