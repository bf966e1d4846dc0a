#include "storage/b2/B2.h"

#include "core/base/TestRoot.h"
#include "core/crypto/SHA1Hash.h"
#include "storage/b2/B2ItemFS.h"
#include "storage/b2/TestB2.h"
#include "storage/cloud/TestCloudPlace.h"
#include "storage/listing/CacheDatabase.h"
#include "storage/listing/ListingCaches.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Kind = TestCloudFault::Kind;

struct B2Place final : TestCloudPlace<TestB2> {
  B2Place() {
    service.addBucket("bucket");
    EXPECT_TRUE(removeCacheDatabases(1));
  }
  std::unique_ptr<ItemFS> open() override {
    return std::make_unique<B2ItemFS>(services, StorageLocationOptions(), "id", "key",
                                      ItemDBFactory().cache(1).value());
  }
  std::string path() const override { return "/bucket/folder"; }
};
INSTANTIATE_TEST_SUITE_P(B2, ItemFSContract, testing::Values([] { return std::make_unique<B2Place>(); }));

class B2Test : public testing::Test {
 protected:
  Result<Item> write(const std::string& path, OpDelegate* opDelegate = nullptr) {
    return fs_->createFile(bytesOf("12345"), path, {}, {}, nullptr, opDelegate);
  }
  std::vector<std::string> names(const std::string& path) {
    std::vector<std::string> names;
    const auto items = fs_->itemsByNameInDirectory(path, false, nullptr).value();
    for (const auto& [name, item] : items) names.push_back(name);
    return names;
  }
  // The functions that were called since the last time.
  std::vector<std::string> calls() {
    std::vector<std::string> calls;
    const auto requests = place_.cloud.requests();
    for (; seen_ < requests.size(); ++seen_) {
      const std::string& path = requests[seen_].path;
      calls.push_back(path.contains("/b2_upload_file/") ? "upload" : lastPathComponent(path).substr(3));
    }
    return calls;
  }

  B2Place place_;
  const std::unique_ptr<ItemFS> fs_ = place_.open();
  B2 b2_{place_.services, {}, "id", "key"};
  size_t seen_ = 0;
};

TEST_F(B2Test, KnowsWhatARefusalMeans) {
  const auto type = [](const char* type) { return HTTPHeaders{{"Content-Type", type}}; };
  const HTTPHeaders jsonType = type("application/json;charset=utf-8"), textType = type("text/html");
  for (const auto& [status, headers, body, code, text] : {
           std::tuple{400, jsonType, R"({"code": "bad", "message": "what?"})", 400, "B2 error: what?"},
           {400, jsonType, R"({"code": "bad", "message": ""})", 400, "B2 error: bad"},
           {401, jsonType, R"({"code": "", "message": ""})", 401, "B2 error: 401 error"},
           {403, jsonType, R"({"code": "access_denied"})", -12, "B2 error: access_denied"},
           {403, jsonType, R"({"code": "storage_cap_exceeded", "message": "full"})", -39, "B2 error: full"},
           {404, jsonType, "{}", -2, "B2 error: 404 error"},
           {403, jsonType, "?", 403, "B2 error: HTTP 403"},
           {404, textType, "{}", 404, "B2 error: HTTP 404"},
       }) {
    SCOPED_TRACE(text);
    place_.cloud.fail({.on = place_.service.uploads(), .status = status, .headers = headers, .body = body});
    const auto written = write("/bucket/a");
    ASSERT_FALSE(written);
    EXPECT_EQ(written.error().code(), code);
    EXPECT_EQ(written.error().description(), text);
  }
  EXPECT_EQ(place_.clock.now().count(), 0) << "none of these is repeated";
}

TEST_F(B2Test, RepeatsAsLongAsItMay) {
  struct : OpDelegate {
    Result<> opShouldContinue() override { return {}; }
  } agrees;
  constexpr double kPause = 17;  // the longest
  const HTTPHeaders patience{{"Retry-After", "7"}};
  for (const auto& [delegate, headers, least, most] :
       {std::tuple{static_cast<OpDelegate*>(nullptr), HTTPHeaders(), 1 + 2, 2 + 3.0},
        {&agrees, HTTPHeaders(), 600 - kPause, 600 + kPause},
        {&agrees, patience, 600 - 7, 600 + 7.0}}) {
    place_.cloud.failNoMore();
    place_.cloud.fail({.on = place_.service.uploads(), .every = 1, .status = 503, .headers = headers});
    const double before = place_.clock.now().count();
    EXPECT_EQ(write("/bucket/a", delegate).error().code(), 503);
    const double pauses = place_.clock.now().count() - before;
    EXPECT_THAT(pauses, testing::AllOf(testing::Ge(least - 1e-6), testing::Le(most + 1e-6)));
  }
}

