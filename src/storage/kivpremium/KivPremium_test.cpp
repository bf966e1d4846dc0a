#include "core/base/TestRoot.h"
#include "storage/StorageLocationFS.h"
#include "storage/cloud/TestCloudPlace.h"
#include "storage/kivpremium/KivPremiumLocations.h"
#include "storage/kivpremium/KivPremiumStorage.h"
#include "storage/kivpremium/TestKivPremium.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct PremiumPlace final : TestCloudPlace<TestKivPremium> {
  std::unique_ptr<ItemFS> open() override {
    return std::make_unique<KivPremiumStorage>(services, StorageLocationOptions(), account,
                                               "https://us.storage.kiv.test");
  }
  std::string path() const override { return "/bucket/folder"; }

  KivPremiumStorage::Account account{"premium-credentials", "serial"};
};
INSTANTIATE_TEST_SUITE_P(KivPremium, ItemFSContract, testing::Values([] { return std::make_unique<PremiumPlace>(); }));

class KivPremiumTest : public testing::Test {
 protected:
  Result<Item> write(const std::string& path) {
    return fs_->createFile(bytesOf("12345"), path, "GLACIER", now(), nullptr, nullptr);
  }
  // The commands that were sent since the last time.
  std::vector<std::string> commands() {
    std::vector<std::string> commands;
    const auto requests = place_.cloud.requests();
    for (; seen_ < requests.size(); ++seen_) commands.push_back(headerOf(requests[seen_], "X-Kiv-Command"));
    return commands;
  }

  PremiumPlace place_;
  const std::unique_ptr<ItemFS> fs_ = place_.open();
  size_t seen_ = 0;
};

TEST_F(KivPremiumTest, KnowsWhatARefusalMeans) {
  RefusingDelegate agreeing;
  agreeing.refusal = {};
  const std::string sorry = R"({"error": "Pay first."})",
                    unpaid = sorry.substr(0, 22) + R"(, "errorCode": "invalidPaymentMethod"})";
  struct Case {
    int status;
    std::string body;
    std::string retryAfter;
    int64_t code;
    std::string text;
    size_t requests;
    double leastPause;
  };
  for (const auto& [status, body, retryAfter, code, text, requests, leastPause] : {
           Case{404, sorry, "", -2, "object not found", 1, 0},
           {402, sorry, "", 402, "(Error 402: Pay first.)", 1, 0},
           {402, unpaid, "", 402, "Pay first.", 1, 0},
           {302, "elsewhere", "", 302, "Error communicating with the cloud server.", 1, 0},
           {401, "?", "", 401, "Error communicating with the cloud server.", 7, 47},
           {503, "?", "0", 503, "Error communicating with the cloud server.", 7, 47},
           {429, "?", "3", 429, "Error communicating with the cloud server.", 7, 18},
           {429, "?", "99999999999999999999", 429, "Error communicating with the cloud server.", 7, 3600},
       }) {
    SCOPED_TRACE(fmt::format("{} {}", status, retryAfter));
    HTTPHeaders headers{{"Location", place_.cloud.url() + "/elsewhere"}};
    if (!retryAfter.empty()) headers["Retry-After"] = retryAfter;
    place_.cloud.fail({.on = "kiv", .every = 1, .status = status, .headers = headers, .body = body});
    const auto begin = place_.clock.now();
    const auto item = fs_->itemAtPath("/bucket/a", &agreeing);
    EXPECT_EQ(item.error().code(), code);
    EXPECT_THAT(item.error().description(), HasSubstr(text));
    EXPECT_EQ(item.error().description() == "Pay first.", body == unpaid);
    EXPECT_EQ(commands().size(), requests);
    const double paused = (place_.clock.now() - begin).count();
    EXPECT_GE(paused, leastPause - 0.001);
    EXPECT_LE(paused, leastPause + 7);
    place_.cloud.failNoMore();
  }
}

TEST_F(KivPremiumTest, WaitsTenMinutesForAServerThatIsAway) {
  RefusingDelegate agreeing;
  agreeing.refusal = {};
  place_.services.cloudURL = "http://127.0.0.1:1";
  EXPECT_EQ(fs_->itemAtPath("/bucket/a", &agreeing).error().code(), -1004);
  EXPECT_NEAR(place_.clock.now().count(), 600, 20);
}

