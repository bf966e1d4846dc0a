#include "core/base/Error.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "core/base/Json.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

TEST(Error, ClassifiesWhatIsWorthRetrying) {
  struct Case {
    std::string domain;
    int64_t code;
    bool transient;
    ErrorInfo info = {};
  };
  const Case cases[] = {
      {"NSPOSIXErrorDomain", 2, false},
      {"NSPOSIXErrorDomain", 54, true},
      {"kCFErrorDomainCFNetwork", 1, true},
      {"NSOSStatusErrorDomain", -9849, true},
      {"NSURLErrorDomain", -1001, true},
      {"NSURLErrorDomain", -999, false},
      {"NSURLErrorDomain", -1199, false},
      {"NSURLErrorDomain", -1200, true},
      {"NSURLErrorDomain", -1205, true},
      {"NSURLErrorDomain", -1206, false},
      {"AnyErrorDomain", -11, true},
      {"AnyErrorDomain", 500, false},
      {"SFTPServerErrorDomain", -37, true},
      {"S3ServiceErrorDomain", -51002, true},
      {"S3ServiceErrorDomain", -51002, true, {{"AmazonCode", "SlowDown"}}},
      {"S3ServiceErrorDomain", -51002, false, {{"AmazonCode", "PoorAccountStanding"}}},
      {"S3ServiceErrorDomain", 503, true},
      {"S3ServiceErrorDomain", 500, false},
      {"KPSRequestErrorDomain", 502, true},
      {"VEZRequestErrorDomain", 429, true},
      {"KPSRequestErrorDomain", 503, false},
      {"PCloudRequestErrorDomain", 4000, true},
      {"PCloudRequestErrorDomain", 6000, false},
      {"GoogleDriveErrorDomain", 599, true},
      {"GoogleDriveErrorDomain", 429, false},
      {"GoogleDriveErrorDomain", -12, true, {{"NSLocalizedDescription", "User RATE LIMIT Exceeded."}}},
      {"GoogleDriveErrorDomain", -12, true, {{"errorMessage", "Rate Limit Exceeded"}}},
      {"GoogleDriveErrorDomain", -12, false, {{"errorMessage", "storage quota exceeded"}}},
      {"B2ErrorDomain", 400, true, {{"b2Message", "java.net.SocketTimeoutException: Read timed out"}}},
      {"B2ErrorDomain", 400, false, {{"b2Message", "bad request"}}},
      {"B2ErrorDomain", 429, true},
      {"DropboxErrorDomain", 408, true},
      {"MSGraphErrorDomain", 600, false},
      {"SFTPItemFSErrorDomain", -1, true, {{"libssh2SessionError", -13}}},
      {"SFTPItemFSErrorDomain", -1, false, {{"libssh2SessionError", -18}}},
      {"SFTPItemFSErrorDomain", -1, true, {{"libssh2SessionError", -31}, {"libssh2SFTPError", 7}}},
      {"SFTPItemFSErrorDomain", -1, false, {{"libssh2SessionError", -31}, {"libssh2SFTPError", 2}}},
  };
  for (const auto& c : cases) {
    const Error error(c.domain, c.code, c.info);
    EXPECT_EQ(error.isTransientError(), c.transient) << fmt::format("{}", error);
  }
}

TEST(Error, RecognisesExpiredB2Tokens) {
  const ErrorInfo expired{{"b2Code", "expired_auth_token"}};
  EXPECT_TRUE(Error("B2ErrorDomain", 401, expired).isB2AuthTokenError());
  EXPECT_FALSE(Error("B2ErrorDomain", 400, expired).isB2AuthTokenError());
  EXPECT_FALSE(Error("B2ErrorDomain", 401, "unauthorized").isB2AuthTokenError());
}

