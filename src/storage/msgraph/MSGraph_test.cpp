#include "storage/msgraph/MSGraph.h"

#include "core/base/TestRoot.h"
#include "storage/cloud/TestCloudPlace.h"
#include "storage/msgraph/TestMSGraph.h"

namespace kiv {
namespace {

using testing::HasSubstr;
using Kind = TestCloudFault::Kind;

template <bool isSharePoint>
struct MSGraphPlace final : TestCloudPlace<TestMSGraph> {
  MSGraphPlace() { services.settings = ServiceSettings(TestMSGraph::settings()); }
  std::unique_ptr<ItemFS> open() override {
    return std::make_unique<MSGraph>(services, StorageLocationOptions(), isSharePoint,
                                     std::make_shared<MSGraphLogin>("microsoft-refresh"));
  }
  std::string path() const override { return "/Kiv Backup Data"; }
};
INSTANTIATE_TEST_SUITE_P(OneDrive, ItemFSContract,
                         testing::Values([] { return std::make_unique<MSGraphPlace<false>>(); }));
INSTANTIATE_TEST_SUITE_P(SharePoint, ItemFSContract,
                         testing::Values([] { return std::make_unique<MSGraphPlace<true>>(); }));

struct Agreeing final : OpDelegate {
  Result<> opShouldContinue() override { return {}; }
};

class MSGraphTest : public testing::Test {
 protected:
  MSGraph graph(bool isSharePoint = false) { return MSGraph(place_.services, {}, isSharePoint, login_); }
  Result<Item> write(const Bytes& contents = Bytes(5, 'x'), OpDelegate* opDelegate = nullptr) {
    return graph_.createFile(contents, "/a", {}, {}, nullptr, opDelegate);
  }
  // The requests since the last call, as "POST /v1.0/...".
  std::vector<std::string> newRequests() {
    std::vector<std::string> lines;
    const auto requests = place_.cloud.requests();
    for (; seen_ < requests.size(); ++seen_) {
      const auto& request = requests[seen_];
      std::string line = fmt::format("{} {}", request.method, request.path);
      if (const auto range = headerOf(request, "Content-Range"); !range.empty()) line += " " + range;
      lines.push_back(line);
    }
    return lines;
  }
  static HTTPHeaders type(const std::string& type) { return {{"Content-Type", type}}; }

