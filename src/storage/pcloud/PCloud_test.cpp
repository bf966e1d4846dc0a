#include "storage/pcloud/PCloud.h"

#include "core/base/TestRoot.h"
#include "storage/cloud/TestCloudPlace.h"
#include "storage/cloud/TestIdDrive.h"
#include "storage/pcloud/TestPCloud.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using Kind = TestCloudFault::Kind;

struct PCloudPlace final : TestCloudPlace<TestPCloud> {
  std::unique_ptr<ItemFS> open() override { return openIdDrive(client(), clock); }
  std::unique_ptr<PCloud> client() {
    return std::make_unique<PCloud>(services, StorageLocationOptions(), "token", "api.pcloud.com");
  }
  std::string path() const override { return "/Kiv Backup Data"; }
  bool storesEmptyFiles() const override { return false; }
};
INSTANTIATE_TEST_SUITE_P(PCloud, ItemFSContract, testing::Values([] { return std::make_unique<PCloudPlace>(); }));

class PCloudTest : public testing::Test {
 protected:
  Result<Item> create(std::string_view contents, OpDelegate* opDelegate = nullptr) {
    return fs_->createFile(bytesOf(contents), "/a/b", {}, {}, nullptr, opDelegate);
  }
  std::string read() {
    const auto contents = fs_->contentsOfFileAtPath("/a/b", true, nullptr, nullptr);
    return contents ? std::string(textOf(*contents)) : contents.error().description();
  }

  PCloudPlace place_;
  std::unique_ptr<ItemFS> fs_ = place_.open();
};

TEST_F(PCloudTest, KnowsWhatARefusalMeans) {
  struct Case {
    int status;
    std::string body;
    int64_t code;
    std::string text;
    size_t requests, requestsWithDelegate;  // while the service says the same
  };
  const std::string url = "POST https://api.pcloud.com/userinfo";
  for (const auto& [status, body, code, text, requests, requestsWithDelegate] : {
           Case{200, R"({"result": 2005, "error": "none"})", -2, "none", 1, 1},
           {200, R"({"result": 2009, "error": "none"})", -2, "none", 1, 1},
           {200, R"({"result": 2095})", -26,
            "Access to this pCloud account was revoked. Please renew the access token "
            "of the storage location.",
            1, 1},
           {200, R"({"result": 2008})", 2008,
            "This pCloud account is full. Please make room in it, or keep fewer "
            "backups. Removed backups may still lie in its trash.",
            1, 1},
           {200, R"({"result": 2001, "error": "odd"})", 2001, "odd", 1, 1},
           {200, R"({"result": 5000})", 5000, "pCloud error 5000", 1, 22},
           {404, "{}", 404, url + ": HTTP error 404", 1, 1},
           {429, "{}", 429, url + ": HTTP error 429", 4, 22},
           {500, "{}", 500, url + ": HTTP error 500", 4, 22},
           {503, "{}", 503, url + ": HTTP error 503", 1, 22},
       }) {
    place_.cloud.failNoMore();
    place_.cloud.fail({.every = 1, .status = status, .body = body});
    for (const bool hasDelegate : {false, true}) {
      SCOPED_TRACE(text);
      RefusingDelegate delegate;
      delegate.refusal = {};
      const size_t before = place_.cloud.requests().size();
      const auto asked = place_.client()->accountEmailAddress(hasDelegate ? &delegate : nullptr);
      ASSERT_FALSE(asked);
      EXPECT_EQ(asked.error().code(), code);
      EXPECT_EQ(asked.error().description(), text);
      EXPECT_EQ(place_.cloud.requests().size() - before, hasDelegate ? requestsWithDelegate : requests);
    }
  }
}

