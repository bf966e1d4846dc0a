#include "storage/dropbox/Dropbox.h"

#include "core/base/TestRoot.h"
#include "storage/cloud/TestCloudPlace.h"
#include "storage/dropbox/TestDropbox.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using Kind = TestCloudFault::Kind;

struct DropboxPlace final : TestCloudPlace<TestDropbox> {
  std::unique_ptr<ItemFS> open() override {
    return std::make_unique<Dropbox>(services, StorageLocationOptions(), "token");
  }
  std::string path() const override { return "/Kiv Backup Data"; }
};
INSTANTIATE_TEST_SUITE_P(Dropbox, ItemFSContract, testing::Values([] { return std::make_unique<DropboxPlace>(); }));

class DropboxTest : public testing::Test {
 protected:
  // Gives 0 for a read that succeeds, which none of the error codes expected here equals.
  int64_t codeOfRead() {
    const auto read = dropbox_.contentsOfFileAtPath("/a", true, nullptr, nullptr);
    return read ? 0 : read.error().code();
  }
  std::string errorOfWrite() {
    const auto written = dropbox_.createFile(bytesOf("12345"), "/a", {}, {}, nullptr, nullptr);
    return written ? "" : written.error().description();
  }

  // Must come before dropbox_, which is built from its services and has to be destroyed first.
  DropboxPlace place_;
  Dropbox dropbox_{place_.services, {}, "token"};
};

// Each row is a reply to an upload, followed by the code and a part of the text that errorOf
// should make of it. -26 is a revoked login, -12 a refusal and -2 a missing item.
TEST_F(DropboxTest, KnowsWhatARefusalMeans) {
  const auto type = [](const char* type) { return HTTPHeaders{{"Content-Type", type}}; };
  const HTTPHeaders jsonType = type("application/json"), textType = type("text/plain");
  for (const auto& [status, headers, body, code, text] : {
           // Only this row spells out its type: nested braces have none, so the list takes its
           // type from here.
           std::tuple{401, jsonType, "{}", -26, "Kiv does not have access to this Dropbox account"},
           {401, jsonType,
            R"({"error_summary": "missing_scope/", "error": {".tag": "missing_scope", "required_scope": "files.x"}})",
            -26, "lacks the permission files.x."},
           {401, textType, "{}", 401, "files/upload: HTTP error 401"},
           {403, jsonType, R"({"error_summary": "no"})", -12, "no"},
           {409, jsonType, R"({"error_summary": "path/x", "error": {"path": {".tag": "not_found"}}})", -2, "path/x"},
           {409, jsonType, R"({"error_summary": "path/insufficient_space/"})", 409, "This Dropbox account is full"},
           {409, jsonType, R"([1])", 409, "[1]"},
           {409, jsonType, "?", 409, "files/upload: HTTP error 409"},
           {503, jsonType, "{}", 503, "{}"},
       }) {
    SCOPED_TRACE(body);
    // One fault is enough for each row, because none of them leads to 429 or 500, the codes that
    // are repeated.
    place_.cloud.fail({.on = "upload", .status = status, .headers = headers, .body = body});
    const auto written = dropbox_.createFile({}, "/a", {}, {}, nullptr, nullptr);
    ASSERT_FALSE(written);
    EXPECT_EQ(written.error().code(), code);
    EXPECT_THAT(written.error().description(), testing::HasSubstr(text));
  }
}

TEST_F(DropboxTest, RepeatsWhenTooManyWriteAtOnce) {
  place_.cloud.fail({.status = 409,
                     .headers = {{"Content-Type", "application/json"}},
                     .body = R"({"error_summary": "path/too_many_write_operations/..."})"});
  EXPECT_EQ(errorOfWrite(), "");
  // The clock starts at 0 and moves only when something sleeps, so this shows that the repeat came
  // after a pause.
  EXPECT_GE(place_.clock.now().count(), 1);
}

TEST_F(DropboxTest, FindsDamage) {
  place_.cloud.fail({.on = "upload", .kind = Kind::damage});
  EXPECT_EQ(errorOfWrite(), "content hash of uploaded file does not match");
  // The fault is used up, and the same path can be written again over the damaged file.
  EXPECT_EQ(errorOfWrite(), "");
  place_.cloud.fail({.on = "download", .kind = Kind::shorten});
  Bytes buffer(4);
  // Bytes 1 to 4 of "12345" are "2345". The shortened reply has 3 of these 4, which must be an
  // error and not a short read.
  const auto read = dropbox_.readContentsOfRange(ByteRange{1, 4}, "/a", buffer, nullptr, nullptr);
  EXPECT_EQ(read.error().description(), "requested bytes at 1 length 4 but got 3 bytes");
  place_.cloud.fail({.on = "download", .kind = Kind::cutBody});
  // A body that breaks off is a fault of the connection, so the read gets over it and succeeds.
  EXPECT_EQ(codeOfRead(), 0);
}

TEST_F(DropboxTest, ListsAllPages) {
  place_.service.pageSize = 2;
  // Written out of order, and with "d" made only by the file in it. The root then has five
  // entries, which take three pages of two.
  for (const char* name : {"/e", "/d/x", "/c", "/b", "/a"})
    ASSERT_TRUE(dropbox_.createFile(bytesOf("12345"), name, {}, {}, nullptr, nullptr));
  const auto items = dropbox_.itemsByNameInDirectory("/", false, nullptr).value();
  std::string names;
  for (const auto& [name, item] : items) names += name;
  EXPECT_EQ(names, "abcde");
  EXPECT_EQ(items.at("a").checksum, "dropbox:" + DropboxHash::hashData(bytesOf("12345")));
  EXPECT_NEAR(secondsSince1970(items.at("a").fileLastModified.value()), secondsSince1970(now()), 60);
  // itemOf returns early for a folder, before it looks for a hash.
  EXPECT_FALSE(items.at("d").checksum);
  EXPECT_EQ(dropbox_.removeDirectoryAtPath("/", nullptr).error().description(), "cannot delete root folder");
}

TEST_F(DropboxTest, SendsHeadersInASCII) {
  ASSERT_TRUE(dropbox_.createFile({}, "/ö", {}, {}, nullptr, nullptr));
  EXPECT_THAT(place_.cloud.requests().back().headers["Dropbox-API-Arg"], testing::HasSubstr("\"/\\u00f6\""));
}

TEST_F(DropboxTest, KnowsItsAccount) {
  EXPECT_EQ(dropbox_.accountEmailAddress(nullptr), "anna@example.com");
  EXPECT_EQ(dropbox_.freeBytesAtPath("/"), 1'999'000'000);
  // With a "used" of its own, the allocation is a team's: 2,000,000,000 less 1,990,000,000 leaves
  // the 10,000,000 expected below.
  place_.service.allocation = {{".tag", "team"}, {"used", 1'990'000'000}, {"allocated", 2'000'000'000}};
  EXPECT_EQ(dropbox_.freeBytesAtPath("/"), 10'000'000);
  std::optional<Error> refusal;
  EXPECT_EQ(dropbox_.oauthTokenIsValidAtPath("/", refusal), true);
  place_.service.revoked = {"token"};
  // A refused token is an answer, not a failure: the result holds false, and the reason is in
  // refusal.
  EXPECT_EQ(dropbox_.oauthTokenIsValidAtPath("/", refusal), false);
  EXPECT_EQ(refusal.value().code(), -26);
}

}  // namespace
}  // namespace kiv