TEST(Error, TranslatesTheSystemsNumbers) {
  const std::pair<int, int64_t> cases[] = {{ENOENT, posix::kENOENT},       {EAGAIN, posix::kEAGAIN},
                                           {EDEADLK, posix::kEDEADLK},     {ECONNRESET, posix::kECONNRESET},
                                           {ENOTEMPTY, posix::kENOTEMPTY}, {ENOTSUP, posix::kENOTSUP},
                                           {ETIMEDOUT, posix::kETIMEDOUT}, {EUCLEAN, posix::kEIO}};
  for (auto [number, code] : cases) EXPECT_EQ(posixError(number, "x").code(), code) << number;

  const auto error = posixError(ENOENT, "failed to open /x");
  EXPECT_EQ(error.description(), "failed to open /x: No such file or directory");
  EXPECT_TRUE(error.isNotFound());
  EXPECT_TRUE(posixError(ECONNRESET, "read").isConnectionResetError());
}

TEST(Error, TravelsAsJSON) {
  const auto cause = std::make_shared<const Error>("InnerErrorDomain", 7, "the cause");
  const auto middle = std::make_shared<const Error>(Error("MiddleErrorDomain", 8, "between").with("cause", cause));
  const auto error = Error("OuterErrorDomain", -5, "outer \xff")  // a file name that is not UTF-8
                         .with("url", Url{"https://host/path"})
                         .with("status", int64_t{503})
                         .with("ratio", 0.5)
                         .with("cause", middle);

  const auto read = Error::fromJSON(json::parse(json::write(error.toJSON())).value());
  ASSERT_TRUE(read);
  EXPECT_TRUE(read->isErrorWithDomain("OuterErrorDomain", -5));
  EXPECT_EQ(read->description(), "outer \uFFFD");
  EXPECT_EQ(read->info().at("url"), ErrorValue(Url{"https://host/path"}));
  EXPECT_EQ(read->integer("status"), 503);
  EXPECT_EQ(read->info().at("ratio"), ErrorValue(0.5));
  const auto readMiddle = std::get<std::shared_ptr<const Error>>(read->info().at("cause"));
  EXPECT_EQ(std::get<std::shared_ptr<const Error>>(readMiddle->info().at("cause"))->description(), "the cause");
}

TEST(Error, LeavesOutUnreadableFacts) {
  const auto json = json::parse(R"({"domain": "D", "userInfo": {
    "kept": {"type": 5, "value": "2024-01-01"}, "noValue": {"type": 1}, "notAnEntry": 3,
    "badURL": {"type": 3, "value": "not a url"}, "badError": {"type": 4, "value": {"code": 1}}}})");
  const auto error = Error::fromJSON(json.value());
  ASSERT_TRUE(error);
  EXPECT_EQ(error->code(), 0);
  EXPECT_EQ(error->text("kept"), "2024-01-01");
  EXPECT_EQ(error->info().size(), 2u);  // "kept" and the description
  EXPECT_FALSE(Error::fromJSON(Json::array()));
}

TEST(Error, NestsAsDeepAsJSON) {
  const auto arrives = [](int depth) {
    Error error("D", 1, "innermost");
    for (int i = 0; i < depth; ++i) error = Error("D", 1, "d").with("cause", std::make_shared<const Error>(error));
    const auto json = json::parse(json::write(error.toJSON()));
    return json && Error::fromJSON(*json).has_value();
  };
  EXPECT_TRUE(arrives(169));
  EXPECT_FALSE(arrives(200));
}

Result<int> half(int number) {
  if (number % 2) return fail("TestErrorDomain", -1, "odd");
  return number / 2;
}
Result<int> quarter(int number) {
  const int value = TRY(half(number));
  return half(value);
}

TEST(Result, TryHandsErrorsUp) {
  EXPECT_EQ(quarter(8).value(), 2);
  EXPECT_EQ(quarter(6).error().description(), "odd");
  EXPECT_EQ(quarter(7).error().code(), -1);
}

}  // namespace
}  // namespace kiv
