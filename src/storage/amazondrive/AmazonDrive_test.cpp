/*
 * Tests the drive against a simulated service that counts requests and can be told to fail. Part
 * of the tests call the client directly, to see its error codes and number of tries; the others go
 * through the file system on top. The shared contract for file systems runs here as well.
 */
#include "storage/amazondrive/AmazonDrive.h"

#include "core/base/TestRoot.h"
#include "storage/amazondrive/TestAmazonDrive.h"
#include "storage/cloud/TestCloudPlace.h"
#include "storage/cloud/TestIdDrive.h"

namespace kiv {
namespace {

using testing::HasSubstr;
using Kind = TestCloudFault::Kind;

// The settings must name a client, because every grant of a token looks it up.
struct AmazonDrivePlace final : TestCloudPlace<TestAmazonDrive> {
  AmazonDrivePlace() {
    services.settings = ServiceSettings(Json{{"amazonDrive", {{"clientId", "id"}, {"clientSecret", "secret"}}}});
  }
  std::unique_ptr<ItemFS> open() override { return openIdDrive(client().value(), clock); }
  // Without an id each call asks for the endpoint anew, which the count of requests below relies
  // on.
  Result<std::unique_ptr<AmazonDrive>> client(std::optional<int64_t> storageLocationDbId = {}) {
    return AmazonDrive::open(services, {}, "refresh", storageLocationDbId, nullptr);
  }
  std::string path() const override { return "/Kiv Backup Data"; }
};
INSTANTIATE_TEST_SUITE_P(AmazonDrive, ItemFSContract,
                         testing::Values([] { return std::make_unique<AmazonDrivePlace>(); }));

class AmazonDriveTest : public testing::Test {
 protected:
  Result<Item> create(std::string_view contents, OpDelegate* opDelegate = nullptr) {
    return fs_->createFile(bytesOf(contents), "/a/b", {}, {}, nullptr, opDelegate);
  }
  // Returns the error's text in place of the contents, so a failed comparison shows the reason.
  std::string read() {
    const auto contents = fs_->contentsOfFileAtPath("/a/b", true, nullptr, nullptr);
    return contents ? std::string(textOf(*contents)) : contents.error().description();
  }