TEST_F(PCloudTest, ReplacesAFileOnlyByWhatHasArrivedWhole) {
  ASSERT_TRUE(create("first"));
  place_.cloud.fail({.on = "/uploadfile", .kind = Kind::damage});
  EXPECT_EQ(create("second").error().code(), -48);
  EXPECT_EQ(read(), "first");

  place_.cloud.fail({.on = "/checksumfile", .status = 404});
  EXPECT_EQ(create("third").error().code(), 404);
  EXPECT_EQ(read(), "first");
  const auto items = fs_->itemsByNameInDirectory("/a", false, nullptr).value();
  EXPECT_EQ(items.size(), 1);
  EXPECT_EQ(items.at("b").fileSize, 5);

  RefusingDelegate delegate;
  delegate.refusal = {};
  place_.cloud.fail({.on = "/uploadfile", .kind = Kind::damage});
  ASSERT_TRUE(create("fourth", &delegate));
  EXPECT_EQ(read(), "fourth");
  EXPECT_EQ(place_.service.store.children(place_.service.store.atPath("/a")->id).size(), 1);

  place_.cloud.fail({.on = "/uploadfile", .every = 1, .kind = Kind::damage});
  const size_t before = place_.cloud.requests().size();
  EXPECT_EQ(create("fifth", &delegate).error().code(), -48);
  EXPECT_EQ(place_.cloud.requests().size() - before, 27) << "uploads, checksums and removals";
  EXPECT_EQ(create("").error().description(), "unable to write a 0-byte file to pCloud at /a/b");
}

TEST_F(PCloudTest, RemovesAFolderWithWhatAnInterruptedUploadLeft) {
  ASSERT_TRUE(create("first"));
  place_.cloud.fail({.on = "/renamefile", .status = 400});
  EXPECT_FALSE(create("second"));
  EXPECT_EQ(fs_->removeDirectoryAtPath("/a", nullptr).error().code(), 2006) << "with a file in it";
  EXPECT_EQ(place_.service.store.children(place_.service.store.atPath("/a")->id).size(), 2);
  ASSERT_TRUE(fs_->removeFileAtPath("/a/b", {}, nullptr));
  EXPECT_TRUE(fs_->removeDirectoryAtPath("/a", nullptr));
  EXPECT_EQ(place_.service.store.atPath("/a"), nullptr);
}

TEST_F(PCloudTest, FollowsWhatOthersDo) {
  ASSERT_TRUE(create("1"));
  const auto other = place_.open();
  ASSERT_TRUE(other->createFile(bytesOf("2"), "/a/b", {}, {}, nullptr, nullptr));
  EXPECT_EQ(read(), "2");
  ASSERT_TRUE(other->createFile(bytesOf("3"), "/a/b", {}, {}, nullptr, nullptr));
  ASSERT_TRUE(fs_->removeFileAtPath("/a/b", {}, nullptr));
  EXPECT_EQ(place_.service.store.atPath("/a/b"), nullptr);
  ASSERT_TRUE(other->removeDirectoryAtPath("/a", nullptr));
  ASSERT_TRUE(create("4"));
  EXPECT_EQ(read(), "4");
}

TEST_F(PCloudTest, FileIsNotMissingWhenItsLinkHasEnded) {
  ASSERT_TRUE(create("contents"));
  for (const int status : {404, 410}) {
    SCOPED_TRACE(status);
    place_.cloud.failNoMore();
    place_.cloud.fail({.on = "/link/", .kind = Kind::cutBody});
    place_.cloud.fail({.on = "/link/", .first = 2, .status = status});  // the line has come back with another address
    EXPECT_EQ(read(), "contents");
    place_.cloud.fail({.on = "/link/", .every = 1, .status = status});
    EXPECT_EQ(fs_->contentsOfFileAtPath("/a/b", true, nullptr, nullptr).error().code(), status);
  }
}

TEST_F(PCloudTest, KnowsItsAccount) {
  EXPECT_EQ(place_.client()->accountEmailAddress(nullptr), "anna@example.com");
  EXPECT_EQ(fs_->freeBytesAtPath("/"), 1'999'000'000);
  std::optional<Error> refusal;
  place_.service.revoked = {"token"};
  EXPECT_EQ(fs_->oauthTokenIsValidAtPath("/", refusal), false);
  EXPECT_EQ(refusal.value().code(), -26);
}

}  // namespace
}  // namespace kiv
