#include "storage/googledrive/GoogleDrive.h"

#include "core/base/TestRoot.h"
#include "storage/cloud/TestCloudPlace.h"
#include "storage/cloud/TestGoogleTokens.h"
#include "storage/cloud/TestIdDrive.h"
#include "storage/googledrive/TestGoogleDrive.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Kind = TestCloudFault::Kind;

struct GoogleDrivePlace : TestCloudPlace<TestGoogleDrive> {
  explicit GoogleDrivePlace(std::string path = "/me/Kiv Backup Data") : root(std::move(path)) {
    services.settings = ServiceSettings(TestGoogleTokens::settings());
  }
  std::unique_ptr<ItemFS> open() override { return openIdDrive(drive(), clock); }
  std::unique_ptr<GoogleDrive> drive() {
    return std::make_unique<GoogleDrive>(services, StorageLocationOptions(),
                                         GoogleDrive::Account{"anna@example.com", "refresh"}, root);
  }
  std::string path() const override { return root; }

  TestGoogleTokens& google = cloud.add<TestGoogleTokens>();
  std::string root;
};

struct SharedDrivePlace final : GoogleDrivePlace {
  SharedDrivePlace() {
    for (int i = 0; i < 12; ++i) root = "/" + service.addSharedDrive(fmt::format("Team {:02}", i));
  }
};

INSTANTIATE_TEST_SUITE_P(GoogleDrive, ItemFSContract,
                         testing::Values([] { return std::make_unique<GoogleDrivePlace>(); },
                                         [] { return std::make_unique<SharedDrivePlace>(); }));

class GoogleDriveTest : public testing::Test {
 protected:
  std::string at(const std::string& name) const { return place_.path() + "/" + name; }
  Result<Item> create(std::string_view contents, const std::string& name) {
    return fs_->createFile(bytesOf(contents), at(name), {}, {}, nullptr, nullptr);
  }
  // The contents of a file, or the code of the error.
  std::string read(const std::string& name) {
    const auto contents = fs_->contentsOfFileAtPath(at(name), true, nullptr, nullptr);
    return contents ? std::string(textOf(*contents)) : std::to_string(contents.error().code());
  }
  std::vector<std::string> names(const std::string& path) {
    std::vector<std::string> names;
    const auto items = fs_->itemsByNameInDirectory(path, false, nullptr).value();
    for (const auto& [name, item] : items) names.push_back(name);
    return names;
  }
  TestCloudObject& folder() { return *store_.addFolders("/me/Kiv Backup Data"); }
  TestCloudObject& addFile(const std::string& parentId, const std::string& name, int age, const std::string& bytes) {
    auto& file = store_.add(parentId, name);
    file.created = now() - std::chrono::hours(age);
    store_.write(file, bytes).modified = file.created;
    return file;
  }

  GoogleDrivePlace place_;
  TestCloudStore& store_ = place_.service.store;
  std::unique_ptr<ItemFS> fs_ = place_.open();
};

TEST_F(GoogleDriveTest, KnowsWhatARefusalMeans) {
  RefusingDelegate agreeing;
  agreeing.refusal = {};
  const std::string limit = R"({"error": {"message": "Quota exceeded", "errors": [{"reason": "rateLimitExceeded"}]}})";
  struct Case {
    int status;
    std::string body;
    int64_t code;
    std::string text;
    size_t requests;  // while the service says the same
    double leastPause = 0;
  };
  for (const auto& [status, body, code, text, requests, leastPause] : {
           Case{404, R"({"error": {"code": 404, "message": "gone"}})", -2, "GET /me: gone", 1},
           {404, "<html>", 404, "GET /me: HTTP error 404", 1},
           {403, R"({"error": {"code": 403, "message": "no"}})", -12, "GET /me: no", 1},
           {403, R"({"error": {"message": "full", "errors": [{"reason": "storageQuotaExceeded"}]}})", -12,
            "This Google Drive account is full. Please make room in it, or keep fewer backups.", 1},
           {403, "{}", -12, "GET /me: {}", 1},
           {400, R"({"error": {"code": 17, "message": "odd"}})", 17, "GET /me: odd", 1},
           {403, R"({"error": {"message": "rate limit exceeded, or not"}})", -12,
            "GET /me: rate limit exceeded, or not", 1},
           {403, limit, -12, "GET /me: Quota exceeded", 7, 1 + 2 + 4 + 8 + 16 + 16},
           {429, "", 429, "GET /me: HTTP error 429", 7, 47},
           {500, "", 500, "GET /me: HTTP error 500", 7, 47},
           {503, "", 503, "GET /me: HTTP error 503", 1},  // not repeated without an op delegate
           {401, "", 401, "GET /me: HTTP error 401", 7, 46},
       }) {
    SCOPED_TRACE(text);
    place_.cloud.failNoMore();
    const std::string type = body.starts_with('{') ? "application/json" : "text/html";
    place_.cloud.fail(
        {.on = "/files?", .every = 1, .status = status, .headers = {{"Content-Type", type}}, .body = body});
    const size_t before = place_.cloud.requests().size();
    const int tokens = place_.google.granted;
    const auto start = place_.clock.now();
    const auto listed = place_.drive()->itemsInFolder({"root", "/me"}, requests > 1 ? &agreeing : nullptr);
    ASSERT_FALSE(listed);
    EXPECT_EQ(listed.error().code(), code);
    EXPECT_EQ(listed.error().description(), text);
    EXPECT_EQ(place_.cloud.requests().size() - before - static_cast<size_t>(place_.google.granted - tokens), requests);
    EXPECT_GE((place_.clock.now() - start).count(), leastPause);
  }
}

