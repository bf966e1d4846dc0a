#include "storage/s3/S3Service.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "core/http/TestHTTPServer.h"
#include "storage/cloud/TestCloudClock.h"

namespace kiv {
namespace {

struct Agreeing final : OpDelegate {
  Result<> opShouldContinue() override { return {}; }
};

std::string errorBody(std::string_view code) {
  return fmt::format("<Error><Code>{}</Code><Message>text</Message></Error>", code);
}

// Tests with replies that a well-behaved server doesn't give.
class S3ServiceTest : public testing::Test {
 protected:
  static StorageLocation locationAt(const std::string& url) {
    return {.hostname = "127.0.0.1", .port = std::stoi(url.substr(url.rfind(':') + 1)), .username = "id"};
  }
  std::vector<std::string> names() {
    const auto items = service_.itemsInDirectory("/bucket/folder", &delegate_).value();
    std::vector<std::string> names;
    for (const auto& [name, item] : items) names.push_back(name);
    return names;
  }

  std::vector<TestHTTPResponse> replies_;  // the last one stays
  TestHTTPServer server_{[this](const TestHTTPRequest&) {
    const TestHTTPResponse reply = replies_.front();
    if (replies_.size() > 1) replies_.erase(replies_.begin());
    return reply;
  }};
  TestCloudClock clock_;
  CloudServices services_{clock_, {}};
  const S3Service service_{locationAt(server_.url("")), "secret", services_, {}};
  Agreeing delegate_;
};

TEST_F(S3ServiceTest, TakesNoPartOfAListingForTheWhole) {
  const auto page = [](const std::string& names, const std::string& more) {
    std::string body = "<ListBucketResult>";
    for (const char name : names) body += fmt::format("<Contents><Key>folder/{}</Key></Contents>", name);
    return TestHTTPResponse{.body = body + more + "</ListBucketResult>"};
  };
  const std::string truncated = "<IsTruncated>true</IsTruncated>";

  replies_ = {page("ab", truncated), page("cd", "<IsTruncated>false</IsTruncated>")};
  EXPECT_THAT(names(), testing::ElementsAre("a", "b", "c", "d"));
  EXPECT_TRUE(server_.requests().back().query.contains("marker=folder%2Fb"));
  replies_ = {page("a", truncated + "<NextContinuationToken>x+/</NextContinuationToken>"), page("b", "")};
  EXPECT_THAT(names(), testing::ElementsAre("a", "b"));
  EXPECT_TRUE(server_.requests().back().query.contains("continuation-token=x%2B%2F"));

  for (const auto& reply : {page("ab", truncated), TestHTTPResponse{.body = "<html>Log in here</html>"},
                            TestHTTPResponse{.body = "<ListBucketResult><Contents>"}, TestHTTPResponse{}}) {
    replies_ = {reply};
    EXPECT_EQ(service_.itemsInDirectory("/bucket/folder", &delegate_).error().code(), -1) << reply.body;
  }
}

// A page that ends at a directory names no version, and the one of the page before doesn't belong to it.
TEST_F(S3ServiceTest, GoesOnBehindADirectory) {
  const auto page = [](const std::string& content) {
    return TestHTTPResponse{.body = "<ListVersionsResult>" + content + "</ListVersionsResult>"};
  };
  replies_ = {page("<Version><Key>a</Key></Version><IsTruncated>true</IsTruncated>"
                   "<NextKeyMarker>a</NextKeyMarker><NextVersionIdMarker>v</NextVersionIdMarker>"),
              page("<CommonPrefixes><Prefix>b/</Prefix></CommonPrefixes><IsTruncated>true</IsTruncated>"
                   "<NextKeyMarker>b/</NextKeyMarker>"),
              page("<Version><Key>c</Key></Version>")};
  EXPECT_EQ(service_.itemsWithVersionsInDirectory("/bucket", &delegate_)->size(), 3);
  const auto requests = server_.requests();
  EXPECT_TRUE(requests.at(1).query.contains("key-marker=a&") && requests[1].query.contains("version-id-marker=v"));
  EXPECT_TRUE(requests.at(2).query.contains("key-marker=b%2F&"));
  EXPECT_FALSE(requests[2].query.contains("version-id-marker"));
}

TEST_F(S3ServiceTest, TakesNoOtherBytesThanThoseAskedFor) {
  Bytes buffer(4);
  const auto read = [&](uint64_t location, int status) {
    replies_ = {{.status = status, .body = "0123"}};
    return service_.readObjectAtPath("/bucket/a", ByteRange{location, 4}, buffer, nullptr, nullptr).value_or(0);
  };
  EXPECT_EQ(read(2, 206), 4);
  EXPECT_EQ(read(0, 200), 4);
  EXPECT_EQ(read(2, 200), 0);
}

TEST_F(S3ServiceTest, RepeatsOnlyWhatCanGetBetter) {
  struct Case {
    int status;
    std::string code;
    size_t requests;
    int64_t error;
  };
  for (const auto& [status, code, requests, error] : {
           Case{503, "SlowDown", 7, s3::kHTTPError},
           Case{400, "RequestTimeout", 7, s3::kHTTPError},
           Case{409, "OperationAborted", 7, s3::kHTTPError},
           Case{403, "RequestTimeTooSkewed", 1, s3::kHTTPError},
           Case{403, "AccessDenied", 1, s3::kHTTPError},
           Case{501, "NotImplemented", 1, s3::kHTTPError},
           Case{503, "GlacierExpeditedRetrievalNotAvailable", 1, s3::kHTTPError},
           Case{403, "InvalidObjectState", 1, code::kArchived},
           Case{404, "NoSuchKey", 1, -2},
       }) {
    replies_ = {{.status = status, .body = errorBody(code)}};
    const size_t before = server_.requests().size();
    Bytes buffer(1);  // shorter than what the service says
    const Error refusal = service_.readObjectAtPath("/bucket/a", ByteRange{0, 1}, buffer, nullptr, &delegate_).error();
    EXPECT_EQ(refusal.code(), error) << code;
    EXPECT_EQ(refusal.text("AmazonCode"), code);
    EXPECT_EQ(refusal.integer("HTTPStatusCode"), status);
    EXPECT_EQ(server_.requests().size() - before, requests) << code;
  }
}

TEST_F(S3ServiceTest, TakesNoWebPageForAnAnswer) {
  const TestHTTPResponse page{.body = "<html>Log in</html>", .headers = {{"Content-Type", "text/html; charset=utf-8"}}};
  Bytes buffer(page.body.size());
  const std::function<bool()> requests[] = {
      [&] { return service_.putObject(bytesOf("x"), "/bucket/a", "", {}, nullptr, &delegate_).has_value(); },
      [&] { return service_.itemAtPath("/bucket/a", "", &delegate_).has_value(); },
      [&] { return service_.contentsOfObjectAtPath("/bucket/a", nullptr, &delegate_).has_value(); },
      [&] { return service_.readObjectAtPath("/bucket/a", {}, buffer, nullptr, &delegate_).has_value(); },
  };
  for (const auto& succeeds : requests) {
    replies_ = {page};
    EXPECT_FALSE(succeeds());
    replies_ = {page, {.status = 302}, {}};
    EXPECT_TRUE(succeeds()) << "after the login";
  }
}

TEST_F(S3ServiceTest, NamesAnErrorWithoutAMessage) {
  replies_ = {{.status = 403, .body = "<Error><Code>QuotaExceeded</Code></Error>"}};
  EXPECT_EQ(service_.contentsOfObjectAtPath("/bucket/a", nullptr, nullptr).error().description(),
            "/bucket/a: the service answered with status 403 QuotaExceeded");
}

// The first attempt may have left another version, so removing the one that is known would not remove the object.
TEST_F(S3ServiceTest, KnowsNoVersionAfterARepeatedUpload) {
  const TestHTTPResponse stored{
      .headers = {{"x-amz-version-id", "v"}, {"ETag", "\"9dd4e461268c8034f5c8564e155c67a6\""}}};
  const auto put = [&] { return service_.putObject(bytesOf("x"), "/bucket/a", "", {}, nullptr, &delegate_).value(); };
  replies_ = {stored};
  EXPECT_EQ(put().versionIds, "v");
  EXPECT_EQ(put().checksum, "md5:9dd4e461268c8034f5c8564e155c67a6");
  replies_ = {{.disconnect = true}, stored};
  EXPECT_EQ(put().versionIds, std::nullopt);
}

TEST_F(S3ServiceTest, SignsAnewForAnotherHost) {
  TestHTTPServer other([](const TestHTTPRequest&) { return TestHTTPResponse{.body = "there"}; });
  replies_ = {{.status = 307, .headers = {{"Location", other.url("/a?x=y")}}}};
  EXPECT_EQ(textOf(service_.contentsOfObjectAtPath("/bucket/a", nullptr, nullptr).value()), "there");
  const auto first = server_.requests().at(0), second = other.requests().at(0);
  EXPECT_EQ(second.path, "/a");
  EXPECT_NE(first.headers.at("Authorization"), second.headers.at("Authorization"));

  replies_ = {{.status = 307, .headers = {{"Location", server_.url("/again")}}}};
  EXPECT_EQ(service_.contentsOfObjectAtPath("/bucket/a", nullptr, nullptr).error().integer("HTTPStatusCode"), 307);
  EXPECT_EQ(server_.requests().size(), 3) << "once only";

  replies_ = {
      {.status = 301, .body = errorBody("PermanentRedirect"), .headers = {{"x-amz-bucket-region", "eu-west-3"}}}};
  EXPECT_TRUE(
      service_.contentsOfObjectAtPath("/bucket/a", nullptr, nullptr).error().description().contains("eu-west-3"));
}

}  // namespace
}  // namespace kiv
