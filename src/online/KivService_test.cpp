#include "online/KivService.h"

#include <gmock/gmock.h>

#include "core/base/Settings.h"
#include "core/http/TestHTTPServer.h"
#include "online/ServiceRequest.h"
#include "platform/Computer.h"

namespace kiv {
namespace {

class KivServiceTest : public testing::Test {
 protected:
  Json settingsFor(const std::string& url) {
    return {{"online",
             {{"url", url}, {"accountsSecret", "accounts"}, {"supportSecret", "support"}, {"reportsSecret", "mail"}}}};
  }

  TestHTTPResponse reply_{.body = R"({"regionName": "us", "status": "active"})"};
  TestHTTPServer server_{[this](const TestHTTPRequest&) { return reply_; }};
  const ServiceSettings settings_{settingsFor(server_.url(""))};
  const KivService service_{settings_};
};

TEST_F(KivServiceTest, SendsWhatTheServiceExpects) {
  const std::string name = Computer::name(), version(settings::kVersion);
  struct Case {
    std::function<bool()> call;
    std::string request;  // method and path
    Json body;            // a text is sent as it is
    std::string secret = {};
    std::string contentType = "application/json";
  };
  const Case cases[] = {
      {[&] { return service_.emailVerificationRequired("a+b@example.com").value()["status"] == "active"; },
       "GET /premiumapi/v1/accounts/emailVerificationRequired?emailAddress=a%2Bb%40example.com", "", "", ""},
      {[&] { return service_.setAccountPassword("p", "a@b", "123").has_value(); },
       "POST /premiumapi/v1/accounts/setPassword?",
       {{"password", "p"}, {"emailAddress", "a@b"}, {"verificationCode", "123"}},
       "accounts"},
      {[&] { return service_.verifyAccountPassword("p", {}, "a@b").has_value(); },
       "POST /premiumapi/v1/accounts/verifyPassword?",
       {{"password", "p"}, {"emailAddress", "a@b"}},
       "accounts"},
      {[&] { return service_.verifyAccountPassword("p", "42", "a@b").has_value(); },
       "POST /premiumapi/v1/accounts/verifyPassword?",
       {{"password", "p"}, {"emailAddress", "a@b"}, {"twoFactorAuthenticationCode", "42"}},
       "accounts"},
      {[&] {
         return service_.uploadKivPremiumStats("c", "s", "u", "n", UINT64_MAX, {{{"a", 1}}}).has_value();
       },
       "POST /premiumapi/v2/computers/stats?",
       {{"gcsCreds", "c"},
        {"computerSerial", "s"},
        {"computerName", name},
        {"planUUID", "u"},
        {"planName", "n"},
        {"totalStoredSize", UINT64_MAX},
        {"backupRecords", {{{"a", 1}}}},
        {"kivVersion", version}}},
      {[&] { return service_.getKivPremiumRegionName("c", "s").value() == "us"; },
       "POST /premiumapi/v2/computers/getKivPremiumRegionName?",
       {{"gcsCreds", "c"}, {"computerSerial", "s"}}},
      {[&] { return service_.getKivPremiumStoredSize("c", "s", "u").value()["status"] == "active"; },
       "POST /premiumapi/v2/computers/storedSize?",
       {{"gcsCreds", "c"}, {"computerSerial", "s"}, {"planUUID", "u"}}},
      {[&] { return service_.deleteKivPremiumBackupPlan("c", "u", "s").has_value(); },
       "POST /premiumapi/v1/computers/deletePremiumBackupPlan?",
       {{"gcsCreds", "c"}, {"computerSerial", "s"}, {"computerName", name}, {"planUUID", "u"}}},
      {[&] { return service_.sendActivityEmail("c", {}, "t", "h", "u").has_value(); },
       "POST /premiumapi/v1/emailReports?",
       {{"gcsCreds", "c"},
        {"computerSerial", ""},
        {"computerName", name},
        {"subject", "t"},
        {"htmlBody", "h"},
        {"planUUID", "u"}},
       "mail"},
      {[&] { return service_.checkComputerStatus("c", "s").value() == "active"; },
       "POST /premiumapi/v2/computers/checkComputerStatus?",
       {{"gcsCreds", "c"}, {"computerSerial", "s"}}},
      {[&] { return service_.sendCrashReport(bytesOf("crash"), "a@b").has_value(); }, "POST /api/v1/crashReports?",
       "crash", "support", "text/plain"},
      {[&] {
         return service_.sendAgentLog({'l', 'o', 'g'}).has_value();
       },
       "POST /api/v1/agentLogs?", "log", "support", "binary/octet-stream"},
      {[&] { return service_.sendImportActivityLog(bytesOf("import")).has_value(); }, "POST /api/v1/importActivityLog?",
       "import", "support", "binary/octet-stream"},
  };
  for (const auto& [call, line, body, secret, contentType] : cases) {
    EXPECT_TRUE(call()) << line;
    const TestHTTPRequest request = server_.requests().back();
    EXPECT_EQ(request.method + " " + request.path + "?" + request.query, line);
    EXPECT_EQ(body.is_string() ? Json(request.body) : json::parse(request.body).value(), body) << line;
    const auto header = [&](const char* key) { return request.headers.contains(key) ? request.headers.at(key) : ""; };
    EXPECT_EQ(header("X-Kiv-Shared-Secret"), secret) << line;
    EXPECT_EQ(header("Content-Type"), contentType) << line;
    EXPECT_EQ(header("x-kiv-email-address"), line.contains("crashReports") ? "a@b" : "") << line;
  }
  const Json report = {{"totalBytes", 5}};
  ASSERT_TRUE(service_.sendCacheUsageReport(report, "a@b"));
  const Json sent = json::parse(server_.requests().back().body).value();
  EXPECT_EQ(sent["report"], report);
  EXPECT_EQ(sent["emailAddress"], "a@b");
  EXPECT_EQ(sent["agentVersion"], version);
  EXPECT_GT(sent["summaryText"].get<std::string>().size(), 10);
}

TEST_F(KivServiceTest, TellsWhatTheServiceAnswers) {
  const HTTPHeaders isJSON{{"Content-Type", "application/json; charset=utf-8"}};
  const std::string text = R"({"error": "No.", "errorCode": "Denied"})";
  struct Case {
    TestHTTPResponse reply;
    int64_t code;
    std::string description;
  };
  const Case cases[] = {
      {{.status = 403, .body = text, .headers = isJSON}, 403, "No."},
      {{.status = 403, .body = text, .headers = {{"Content-Type", "text/plain"}}}, 403, text},
      {{.status = 400, .body = R"({"error": "First verify.", "errorCode": "VerificationRequired"})", .headers = isJSON},
       code::kAddressUnverified,
       "First verify."},
      {{.status = 500, .body = "{", .headers = isJSON}, 500, "{"},
      {{.status = 500, .body = "\xff"}, 500, "Unknown error"},
      {{.status = 201, .body = "made"}, 201, "made"},
      {{.status = 204}, 204, "Unknown error"},
  };
  for (const auto& [reply, code, description] : cases) {
    reply_ = reply;
    const auto result = service_.setAccountPassword("p", "a@b", "1");
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().domain(), KivService::errorDomain);
    EXPECT_EQ(result.error().code(), code);
    EXPECT_EQ(result.error().description(), description);
  }
  reply_ = {.body = "{}"};
  EXPECT_EQ(service_.getKivPremiumRegionName("c", "s").error().code(), -1);
  EXPECT_EQ(service_.checkComputerStatus("c", "s").value(), std::nullopt);
}

TEST_F(KivServiceTest, KeepsSecretsFromOthers) {
  TestHTTPServer other([](const TestHTTPRequest&) { return TestHTTPResponse{}; });
  for (const int status : {301, 307}) {
    reply_ = {.status = status, .headers = {{"Location", other.url("/here")}}};
    EXPECT_EQ(service_.setAccountPassword("p", "a@b", "1").error().code(), status);
  }
  EXPECT_TRUE(other.requests().empty());
}

TEST_F(KivServiceTest, SendsNothingInVain) {
  const ServiceSettings none, withoutSecrets(Json{{"online", {{"url", server_.url("")}}}});
  EXPECT_EQ(KivService(none).emailVerificationRequired("a@b").error().domain(), ServiceSettings::errorDomain);
  EXPECT_EQ(KivService(withoutSecrets).sendAgentLog({}).error().domain(), ServiceSettings::errorDomain);
  EXPECT_EQ(service_.setAccountPassword("", "a@b", "1").error().description(), "missing password");
  EXPECT_EQ(service_.sendActivityEmail("c", "s", "", "", {}).error().description(), "missing email subject");
  EXPECT_TRUE(server_.requests().empty());
}

TEST_F(KivServiceTest, RepeatsStatisticsForAWhile) {
  struct : OpDelegate {
    Result<> opShouldContinue() override {
      return server->requests().size() < most ? Result<>() : fail("TestErrorDomain", -7, "stopped");
    }
    const TestHTTPServer* server;
    size_t most = SIZE_MAX;
  } run;
  run.server = &server_;
  const KivService service(settings_, &run, std::chrono::milliseconds(1));
  using Outcome = std::pair<int64_t, size_t>;  // error code, requests
  const auto upload = [&] {
    const size_t before = server_.requests().size();
    const auto result = service.uploadKivPremiumStats("c", "s", "u", "n", 1, Json::array());
    return Outcome(result ? 0 : result.error().code(), server_.requests().size() - before);
  };
  reply_ = {.status = 503};
  EXPECT_EQ(upload(), Outcome(503, 6));
  reply_ = {.status = 401};
  EXPECT_EQ(upload(), Outcome(401, 1));
  reply_ = {.status = 503};
  run.most = server_.requests().size() + 2;
  EXPECT_EQ(upload(), Outcome(-7, 2));
}

}  // namespace
}  // namespace kiv