TEST_F(B2Test, RenewsTokensAndUploadURLs) {
  const auto upload = [&] { return write("/bucket/a") ? calls() : std::vector<std::string>(); };
  EXPECT_THAT(upload(), ElementsAre("authorize_account", "list_buckets", "get_upload_url", "upload"));
  EXPECT_THAT(upload(), ElementsAre("upload"));
  place_.cloud.fail({.on = place_.service.uploads()});
  EXPECT_THAT(upload(), ElementsAre("upload", "get_upload_url", "upload"));
  const double pauses = place_.clock.now().count();
  ++place_.service.login;
  EXPECT_THAT(upload(), ElementsAre("upload", "get_upload_url", "authorize_account", "get_upload_url", "upload"));
  EXPECT_EQ(place_.clock.now().count(), pauses) << "a new token helps at once";
}

TEST_F(B2Test, TellsWhoseKeyIsRevoked) {
  place_.service.revoked = {"key"};
  const auto refused = write("/bucket/a");
  EXPECT_EQ(refused.error().code(), 401);
  EXPECT_THAT(refused.error().description(), HasSubstr("renew the application key"));
  EXPECT_THAT(calls(), ElementsAre("authorize_account"));
}

TEST_F(B2Test, FindsDamage) {
  ASSERT_TRUE(write("/bucket/a"));
  place_.cloud.fail({.on = "/file/", .kind = Kind::shorten});
  Bytes buffer(4);
  const auto read = fs_->readContentsOfRange(ByteRange{1, 4}, "/bucket/a", buffer, nullptr, nullptr);
  EXPECT_EQ(read.error().description(), "requested bytes at 1 length 4 but got 3 bytes");
  place_.cloud.fail({.on = place_.service.uploads(), .status = 200, .body = R"({"contentSha1": "0"})"});
  EXPECT_EQ(write("/bucket/a").error().description(), "sha1 of uploaded file does not match");
  place_.cloud.fail({.on = place_.service.uploads(), .status = 200, .body = "{}"});
  EXPECT_EQ(write("/bucket/a").value().checksum, std::nullopt);
}

TEST_F(B2Test, MakesAndFindsBuckets) {
  const auto rules = [&](const char* name) { return place_.service.store.atPath(name)->facts["lifecycleRules"]; };
  ASSERT_TRUE(b2_.createBucket("new", true, nullptr));
  ASSERT_TRUE(b2_.createBucket("keeps-all", false, nullptr));
  EXPECT_EQ(rules("/new").dump(),
            R"([{"daysFromHidingToDeleting":1,"daysFromUploadingToHiding":null,"fileNamePrefix":""}])");
  EXPECT_THAT(rules("/keeps-all"), IsEmpty());
  EXPECT_TRUE(b2_.createBucket("new", true, nullptr)) << "it may be the repetition of a request whose reply was lost";
  EXPECT_EQ(b2_.createBucket("taken", true, nullptr).error().description(), "B2 error: Bucket name is already in use.");
  EXPECT_EQ(b2_.buckets(nullptr)->size(), 3);
  EXPECT_EQ(write("/other/a").error().description(), "bucket 'other' not found");

  place_.service.allowed = {"new", "keeps-all"};
  ++place_.service.login;
  B2 limited(place_.services, {}, "id", "limited key");
  calls();
  const auto refused = limited.createFile({}, "/bucket/a", nullptr, nullptr);
  EXPECT_EQ(refused.error().code(), -1) << "its objects may be there";
  EXPECT_EQ(refused.error().description(),
            "The B2 application key is restricted to bucket(s) new, keeps-all; it does not have access to bucket "
            "'bucket'");
  EXPECT_EQ(limited.itemsByNameInDirectory("/", nullptr)->size(), 2);
  EXPECT_THAT(calls(), ElementsAre("authorize_account"));
}

TEST_F(B2Test, RefusesPathsWithoutABucket) {
  EXPECT_EQ(write("/bucket").error().description(), "invalid file path: must begin with bucket name");
  EXPECT_EQ(write("a").error().description(), "invalid file path: must begin with bucket name");
  EXPECT_EQ(b2_.itemsByNameInDirectory("a", nullptr).error().description(),
            "invalid path -- must be of the format /bucket or /bucket/path");
  EXPECT_EQ(fs_->itemAtPath("/", nullptr).error().description(), "invalid path: /");
}

TEST_F(B2Test, ListsAllPages) {
  place_.service.pageSize = 2;
  for (const char* name : {"e", "d/x", "d/y", "c", "b", "a"}) ASSERT_TRUE(write(fmt::format("/bucket/{}", name)));
  // Other clients store a directory as a file whose name ends with a slash.
  place_.service.store.write(place_.service.store.add(place_.service.store.atPath("/bucket")->id, "d/"), "");
  EXPECT_THAT(names("/bucket"), ElementsAre("a", "b", "c", "d", "e"));
  EXPECT_THAT(names("/bucket/d"), ElementsAre("x", "y"));
  EXPECT_EQ(b2_.itemsByNameInDirectory("/bucket/", nullptr)->size(), 5);
  const Item item = fs_->itemAtPath("/bucket/a", nullptr).value();
  EXPECT_EQ(item.checksum, "sha1:" + SHA1Hash::hashData(bytesOf("12345")));
  EXPECT_EQ(item.fileLastModified->time_since_epoch() % std::chrono::seconds(1), std::chrono::seconds(0));
  EXPECT_NEAR(secondsSince1970(*item.fileLastModified), secondsSince1970(now()), 60);
  place_.cloud.fail({.on = "b2_list_file_names",
                     .status = 200,
                     .body = R"({"files": [{"fileName": "uploaded in parts", "contentSha1": "none"}]})"});
  EXPECT_EQ(b2_.itemsByNameInDirectory("/bucket", nullptr)->at("uploaded in parts").checksum, std::nullopt);
}