TEST_F(GoogleDriveTest, TellsWhatToDoAboutALoginThatIsRefused) {
  std::optional<Error> refusal;
  EXPECT_EQ(fs_->oauthTokenIsValidAtPath("/me", refusal), true);
  place_.google.revoked = {"refresh"};
  place_.service.revoked = {"google-access-1"};
  EXPECT_EQ(fs_->oauthTokenIsValidAtPath("/me/other", refusal), true) << "known";
  ASSERT_TRUE(fs_->clearItemIdCache());
  EXPECT_EQ(fs_->oauthTokenIsValidAtPath("/me", refusal), false);
  EXPECT_EQ(refusal.value().code(), -26);
  EXPECT_THAT(refusal->description(), testing::HasSubstr("'anna@example.com' was revoked. Please renew"));
}

TEST_F(GoogleDriveTest, KnowsItsDrives) {
  for (int i = 0; i < 12; ++i) place_.service.addSharedDrive(fmt::format("Team {}", i));
  EXPECT_EQ(names("/").size(), 13);
  EXPECT_EQ(names("/").size(), 13);
  EXPECT_THAT(names("/me"), ElementsAre("appDataFolder"));
  EXPECT_THAT(names("/me"), ElementsAre("appDataFolder"));
  ASSERT_TRUE(fs_->createFile(bytesOf("x"), "/me/appDataFolder/a/b", {}, {}, nullptr, nullptr));
  EXPECT_FALSE(fs_->removeFileAtPath("/me/appDataFolder/a", {}, nullptr)) << "a folder, with all that is in it";
  EXPECT_THAT(names("/me/appDataFolder/a"), ElementsAre("b"));
  EXPECT_EQ(fs_->itemAtPath("/", nullptr).error().description(), "invalid Google Drive path: /");
  EXPECT_FALSE(fs_->createFile(bytesOf("x"), "/x", {}, {}, nullptr, nullptr));
  EXPECT_FALSE(fs_->removeDirectoryAtPath("/me", nullptr));
  EXPECT_EQ(fs_->freeBytesAtPath("/"), 1'999'000'000);
  EXPECT_EQ(fs_->freeBytesAtPath(place_.path()), 1'999'000'000);
  EXPECT_EQ(fs_->freeBytesAtPath("/" + names("/").front() + "/x"), INT64_MAX) << "of a shared drive";
}

TEST_F(GoogleDriveTest, MergesItemsOfOneName) {
  const std::string root = folder().id;
  auto& older = store_.add(root, "folder");
  older.created = now() - std::chrono::hours(2);
  auto& younger = store_.add(root, "folder");
  younger.created = now() - std::chrono::hours(1);
  addFile(older.id, "a", 3, "a");
  addFile(younger.id, "b", 3, "b");
  addFile(root, "equal", 3, "x").facts["is"] = "kept";
  addFile(root, "equal", 1, "x");
  addFile(root, "keyset", 1, "new");
  addFile(root, "keyset", 3, "old");
  // The file that is made first is the one written last.
  store_.write(addFile(root, "rewritten", 3, ""), "new");
  addFile(root, "rewritten", 1, "old");

  EXPECT_THAT(names(place_.path()), ElementsAre("equal", "folder", "keyset", "rewritten"));
  EXPECT_THAT(names(at("folder")), ElementsAre("a", "b"));
  EXPECT_EQ(read("keyset") + read("rewritten"), "newnew");
  EXPECT_EQ(store_.atPath("/me/Kiv Backup Data/equal")->facts["is"], "kept");
  EXPECT_THAT(store_.leftovers(), IsEmpty());

  // Somebody may have put something into the folder that the service doesn't list yet.
  EXPECT_FALSE(younger.isTrashed);
  addFile(younger.id, "late", 0, "c");
  ASSERT_TRUE(fs_->clearItemIdCache());
  EXPECT_EQ(read("folder/late"), "c");
  younger.facts["modifiedTime"] = "2020-01-01T00:00:00.000Z";
  ASSERT_TRUE(fs_->clearItemIdCache());
  EXPECT_THAT(names(at("folder")), ElementsAre("a", "b", "late"));
  EXPECT_TRUE(younger.isTrashed);

  const auto& elsewhere = *store_.addFolders("/me/elsewhere");
  addFile(elsewhere.id, "x", 1, "1");
  auto& other = addFile(elsewhere.id, "x", 2, "2");
  fs_ = place_.open();
  EXPECT_THAT(names("/me/elsewhere"), ElementsAre("x"));
  EXPECT_EQ(store_.children(elsewhere.id).size(), 2) << "not ours";
  store_.remove(other.id);
}

TEST_F(GoogleDriveTest, ListsWhatItCannotMerge) {
  const std::string root = folder().id;
  store_.add(root, "folder").created = now() - std::chrono::hours(2);
  auto& used = store_.add(root, "folder");
  addFile(used.id, "a", 3, "a");
  place_.cloud.fail({.on = "removeParents", .every = 1, .status = 403});
  EXPECT_THAT(names(at("folder")), ElementsAre("a"));
}

TEST_F(GoogleDriveTest, KnowsWhatLateListingsLack) {
  place_.service.lateness = std::chrono::hours(1);
  ASSERT_TRUE(create("1", "set/a"));
  ASSERT_TRUE(create("1", "set/b"));
  ASSERT_TRUE(fs_->clearItemIdCache());
  EXPECT_THAT(names(at("set")), ElementsAre("a", "b"));
  EXPECT_TRUE(fs_->itemAtPath(at("set/a"), nullptr));
  store_.atPath("/me/Kiv Backup Data/set/a")->isTrashed = true;
  ASSERT_TRUE(fs_->clearItemIdCache());
  EXPECT_FALSE(fs_->itemAtPath(at("set/a"), nullptr));
  EXPECT_THAT(names(at("set")), ElementsAre("b"));

  // Another computer doesn't see these folders yet, and makes them once more.
  const auto other = place_.open();
  ASSERT_TRUE(other->createFile(bytesOf("2"), at("set/c"), {}, {}, nullptr, nullptr));
  place_.service.lateness = {};
  for (auto* fs : {fs_.get(), other.get()}) {
    ASSERT_TRUE(fs->clearItemIdCache());
    EXPECT_EQ(fs->itemsByNameInDirectory(at("set"), false, nullptr)->size(), 2);
  }
}

TEST_F(GoogleDriveTest, MakesNoTwinsWhenAReplyIsLost) {
  for (const char* on : {"POST www.googleapis.com/drive", "POST www.googleapis.com/upload"})
    place_.cloud.fail({.on = on, .kind = Kind::cutAfter});
  ASSERT_TRUE(create("x", "a/b"));
  EXPECT_THAT(store_.leftovers(), IsEmpty());
  EXPECT_EQ(read("a/b"), "x");
  const size_t before = place_.cloud.requests().size();
  ASSERT_TRUE(create("y", "a/b"));
  ASSERT_TRUE(create("z", "a/c"));
  EXPECT_EQ(place_.cloud.requests().size() - before, 2) << "one for each file";
}

TEST_F(GoogleDriveTest, KeepsLocationsApartThatAreNotYetSaved) {
  GoogleDrivePlace other;
  ItemIdCacheFactory caches;
  const auto first = IdDrive::open(place_.drive(), place_.clock, caches, {}, {}).value();
  const auto second = IdDrive::open(other.drive(), other.clock, caches, {}, {}).value();
  ASSERT_TRUE(create("x", "a"));
  EXPECT_EQ(first->itemsByNameInDirectory(place_.path(), false, nullptr)->size(), 1);
  EXPECT_EQ(second->itemsByNameInDirectory(place_.path(), false, nullptr)->size(), 0);
}

TEST_F(GoogleDriveTest, AsksAnewAfterAFailedRemoval) {
  ASSERT_TRUE(create("x", "a/b"));
  ASSERT_TRUE(create("x", "a/c"));
  EXPECT_THAT(names(at("a")), ElementsAre("b", "c"));
  place_.cloud.fail({.on = "DELETE", .kind = Kind::cutAfter});
  place_.cloud.fail({.on = "DELETE", .first = 2});
  EXPECT_FALSE(fs_->removeFileAtPath(at("a/b"), {}, nullptr));
  EXPECT_THAT(names(at("a")), ElementsAre("c"));
}

TEST_F(GoogleDriveTest, FollowsWhatOthersDo) {
  ASSERT_TRUE(create("1", "a/b/file"));
  // Another computer replaces the file by a new one.
  auto* const file = store_.atPath("/me/Kiv Backup Data/a/b/file");
  const std::string parent = file->parentId;
  store_.remove(file->id);
  EXPECT_EQ(read("a/b/file"), "-2");
  ASSERT_TRUE(create("1", "a/b/file"));
  store_.remove(store_.atPath("/me/Kiv Backup Data/a/b/file")->id);
  addFile(parent, "file", 0, "2");
  EXPECT_EQ(read("a/b/file"), "2");

  // Somebody removes a folder for good, or leaves it in the trash.
  store_.remove(store_.atPath("/me/Kiv Backup Data/a")->id);
  ASSERT_TRUE(create("3", "a/b/file"));
  EXPECT_EQ(read("a/b/file"), "3");
  auto* const trashed = store_.atPath("/me/Kiv Backup Data/a");
  trashed->isTrashed = true;
  ASSERT_TRUE(create("4", "a/b/file"));
  EXPECT_EQ(read("a/b/file"), "4");
  EXPECT_NE(store_.atPath("/me/Kiv Backup Data/a"), trashed);
  store_.remove(trashed->id);
}

TEST_F(GoogleDriveTest, UploadsLargeFilesInPieces) {
  const std::string contents = std::string(20'000'000, 'a') + "b";
  RefusingDelegate delegate;
  delegate.refusal = {};
  place_.service.mostOfPiece = 5'000'000;
  place_.cloud.fail({.on = "PUT", .first = 2, .status = 503});
  place_.cloud.fail({.on = "PUT", .first = 5, .kind = Kind::cutAfter});
  for (const bool isReplaced : {false, true}) {
    delegate.uploaded = 0;
    ASSERT_TRUE(fs_->createFile(bytesOf(contents), at("large"), {}, {}, &delegate, &delegate)) << isReplaced;
    EXPECT_EQ(delegate.uploaded, contents.size());
    EXPECT_EQ(read("large"), contents);
  }
  EXPECT_THAT(delegate.ends, ElementsAre(0, 0));
  place_.service.mostOfPiece = SIZE_MAX;
  place_.cloud.fail({.on = "PUT", .first = 2, .status = 308, .headers = {{"Range", "bytes=0-9"}}});
  EXPECT_THAT(create(contents, "large").error().description(),
              testing::HasSubstr("made no progress at offset 8388608"));
}

TEST_F(GoogleDriveTest, FindsDamage) {
  place_.cloud.fail({.on = "/upload", .kind = Kind::damage});
  EXPECT_EQ(create(std::string(1'000, 'x'), "a").error().description(), "md5 of uploaded file does not match");
  ASSERT_TRUE(create("12345", "a"));
  EXPECT_EQ(read("a"), "12345");
  place_.cloud.fail({.on = "alt=media", .kind = Kind::shorten});
  Bytes buffer(4);
  const auto short4 = fs_->readContentsOfRange(ByteRange{1, 4}, at("a"), buffer, nullptr, nullptr);
  EXPECT_EQ(short4.error().description(), "requested bytes at 1 length 4 but got 3 bytes");
}

TEST_F(GoogleDriveTest, GetsBackWhatTheServiceTakesForMalware) {
  ASSERT_TRUE(create("12345", "a"));
  for (const bool seesMalware : {false, true}) {
    place_.service.seesMalware = seesMalware;
    EXPECT_EQ(read("a"), "12345");
    EXPECT_EQ(place_.cloud.requests().back().query.contains("acknowledgeAbuse=true"), seesMalware);
  }
}

TEST_F(GoogleDriveTest, ReadsListingsInPages) {
  place_.service.pageSize = 2;
  for (const char* name : {"a", "b", "c", "it's", "a/b"}) addFile(folder().id, name, 0, "x");
  EXPECT_THAT(names(place_.path()), ElementsAre("a", "b", "c", "it's"));
  EXPECT_EQ(fs_->itemAtPath(at("it's"), nullptr)->fileSize, 1);
}

}  // namespace
}  // namespace kiv