  MSGraphPlace<false> place_;
  std::shared_ptr<MSGraphLogin> login_ = std::make_shared<MSGraphLogin>("microsoft-refresh");
  MSGraph graph_ = graph();
  Agreeing agreeing_;
  size_t seen_ = 0;
};

TEST_F(MSGraphTest, KnowsWhatARefusalMeans) {
  const std::string json = "application/json; charset=utf-8";
  for (const auto& [status, type, body, code, text] : {
           std::tuple{404, json, R"({"error": {"code": "itemNotFound", "message": "no"}})", -2,
                      "GET https://graph.microsoft.com/v1.0/me/: no"},
           {404, json, R"({"error": {"code": "ResourceNotFound", "message": "no drive"}})", 404, "no drive"},
           {404, json, R"({"error": {"message": "no"}})", -2, "me/: no"},
           {404, json, "{}", -2, "HTTP error 404"},
           {404, "text/html", "?", 404, "GET https://graph.microsoft.com/v1.0/me/: HTTP error 404"},
           {403, json, R"({"error": {"message": "no", "localizedMessage": "nein"}})", -12, "no (nein)"},
           {507, json, R"({"error": {"code": "quotaLimitReached", "message": "no"}})", -43, "lie in its trash"},
           {503, json, R"({"error": {"code": 1, "innerError": {}}})", 503, "HTTP error 503"},
           {503, json, "[1]", 503, "me/: HTTP error 503"},
       }) {
    SCOPED_TRACE(body);
    place_.cloud.fail({.on = "/me/", .status = status, .headers = this->type(type), .body = body});
    const auto about = graph_.about(nullptr);
    ASSERT_FALSE(about);
    EXPECT_EQ(about.error().code(), code);
    EXPECT_THAT(about.error().description(), HasSubstr(text));
  }
}

TEST_F(MSGraphTest, WaitsAsLongAsTheServiceAsks) {
  struct Case {
    std::string retryAfter, type;
    int failures;
    double least, most;
  };
  for (const auto& [retryAfter, type, failures, least, most] : {
           Case{"10", "application/json", 2, 50, 50},
           {"10", "application/json", 9, 510, 510},
           {"soon", "application/json", 2, 5, 5},
           {"10", "text/html", 2, 3, 5},
           {"", "application/json", 11, 511 + 400 + 400, 1'311 + 11},
       }) {
    SCOPED_TRACE(retryAfter + type);
    place_.cloud.failNoMore();
    HTTPHeaders headers = this->type(type);
    if (!retryAfter.empty()) headers["Retry-After"] = retryAfter;
    for (int number = 1; number <= failures; ++number)
      place_.cloud.fail({.on = "/me/", .first = number, .status = 429, .headers = headers});
    const double begin = place_.clock.now().count();
    EXPECT_TRUE(graph_.about(&agreeing_));
    EXPECT_GE(place_.clock.now().count() - begin, least - 0.001);
    EXPECT_LE(place_.clock.now().count() - begin, most + 0.001);
  }
}

TEST_F(MSGraphTest, GivesUpAfter21Attempts) {
  place_.cloud.fail({.on = "/me/", .every = 1, .status = 500});
  EXPECT_EQ(graph_.about(&agreeing_).error().code(), 500);
  std::set<std::string> ids;
  for (const auto& request : place_.cloud.requests())
    if (request.path == "/v1.0/me/") ids.insert(headerOf(request, "client-request-id"));
  EXPECT_EQ(ids.size(), 21);
}

TEST_F(MSGraphTest, GoesOnWithTheNewestRefreshToken) {
  std::vector<std::string> heard;
  login_ = std::make_shared<MSGraphLogin>("microsoft-refresh", "1",
                                          [&](const std::string& before, const std::string& refreshToken) {
                                            heard.push_back(before + " " + refreshToken);
                                          });
  const MSGraph graph = this->graph();
  EXPECT_TRUE(graph.about(nullptr));
  place_.service.revoked = {"microsoft-refresh"};
  EXPECT_TRUE(graph.about(nullptr));
  EXPECT_TRUE(this->graph().about(nullptr));
  EXPECT_THAT(heard,
              testing::ElementsAre("microsoft-refresh microsoft-refresh-1", "microsoft-refresh-1 microsoft-refresh-2"));
  place_.service.revoked.insert({"microsoft-refresh-1", "microsoft-refresh-2"});
  std::optional<Error> refusal;
  EXPECT_EQ(this->graph().oauthTokenIsValidAtPath("/", refusal), false);
  EXPECT_EQ(refusal.value().code(), -26);
  EXPECT_THAT(refusal->description(), HasSubstr("was revoked"));

  place_.services.settings = {};
  login_ = std::make_shared<MSGraphLogin>("microsoft-refresh-9");
  EXPECT_EQ(this->graph().about(nullptr).error().domain(), ServiceSettings::errorDomain);
}

TEST_F(MSGraphTest, SendsLargeFilesInPieces) {
  const Bytes contents(1'500'000, 'x');
  const std::string create = "POST /v1.0/me/drive/root:/a:/createUploadSession";
  const std::string first = "bytes 0-655359/1500000", second = "bytes 655360-1310719/1500000",
                    third = "bytes 1310720-1499999/1500000";
  ASSERT_TRUE(write(contents));
  EXPECT_THAT(newRequests(), testing::ElementsAre("POST /common/oauth2/v2.0/token", create, "PUT /1 " + first,
                                                  "PUT /1 " + second, "PUT /1 " + third));

  // A service that refuses for a while keeps what it has.
  for (int number = 2; number < 7; ++number)
    place_.cloud.fail({.on = place_.service.uploads(), .first = number, .status = 503});
  ASSERT_TRUE(write(contents, &agreeing_));
  const auto requests = newRequests();
  EXPECT_EQ(std::ranges::count(requests, create), 1);
  EXPECT_EQ(std::ranges::count(requests, "PUT /2 " + first), 1);
  EXPECT_EQ(std::ranges::count(requests, "PUT /2 " + second), 6);
  EXPECT_GE(place_.clock.now().count(), 1 + 2 + 4 + 8 + 16);

  ASSERT_TRUE(write({}));
  EXPECT_THAT(newRequests(), testing::ElementsAre("PUT /v1.0/me/drive/root:/a:/content"));
}

TEST_F(MSGraphTest, SurvivesWhatGoesWrongDuringUploads) {
  const Bytes contents = dataWithRandomBytesOfLength(1'500'000);
  const std::string pieces = place_.service.uploads();
  for (const auto& fault : {
           // The first session never gets further.
           TestCloudFault{.on = pieces + "/1?", .first = 2, .every = 1, .kind = Kind::cutBefore},
           {.on = pieces, .first = 2, .kind = Kind::cutBefore},
           {.on = pieces, .first = 2, .kind = Kind::cutAfter},
           {.on = pieces, .first = 3, .kind = Kind::cutAfter},
           {.on = pieces, .first = 3, .kind = Kind::cutBody},
           {.on = pieces, .first = 2, .kind = Kind::damage},
           {.on = pieces, .first = 2, .status = 401},
           {.on = pieces, .first = 2, .status = 404},
           {.on = pieces, .first = 2, .status = 404, .headers = type("text/html")},
           {.on = pieces, .first = 3, .status = 409, .body = R"({"error": {"code": "resourceModified"}})"},
           {.on = "GET up.", .status = 404},
       }) {
    SCOPED_TRACE(fmt::format("{} {}", static_cast<int>(fault.kind), fault.status));
    place_.cloud.failNoMore();
    place_.cloud.fail(fault);
    if (fault.on.starts_with("GET")) place_.cloud.fail({.on = pieces, .first = 2});
    ASSERT_TRUE(graph_.removeFileAtPath("/a", {}, nullptr));
    const auto written = write(contents, &agreeing_);
    ASSERT_TRUE(written) << written.error().description();
    EXPECT_EQ(written->checksum, "quickXorHash:" + QuickXorHash::hashData(contents));
    EXPECT_EQ(graph_.contentsOfFileAtPath("/a", true, nullptr, nullptr), contents);
  }
}

TEST_F(MSGraphTest, StartsOverNineTimesAtMost) {
  const auto expectError = [&](const TestCloudFault& fault, OpDelegate* opDelegate, int64_t code, int sessions) {
    SCOPED_TRACE(fault.status);
    place_.cloud.failNoMore();
    place_.cloud.fail(fault);
    newRequests();
    EXPECT_EQ(write(Bytes(5, 'x'), opDelegate).error().code(), code);
    const auto requests = newRequests();
    EXPECT_EQ(std::ranges::count(requests, "POST /v1.0/me/drive/root:/a:/createUploadSession"), sessions);
  };
  const std::string exists = R"({"error": {"code": "nameAlreadyExists"}})", create = "createUploadSession";
  expectError({.on = create, .every = 1, .status = 409, .body = exists}, nullptr, 409, 9);
  expectError({.on = create, .every = 1, .status = 404}, nullptr, -2, 2);
  EXPECT_EQ(place_.clock.now().count(), 0) << "somebody waits";
  expectError({.on = create, .every = 1, .status = 404}, &agreeing_, -2, 9);
  EXPECT_GE(place_.clock.now().count(), 1 + 2 + 4 + 8);
  expectError({.on = create, .every = 1, .status = 400}, &agreeing_, 400, 1);
  expectError({.on = "PUT up.", .every = 1, .kind = Kind::damage}, nullptr, -48, 9);
}

TEST_F(MSGraphTest, ListsAllPages) {
  place_.service.pageSize = 2;
  place_.service.tellsSHA1 = true;
  for (const char* path : {"/f/ö/x", "/f/d", "/f/c", "/f/b", "/f/a"})
    ASSERT_TRUE(graph_.createFile(bytesOf("12345"), path, {}, {}, nullptr, nullptr));
  newRequests();
  const auto items = graph(true).itemsByNameInDirectory("/f", false, nullptr).value();
  EXPECT_THAT(newRequests(), testing::Each("GET /v1.0/drive/root:/f:/children"));
  EXPECT_EQ(items.size(), 5);
  EXPECT_TRUE(items.at("ö").isDirectory);
  EXPECT_EQ(items.at("a").checksum, "sha1:8CB2237D0679CA88DB6464EAC60DA96345513964");
  EXPECT_NEAR(secondsSince1970(items.at("a").fileLastModified.value()), secondsSince1970(now()), 60);
  for (const auto& request : place_.cloud.requests()) {
    const bool isListing = request.method == "GET" && request.path.ends_with("/children");
    EXPECT_EQ(request.query.contains("$top=1000"), isListing);
    EXPECT_FALSE(request.query.contains("access_token"));
  }
  EXPECT_EQ(graph_.itemsByNameInDirectory("/", false, nullptr).value().size(), 1);

  place_.cloud.fail({.on = "skiptoken", .status = 404});
  EXPECT_EQ(graph_.itemsByNameInDirectory("/f", false, nullptr).error().description(), "the listing of /f breaks off");
  place_.cloud.fail({.on = "skiptoken",
                     .status = 200,
                     .body = R"({"value": [{"name": "f", "folder": {}, "parentReference": {"id": "0"}}]})"});
  EXPECT_EQ(graph_.itemsByNameInDirectory("/f", false, nullptr).error().description(),
            "Microsoft mixed up the listing of /f");
  place_.cloud.fail({.on = "children",
                     .status = 200,
                     .body = R"({"value": [], "@odata.nextLink": "https://example.com/v1.0/next"})"});
  EXPECT_EQ(graph_.itemsByNameInDirectory("/", false, nullptr).error().description(), "invalid URL in odata.nextLink");
}

TEST_F(MSGraphTest, ReadsExactlyWhatWasAskedFor) {
  ASSERT_TRUE(write());
  place_.cloud.fail({.on = "/download/", .kind = Kind::shorten});
  Bytes buffer(4);
  const auto read = graph_.readContentsOfRange(ByteRange{1, 4}, "/a", buffer, nullptr, nullptr);
  EXPECT_EQ(read.error().description(), "requested bytes at 1 length 4 but got 3 bytes");
}

TEST_F(MSGraphTest, KnowsItsAccount) {
  constexpr uint64_t kNoLimit = INT64_MAX;
  for (const auto& [driveType, quota, free] : {std::tuple{"personal", Json{{"remaining", 1'500}}, uint64_t{1'500}},
                                               {"personal", Json{{"remaining", 0}}, 0},
                                               {"personal", Json{{"remaining", -5}}, 0},
                                               {"personal", Json::object(), kNoLimit},
                                               {"business", Json{{"remaining", 0}}, kNoLimit}}) {
    place_.service.driveType = driveType;
    place_.service.quota = quota;
    EXPECT_EQ(graph_.freeBytesAtPath("/"), free) << driveType << quota;
    EXPECT_EQ(graph(true).freeBytesAtPath("/"), kNoLimit) << "of a site";
  }
  newRequests();
  EXPECT_EQ(json::text(graph(true).drive(nullptr).value(), "id"), "drive");
  EXPECT_EQ(json::array(graph_.drives(nullptr).value(), "value")->size(), 1);
  EXPECT_THAT(newRequests(), testing::ElementsAre("GET /v1.0/drive", "GET /v1.0/me/drives"));
}

}  // namespace
}  // namespace kiv
