/*
 * Checks GoogleCloudStorage by letting it talk to a test service and comparing what it reports
 * with what the service holds. A place object joins the settings, a token server and a bucket
 * named "backups"; ItemFSContract runs on it with and without generations, and the tests below use
 * the bucket that keeps them. They mostly write through the client, then change the stored objects
 * or set a fault for matching requests, and ask the client again. Page sizes, revoked tokens and
 * bucket facts set on the place stay in force for the rest of a test.
 */
#include "storage/googlecloud/GoogleCloudStorage.h"

#include "storage/cloud/TestCloudPlace.h"
#include "storage/cloud/TestGoogleTokens.h"
#include "storage/googlecloud/TestGoogleCloudStorage.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Kind = TestCloudFault::Kind;

// The flag has to reach both sides: the bucket's facts decide what the server keeps, and the
// argument in open() tells the client what to expect.
struct GooglePlace final : TestCloudPlace<TestGoogleCloudStorage> {
  explicit GooglePlace(bool isVersioned) : isVersioned(isVersioned) {
    services.settings = ServiceSettings(TestGoogleTokens::settings());
    bucket.facts = isVersioned ? TestGoogleCloudStorage::lockingFacts() : Json::object();
  }
  std::unique_ptr<ItemFS> open() override {
    return std::make_unique<GoogleCloudStorage>(services, StorageLocationOptions(), "refresh", isVersioned);
  }
  std::string path() const override { return "/7/backups"; }

  const bool isVersioned;
  TestGoogleTokens& tokens = cloud.add<TestGoogleTokens>();
  // Added without a projectNumber, so the server leaves this bucket out when it lists the buckets
  // of project 7.
  TestCloudObject& bucket = service.store.add(TestCloudStore::kRootId, "backups");
};
INSTANTIATE_TEST_SUITE_P(GoogleCloudStorage, ItemFSContract,
                         testing::Values([] { return std::make_unique<GooglePlace>(false); },
                                         [] { return std::make_unique<GooglePlace>(true); }));

// Lets an operation go on whenever it is asked. Passing it instead of null changes how often a
// request is repeated: the 503 rows below expect seven requests with it and one without.
struct Agreeing final : OpDelegate {
  Result<> opShouldContinue() override { return {}; }
};

class GoogleCloudStorageTest : public testing::Test {
 protected:
  Result<Item> write(std::string_view contents, const std::string& path = "/7/backups/a",
                     std::optional<Date> lockUntil = {}) {
    return gcs_.createFile(bytesOf(contents), path, {}, lockUntil, nullptr, nullptr);
  }
  // Returns the error's description when reading fails, so that one comparison can check either
  // outcome.
  std::string read(const std::string& path = "/7/backups/a") {
    const auto contents = gcs_.contentsOfFileAtPath(path, true, nullptr, nullptr);
    return contents ? std::string(textOf(*contents)) : contents.error().description();
  }
  ItemsByName list(bool includeDeletedItems, const std::string& path = "/7/backups") {
    return gcs_.itemsByNameInDirectory(path, includeDeletedItems, nullptr).value();
  }
  // Deletes an object as somebody does in the browser: its generations stay, if there are any.
  void hide(const std::string& name) {
    auto& object = *place_.service.store.child(place_.bucket.id, name);
    object.isTrashed = true;
    // A listing of generations passes these facts on but not isTrashed, so timeDeleted is what
    // shows the client that the newest generation is no longer live.
    object.versions.back().facts["timeDeleted"] = "2020-01-01T00:00:00Z";
  }

  // Declared before gcs_, which is constructed from its services.
  GooglePlace place_{true};
  GoogleCloudStorage gcs_{place_.services, {}, "refresh", true};
};