TEST_F(KivPremiumTest, SendsWhatEachCommandTakes) {
  place_.service.pageSize = 2;
  for (const char* name : {"a", "b", "c", "d/e", ""}) ASSERT_TRUE(write(std::string("/bucket/folder/") + name));
  (void)commands();
  const auto items = fs_->itemsByNameInDirectory("/bucket/folder", false, nullptr).value();
  EXPECT_EQ(items.size(), 4) << "without the folder's own entry";
  EXPECT_THAT(commands(), ElementsAre("itemsByName", "itemsByName", "itemsByName"));
  EXPECT_EQ(items.at("a").checksum, "md5:827ccb0eea8a706c4c34a16891f84e7b");
  EXPECT_LE(now() - items.at("a").fileLastModified.value(), std::chrono::minutes(1));
  EXPECT_TRUE(fs_->itemsByNameInDirectory("/bucket", false, nullptr)->at("folder").isDirectory);
  (void)commands();

  Bytes buffer(3);
  EXPECT_EQ(fs_->readContentsOfRange({}, "/bucket/folder/a", buffer, nullptr, nullptr), 3);
  EXPECT_EQ(fs_->readContentsOfRange(ByteRange{3, 3}, "/bucket/folder/a", buffer, nullptr, nullptr), 2);
  EXPECT_THAT(commands(), ElementsAre("contentsOfFile", "contentsOfRangeOfFile"));

  // None of these calls sends a request.
  EXPECT_FALSE(fs_->readContentsOfRange(ByteRange{0, 4}, "/bucket/folder/a", buffer, nullptr, nullptr));
  EXPECT_FALSE(fs_->itemsByNameInDirectory("/bucket", true, nullptr));
  EXPECT_FALSE(fs_->itemAtPath("/bucket", nullptr));
  EXPECT_FALSE(fs_->itemAtPath("bucket/a", nullptr));
  EXPECT_TRUE(fs_->removeDirectoryAtPath("/bucket/folder", nullptr));
  place_.account.computerSerial.clear();
  EXPECT_FALSE(place_.open()->itemAtPath("/bucket/folder/a", nullptr));
  EXPECT_THAT(commands(), testing::IsEmpty());
}

TEST_F(KivPremiumTest, FindsDamage) {
  ASSERT_TRUE(write("/bucket/a"));
  place_.service.answersWrongHash = true;
  EXPECT_EQ(write("/bucket/a").error().description(), "md5 of uploaded file does not match");
}

// --- Locations ---

class KivPremiumLocationsTest : public testing::Test, private StorageLocationStore {
 protected:
  void SetUp() override {
    place_.services.settings =
        ServiceSettings(Json{{"online", {{"url", online_.url("")}}}, {"premium", {{"url", TestKivPremium::kURL}}}});
    registerKivPremiumLocations(registry_, place_.services, identity_);
  }
  Result<StorageLocationFS> open(StorageLocation& location) {
    const StorageLocationOptions options;
    ItemFSRequest request{location, storage_, options, nullptr, "premium-credentials"};
    return StorageLocationFS::open(request);
  }
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override {
    saved_.push_back(location.regionName.value_or(""));
    return location;
  }

  TestHTTPResponse answer_ = jsonResponse({{"regionName", "EU-West"}});
  TestHTTPServer online_{[this](const auto&) { return answer_; }};
  PremiumPlace place_;
  ComputerIdentity identity_{kTestRoot.directory};
  ItemFSRegistry registry_;
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  const StorageServices storage_{registry_, secrets_, *this};
  std::vector<std::string> saved_;
};

TEST_F(KivPremiumLocationsTest, FindsTheRegionOnce) {
  StorageLocation location{.active = true, .dbId = 1, .providerType = "kivpremium", .path = "/bucket"};
  for (int i = 0; i < 2; ++i) {
    const auto slfs = open(location);
    ASSERT_TRUE(slfs) << slfs.error().description();
    EXPECT_TRUE(slfs->itemsByNameInDirectoryWithRelativePath("/", nullptr));
  }
  EXPECT_EQ(headerOf(place_.cloud.requests().back(), "Host"), "eu-west.storage.kiv.test");
  EXPECT_EQ(online_.requests().size(), 1);
  EXPECT_THAT(saved_, ElementsAre("EU-West"));

  // An inactive location is not saved.
  StorageLocation inactive{.dbId = 2, .providerType = "kivpremium", .path = "/bucket"};
  EXPECT_TRUE(open(inactive));
  EXPECT_EQ(saved_.size(), 1);

  answer_ = jsonResponse({{"regionName", "evil.test/"}});
  location.regionName.reset();
  EXPECT_FALSE(open(location));
  answer_ = jsonResponse({{"error", "who are you?"}}, 401);
  location.regionName.reset();
  EXPECT_THAT(open(location).error().description(), HasSubstr("who are you?"));
}

TEST_F(KivPremiumLocationsTest, KnowsWhetherTheComputerBelongsToTheSubscription) {
  StorageLocation location{.dbId = 1, .providerType = "kivpremium", .regionName = "us", .path = "/bucket"};
  const auto slfs = open(location).value();
  for (const auto& [answer, isValid] : {std::pair(jsonResponse({{"status", "removed"}}), false),
                                        {jsonResponse({{"status", "active"}}), true},
                                        {jsonResponse(Json::object()), true},
                                        {TestHTTPResponse{.status = 500}, true}}) {
    answer_ = answer;
    std::optional<Error> refusal;
    EXPECT_EQ(slfs.oauthTokenIsValidAtPath("/bucket", refusal), isValid) << answer.body;
    EXPECT_EQ(refusal ? refusal->code() : 0, isValid ? 0 : -26);
  }
}

}  // namespace
}  // namespace kiv