  // Must stand before fs_, which is opened from it and has to be destroyed first.
  AmazonDrivePlace place_;
  std::unique_ptr<ItemFS> fs_ = place_.open();
};

// Each row is a reply to an overwrite, with the code and text it must become and the number of
// tries. 21 is the limit in kRules; 1 means that the error is final.
TEST_F(AmazonDriveTest, KnowsWhatARefusalMeans) {
  struct Case {
    int status;
    std::string message;
    int64_t code;
    std::string text;
    bool isRepeatedUnasked;
    size_t requestsWithDelegate;  // while the service says the same
  };
  ASSERT_TRUE(create("x"));
  for (const auto& [status, message, code, text, isRepeatedUnasked, requestsWithDelegate] : {
           Case{400, "odd", 400, "odd", false, 1},
           {400, R"({"statusCode": "404"})", -2, " not found", false, 1},
           {400, R"({"statusCode": "412"})", 400, "412", false, 1},
           {400, "Cannot read from request.", 500, "Cannot read", true, 21},
           {400, "Token has expired", 400, "Token", true, 21},
           {403, "no", -12, "no", false, 1},
           {404, "none", -2, " not found", false, 1},
           {409, "busy", 409, "busy", false, 21},
           {429, "busy", 429, "busy", true, 21},
           {503, "busy", 503, "busy", false, 21},
       }) {
    for (const bool hasDelegate : {false, true}) {
      SCOPED_TRACE(message);
      // Clears the fault of the previous round, which would otherwise still answer.
      place_.cloud.failNoMore();
      place_.cloud.fail(
          {.on = "PUT content", .every = 1, .status = status, .body = json::write({{"message", message}})});
      RefusingDelegate delegate;
      // With no refusal set, the delegate lets the client repeat transient errors.
      delegate.refusal = {};
      const size_t before = place_.cloud.requests().size();
      const int tokens = place_.service.granted;
      const auto written = place_.client().value()->createFile(bytesOf("y"), {"node-0", "/"}, "a", "node-1", nullptr,
                                                               hasDelegate ? &delegate : nullptr);
      ASSERT_FALSE(written);
      EXPECT_EQ(written.error().code(), code);
      EXPECT_THAT(written.error().description(), HasSubstr(text));
      // Leaves only the uploads: the granted tokens and the two requests for endpoint and root
      // folder are taken off. With one token, 24 requests would mean 21 uploads.
      const size_t sent =
          place_.cloud.requests().size() - before - static_cast<size_t>(place_.service.granted - tokens) - 2;
      if (hasDelegate)
        EXPECT_EQ(sent, requestsWithDelegate);
      else
        EXPECT_EQ(sent > 1, isRepeatedUnasked);
    }
  }
}

TEST_F(AmazonDriveTest, AsksOnceWhereItsDataLives) {
  // The first call saves the endpoint for location 7, so the second needs no request at all.
  ASSERT_TRUE(place_.client(7));
  const size_t before = place_.cloud.requests().size();
  ASSERT_TRUE(place_.client(7));
  EXPECT_EQ(place_.cloud.requests().size(), before);
}

TEST_F(AmazonDriveTest, ListsAgainWhatChangedMeanwhile) {
  const std::string root = place_.service.store.addFolders("/many")->id;
  for (int i = 0; i < 250; ++i) place_.service.store.write(place_.service.store.add(root, std::to_string(i)), "x");
  // 250 files need three pages, so the fault hits a later page and the listing must start over.
  place_.cloud.fail({.on = "startToken", .status = 400, .body = R"({"message": "Next token is expired"})"});
  EXPECT_EQ(fs_->itemsByNameInDirectory("/many", false, nullptr)->size(), 250);
  // The simulated clock shows that the restart waited its five seconds.
  EXPECT_GE(place_.clock.now().count(), 5);

  // A total of 2 with no nodes never adds up, so every listing is rejected.
  place_.cloud.fail({.on = "children", .every = 1, .status = 200, .body = R"({"count": 2, "data": []})"});
  const size_t before = place_.cloud.requests().size();
  EXPECT_THAT(fs_->itemAtPath("/many/1", nullptr).error().description(), HasSubstr("actual total 0 is not equal"));
  // The first listing and ten restarts.
  EXPECT_EQ(place_.cloud.requests().size() - before, 11);
}

TEST_F(AmazonDriveTest, FollowsWhatOthersDo) {
  const auto other = place_.open();
  ASSERT_TRUE(create("1"));
  ASSERT_TRUE(other->createFile(bytesOf("2"), "/a/b", {}, {}, nullptr, nullptr));
  EXPECT_EQ(read(), "2");
  // Nobody tells fs_ that the folder is gone, yet its next write has to succeed.
  ASSERT_TRUE(other->removeDirectoryAtPath("/a", nullptr));
  ASSERT_TRUE(create("3"));
  EXPECT_EQ(read(), "3");
  // The damaged upload must be noticed by its MD5, for which createFile reports 500.
  place_.cloud.fail({.on = place_.service.uploads(), .kind = Kind::damage});
  EXPECT_EQ(create(std::string(10'000, 'x')).error().code(), 500);
}

TEST_F(AmazonDriveTest, KnowsItsAccount) {
  EXPECT_EQ(AmazonDrive::accountEmailAddress(place_.services, {}, "refresh"), "anna@example.com");
  EXPECT_EQ(fs_->freeBytesAtPath("/"), 1'999'000'000);
  // A refused refresh token must give the code for a revoked login, not a plain HTTP status.
  place_.service.revoked = {"other"};
  const auto refused = AmazonDrive::accountEmailAddress(place_.services, {}, "other");
  EXPECT_EQ(refused.error().code(), -26);
}

}  // namespace
}  // namespace kiv