TEST_F(GoogleCloudStorageTest, KnowsWhatARefusalMeans) {
  ASSERT_TRUE(write("12345"));
  const HTTPHeaders jsonType{{"Content-Type", "application/json; charset=UTF-8"}},
      htmlType{{"Content-Type", "text/html"}};
  const std::string message = R"({"error": {"code": 412, "message": "until 2050"}})";
  Agreeing delegate;
  for (const auto& [status, headers, body, withDelegate, code, text, requests] : {
           // The element type is deduced from this row, so it names std::tuple and the others need
           // only braces. A 403 becomes -12 only if its body is the service's JSON error; with an
           // HTML body it stays 403. A 412 keeps its number but still hands over the message.
           std::tuple{404, jsonType, message, true, -2, "/7/backups/a not found", 1},
           {403, jsonType, message, true, -12, "until 2050", 1},
           {412, jsonType, message, true, 412, "until 2050", 1},
           {403, htmlType, std::string("?"), true, 403, "/o/a?alt=media: Forbidden", 1},
           {400, jsonType, std::string("?"), true, 400, "/o/a?alt=media: HTTP error 400", 1},
           {503, jsonType, std::string("?"), false, 503, "HTTP error 503", 1},
           {503, jsonType, std::string("?"), true, 503, "HTTP error 503", 7},
           {429, htmlType, std::string("?"), false, 429, "HTTP error 429", 4},
       }) {
    place_.cloud.fail({.on = "alt=media", .every = 1, .status = status, .headers = headers, .body = body});
    const uint64_t before = place_.services.countedRequests;
    const auto read = gcs_.contentsOfFileAtPath("/7/backups/a", true, nullptr, withDelegate ? &delegate : nullptr);
    EXPECT_EQ(read.error().code(), code);
    EXPECT_THAT(read.error().description(), HasSubstr(text));
    // The 404 row carries the same message in its body, yet the error must not have it: there the
    // client uses its own "not found" text.
    EXPECT_EQ(read.error().text("errorMessage"),
              code == -12 || code == 412 ? std::optional("until 2050") : std::nullopt);
    EXPECT_EQ(place_.services.countedRequests - before, requests);
    place_.cloud.failNoMore();
  }
}

TEST_F(GoogleCloudStorageTest, RenewsItsToken) {
  ASSERT_TRUE(write("12345"));
  place_.service.revoked = {"google-access-1"};
  // The first token was granted for the write. The server now refuses it, so the read has to fetch
  // "google-access-2" and repeat itself, which makes two grants.
  EXPECT_EQ(read(), "12345");
  EXPECT_EQ(place_.tokens.granted, 2);

  std::optional<Error> refusal;
  EXPECT_EQ(gcs_.oauthTokenIsValidAtPath("/7/backups", refusal), true);
  place_.service.revoked = {"google-access-2"};
  place_.tokens.revoked = {"refresh"};
  // With the refresh token revoked as well, no new token can be had. That counts as the answer
  // false, with the reason in refusal, and not as a failed call.
  EXPECT_EQ(gcs_.oauthTokenIsValidAtPath("/7/backups", refusal), false);
  EXPECT_EQ(refusal.value().code(), -26);
}