TEST_F(B2Test, AsksOnceForEachListing) {
  ASSERT_TRUE(write("/bucket/x/y/old"));
  ASSERT_TRUE(fs_->clearItemIdCache());
  calls();
  EXPECT_THAT(names("/bucket/x/y"), ElementsAre("old"));
  EXPECT_THAT(calls(), ElementsAre("list_buckets", "list_file_names", "list_file_names", "list_file_names"));
  ASSERT_TRUE(write("/bucket/x/y/new"));
  ASSERT_TRUE(write("/bucket/x/z/new"));
  EXPECT_THAT(calls(), ElementsAre("upload", "upload"));
  EXPECT_THAT(names("/bucket/x/y"), ElementsAre("new", "old"));
  EXPECT_THAT(names("/bucket/x"), ElementsAre("y", "z"));
  EXPECT_THAT(names("/"), ElementsAre("bucket"));
  EXPECT_THAT(calls(), IsEmpty());
  EXPECT_THAT(names("/bucket/x/z"), ElementsAre("new"));
  EXPECT_THAT(names("/bucket/missing"), IsEmpty());
  EXPECT_THAT(names("/bucket"), ElementsAre("x"));
  calls();

  ASSERT_TRUE(fs_->removeFileAtPath("/bucket/x/y/old", {}, nullptr));
  EXPECT_THAT(calls(), ElementsAre("list_file_versions", "delete_file_version"));
  EXPECT_THAT(names("/bucket/x/y"), ElementsAre("new"));
  EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(B2Test, RemovesAllVersions) {
  for (int i = 0; i < 5; ++i) ASSERT_TRUE(write("/bucket/a"));
  ASSERT_TRUE(write("/bucket/ab"));
  place_.service.pageSize = 2;
  ASSERT_TRUE(fs_->removeFileAtPath("/bucket/a", {}, nullptr));
  EXPECT_EQ(fs_->contentsOfFileAtPath("/bucket/a", true, nullptr, nullptr).error().description(),
            "/bucket/a not found");
  EXPECT_THAT(names("/bucket"), ElementsAre("ab"));
  // An interrupted removal leaves the newest version.
  for (const char* text : {"old", "new"}) ASSERT_TRUE(b2_.createFile(bytesOf(text), "/bucket/a", nullptr, nullptr));
  place_.cloud.fail({.on = "b2_delete_file_version", .first = 2, .status = 400});
  EXPECT_FALSE(fs_->removeFileAtPath("/bucket/a", {}, nullptr));
  EXPECT_EQ(textOf(b2_.contentsOfFileAtPath("/bucket/a", nullptr).value()), "new");
}

TEST_F(B2Test, AsksAnewAfterAFailure) {
  ASSERT_TRUE(write("/bucket/old/a"));
  EXPECT_THAT(names("/bucket/old"), ElementsAre("a"));
  place_.cloud.fail({.on = place_.service.uploads(), .every = 1, .kind = Kind::cutAfter});
  for (const char* path : {"/bucket/new/record", "/bucket/old/record"}) EXPECT_FALSE(write(path));
  EXPECT_THAT(names("/bucket"), ElementsAre("new", "old"));
  EXPECT_THAT(names("/bucket/new"), ElementsAre("record"));
  EXPECT_THAT(names("/bucket/old"), ElementsAre("a", "record"));
  place_.cloud.fail({.on = "b2_delete_file_version", .status = 400});
  EXPECT_FALSE(fs_->removeFileAtPath("/bucket/old/a", {}, nullptr));
  EXPECT_THAT(names("/bucket/old"), ElementsAre("a", "record"));
}

// A removal ends while somebody else's listing from before it is on its way.
TEST_F(B2Test, StoresNoListingFromBeforeAChange) {
  ASSERT_TRUE(write("/bucket/x/removed"));
  ASSERT_TRUE(write("/bucket/x/other"));
  EXPECT_THAT(names("/bucket"), ElementsAre("x"));
  place_.cloud.delay = std::chrono::milliseconds(300);
  std::jthread lister([&] { EXPECT_TRUE(fs_->itemsByNameInDirectory("/bucket/x", false, nullptr)); });
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  place_.cloud.delay = std::chrono::milliseconds(0);
  ASSERT_TRUE(fs_->removeFileAtPath("/bucket/x/removed", {}, nullptr));
  lister.join();
  EXPECT_THAT(names("/bucket/x"), ElementsAre("other"));
}

}  // namespace
}  // namespace kiv