TEST_F(GoogleCloudStorageTest, FindsDamage) {
  ASSERT_TRUE(write("old"));
  place_.cloud.fail({.on = "/upload/", .kind = Kind::damage});
  // The server compares the bytes with the md5Hash in the metadata before it stores anything, so a
  // refused upload leaves the earlier contents in place.
  EXPECT_FALSE(write(std::string(10'000, 'x')));
  EXPECT_EQ(read(), "old");
  place_.cloud.fail({.on = "alt=media", .kind = Kind::shorten});
  Bytes buffer(2);
  // The range covers "ld" of "old". One of the two bytes arrives, and the short reply must become
  // an error instead of a half-filled buffer.
  const auto read = gcs_.readContentsOfRange(ByteRange{1, 2}, "/7/backups/a", buffer, nullptr, nullptr);
  EXPECT_EQ(read.error().description(), "requested bytes at 1 length 2 but got 1 bytes");
}

TEST_F(GoogleCloudStorageTest, ListsGenerationsAsTheirNumbersSay) {
  // Seven generations are written below, so a full listing takes four pages and the three
  // generations of "live" can't fit on one. The directory's name has characters that need escaping
  // in a query.
  place_.service.pageSize = 2;
  for (const char* contents : {"1", "22", "333"}) ASSERT_TRUE(write(contents, "/7/backups/d&+ /live"));
  for (const char* contents : {"1", "22"}) ASSERT_TRUE(write(contents, "/7/backups/d&+ /gone"));
  ASSERT_TRUE(write("x", "/7/backups/d&+ /sub/file"));
  ASSERT_TRUE(write("", "/7/backups/d&+ /"));  // a placeholder, as some clients make them
  hide("d&+ /gone");
  // A lifecycle rule has moved the oldest generation to another class.
  auto& versions = place_.service.store.child(place_.bucket.id, "d&+ /live")->versions;
  // The oldest generation now has the latest time. Sorting by time would take "1" for the current
  // contents, whereas the checks below want the size and hash of "333".
  versions[0].modified = now() + std::chrono::hours(1);

  auto items = list(true, "/7/backups/d&+ ");
  // These are "live", "gone" and "sub". The placeholder's name ends where the directory's does, so
  // it yields no item.
  ASSERT_EQ(items.size(), 3);
  const Item& live = items.at("live");
  EXPECT_EQ(live.versionIds, fmt::format("{} {} {}", versions[0].id, versions[1].id, versions[2].id));
  EXPECT_FALSE(live.isDeleted);
  EXPECT_EQ(live.fileSize, 3);
  EXPECT_EQ(live.checksum, "md5:" + MD5Hash::hashData(bytesOf("333")));
  EXPECT_LE(live.fileLastModified.value(), now());
  EXPECT_TRUE(items.at("gone").isDeleted);
  EXPECT_TRUE(items.at("sub").isDirectory);
  EXPECT_FALSE(list(false, "/7/backups/d&+ ").contains("gone"));
  // 0x32 is the character "2", so this is the middle generation, "22".
  EXPECT_EQ(gcs_.contentsOfFileAtPathWithGeneration("/7/backups/d&+ /live", versions[1].id, nullptr, nullptr),
            Bytes(2, static_cast<uint8_t>(0x32)));

  // A client that was told the bucket isn't versioned still finds deleted items on request, but an
  // ordinary listing gives it no version ids.
  GoogleCloudStorage withoutRetention(place_.services, {}, "refresh", false);
  EXPECT_TRUE(withoutRetention.itemsByNameInDirectory("/7/backups/d&+ ", true, nullptr)->at("gone").isDeleted);
  items = withoutRetention.itemsByNameInDirectory("/7/backups/d&+ ", false, nullptr).value();
  EXPECT_EQ(items.size(), 2);
  EXPECT_FALSE(items.at("live").versionIds);
}

TEST_F(GoogleCloudStorageTest, RecoversAndRemovesGenerations) {
  for (const char* contents : {"1", "22"}) ASSERT_TRUE(write(contents));
  // Its name begins with "a" too, so a search by prefix for the generations of "a" also meets this
  // object. It must survive to the end.
  ASSERT_TRUE(write("other", "/7/backups/ab"));
  hide("a");
  EXPECT_THAT(read(), HasSubstr("not found"));
  // The server answers "not done" twice and copies on the third request, so the client has to hand
  // back each rewriteToken.
  place_.service.rewriteSteps = 3;
  ASSERT_TRUE(gcs_.recoverDeletedFileAtPath("/7/backups/a", list(true).at("a").versionIds.value(), nullptr));
  EXPECT_EQ(read(), "22");
  // A text without any id in it is an error, not a recovery of nothing.
  EXPECT_FALSE(gcs_.recoverDeletedFileAtPath("/7/backups/a", " ", nullptr));

  // Recovery has written a copy as a new generation, so there are three ids now, oldest first.
  const std::string ids = list(true).at("a").versionIds.value();
  const std::string oldest = ids.substr(0, ids.find(' '));
  ASSERT_TRUE(gcs_.removeFileAtPath("/7/backups/a", oldest, nullptr));
  EXPECT_EQ(list(true).at("a").versionIds, ids.substr(ids.find(' ') + 1));
  // The reply to one removal is lost, and the repetition finds nothing.
  place_.cloud.fail({.on = "DELETE", .kind = Kind::cutAfter});
  // The first of these ids was removed above, so a generation that is already gone must count as
  // removed.
  ASSERT_TRUE(gcs_.removeFileAtPath("/7/backups/a", ids, nullptr));
  EXPECT_FALSE(list(true).contains("a"));

  for (const char* contents : {"1", "22"}) ASSERT_TRUE(write(contents));
  ASSERT_TRUE(gcs_.removeFileAtPath("/7/backups/a", {}, nullptr));
  EXPECT_EQ(place_.service.store.children(place_.bucket.id).size(), 1);
}

TEST_F(GoogleCloudStorageTest, LocksObjects) {
  const Date day = *RFC3339DateParser::parseDateString("2050-01-02T03:04:05.678Z");
  ASSERT_TRUE(write("12345", "/7/backups/a", day));
  const auto removed = gcs_.removeFileAtPath("/7/backups/a", {}, nullptr);
  EXPECT_EQ(removed.error().code(), -12);
  // The date was given with 678 milliseconds, but the lock is sent in whole seconds.
  EXPECT_THAT(removed.error().text("errorMessage").value(), HasSubstr("until 2050-01-02T03:04:05Z"));
  EXPECT_TRUE(gcs_.lockFileAtPath("/7/backups/a", day, nullptr));
  // The server refuses to shorten a lock with a 403. The client must still report success, since
  // the object is protected for at least as long as was asked.
  EXPECT_TRUE(gcs_.lockFileAtPath("/7/backups/a", day - std::chrono::hours(1), nullptr)) << "it is locked for longer";
  EXPECT_TRUE(gcs_.lockFileAtPath("/7/backups/a", day + std::chrono::hours(1), nullptr));
  place_.cloud.fail({.on = "PATCH", .status = 403});
  // The lock lasts until one hour after day, which is less than the two hours wanted, so here the
  // refusal has to come through.
  EXPECT_EQ(gcs_.lockFileAtPath("/7/backups/a", day + std::chrono::hours(2), nullptr).error().code(), -12);

  EXPECT_EQ(gcs_.isObjectLockEnabledForPath("/7/backups"), true);
  EXPECT_EQ(gcs_.isObjectLockEnabledForPath("/7/others"), false);
  // objectRetention is still enabled, but without versioning the answer must be false.
  place_.bucket.facts["versioning"]["enabled"] = false;
  EXPECT_EQ(gcs_.isObjectLockEnabledForPath("/7/backups"), false);
}

TEST_F(GoogleCloudStorageTest, KnowsItsBuckets) {
  ASSERT_TRUE(gcs_.createBucket("new", "7", "NEARLINE", "EUR4", nullptr));
  // The server replies 409 here and in the next call. Only project 7 has the bucket, so only there
  // does the reply count as success.
  EXPECT_TRUE(gcs_.createBucket("new", "7", "", "", nullptr));
  EXPECT_EQ(gcs_.createBucket("new", "8", "", "", nullptr).error().code(), 409);
  EXPECT_EQ(gcs_.bucketsWithProjectNumber("7", nullptr)->at(0).at("storageClass"), "NEARLINE");
  EXPECT_TRUE(list(false, "/7").at("new").isDirectory);
  // This path lacks the project number that a list of buckets needs.
  EXPECT_FALSE(gcs_.itemsByNameInDirectory("/", false, nullptr));
  EXPECT_FALSE(gcs_.itemAtPath("/7", nullptr));

  const std::string anna = "user-anna@example.com";
  ASSERT_TRUE(gcs_.insertBucketAccessControl(anna, "WRITER", "new"));
  // The server returns the entry as it was sent, so this also checks that the body has no further
  // fields.
  EXPECT_EQ(gcs_.bucketAccessControls("new")->at("items"), Json::parse(R"([{"entity": "user-anna@example.com",
                                                                          "role": "WRITER"}])"));
  ASSERT_TRUE(gcs_.deleteBucketAccessControl(anna, "new"));
  EXPECT_EQ(gcs_.bucketAccessControls("new")->at("items"), Json::array());
  ASSERT_TRUE(gcs_.insertDefaultObjectAccessControl("allAuthenticatedUsers", "READER", "new"));
  ASSERT_TRUE(write("12345"));
  // The server names this same entity as the owner of whatever object it describes.
  EXPECT_EQ(gcs_.ownerEntityForObjectAtPath("/7/backups/a", nullptr), anna);
}

}  // namespace
}  // namespace kiv
