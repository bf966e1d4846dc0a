/*
 * Tests StorageLocationFS without a network, on item file systems in memory. The first tests wrap
 * a MemoryItemFS directly, to check path joining, refused paths and contents, and the difference
 * between absent and failed. The Opening fixture goes through StorageLocationFS::open() with small
 * providers registered by each test, to check which secrets, provider and location changes pass
 * through it. One test calls an ItemFS itself, for the errors of operations that it lacks.
 */
#include "storage/StorageLocationFS.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "core/io/Files.h"
#include "storage/MemoryItemFS.h"

namespace kiv {
namespace {

using namespace std::string_view_literals;

// A provider that refuses the login.
class RefusingFS final : public MemoryItemFS {
 public:
  Result<ItemsByName> itemsByNameInDirectory(const std::string&, bool includeDeletedItems, OpDelegate*) override {
    // Comes before the refusal, so that asking for deleted items gives the "not supported" text
    // that a test below expects, and not 401.
    TRY(refuseDeletedItems(includeDeletedItems));
    return fail(errorDomain(), 401, "refused");
  }
  Result<Item> itemAtPath(const std::string&, OpDelegate*) override { return fail(errorDomain(), 401, "refused"); }
  Result<bool> oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) override {
    // The error 401 from the listing is among the codes given here, so the result is false with
    // the error in `refusal`, not a failed call.
    return testTokenByListing(path, {-26, 401}, refusal);
  }
};

// The file system starts empty, and no function for deleting archives is set; tests below rely on
// both.
StorageLocationFS over(std::string pathPrefix) {
  return StorageLocationFS({.itemFS = std::make_unique<MemoryItemFS>(), .pathPrefix = std::move(pathPrefix)});
}

// Success gives an empty text, so a call that should have failed shows up as a mismatch, without
// asking a successful result for its error.
std::string errorText(const auto& result) {
  return result.has_value() ? "" : result.error().description();
}

TEST(StorageLocationFS, JoinsPaths) {
  // Doubled slashes shrink to one, but the two at the start of a share stay. A lone "/" gives the
  // prefix without a slash at its end, and dots within a longer name are harmless.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"/mnt/Backups", "/plan/a.pack", "/mnt/Backups/plan/a.pack"},
      {"/mnt/Backups/", "plan//a.pack", "/mnt/Backups/plan/a.pack"},
      {"//server/share/dir", "/a/b", "//server/share/dir/a/b"},
      {"/bucket", "/", "/bucket"},
      {"/bucket", "/..a/.b/c.", "/bucket/..a/.b/c."},
  };
  // No file is needed: the "not found" text contains the path that the ItemFS was asked for, which
  // is the joined one.
  for (const auto& [prefix, relativePath, path] : cases)
    EXPECT_EQ(errorText(over(prefix).contentsOfFileAtRelativePath(relativePath, nullptr, nullptr)),
              path + " not found");
}

TEST(StorageLocationFS, RefusesPathsThatLeadElsewhere) {
  const auto slfs = over("/bucket");
  // The sv suffix keeps all four characters of "/a\0b"; as a plain C string it would end after
  // "/a" and be a valid path.
  for (const auto text : {".."sv, "/../x"sv, "/a/.."sv, "/a/./b"sv, "a/../../b"sv, "/a\0b"sv}) {
    const std::string path(text);
    EXPECT_TRUE(errorText(slfs.removeFileAtRelativePath(path, {}, nullptr)).starts_with("invalid path")) << path;
    EXPECT_FALSE(StorageLocationFS::checkRelativePath(path)) << path;
  }
}

TEST(StorageLocationFS, TellsAbsentFromFailed) {
  const auto slfs = over("/bucket");
  ASSERT_TRUE(slfs.createFile(bytesOf("x"), "/there", {}, {}, nullptr, nullptr));
  EXPECT_EQ(slfs.itemExistsAtRelativePath("/there", nullptr), true);
  EXPECT_EQ(slfs.itemExistsAtRelativePath("/absent", nullptr), false);
  // A refused login must come out as the error 401. As false, it would claim that the file is
  // absent.
  const StorageLocationFS refusing({.itemFS = std::make_unique<RefusingFS>()});
  EXPECT_EQ(refusing.itemExistsAtRelativePath("/there", nullptr).error().code(), 401);
}

TEST(StorageLocationFS, RefusesBuffersThatBeginWithZeros) {
  const auto create = [](size_t zeros, size_t length) {
    // Bytes that aren't zeroed are 1, so with 99 zeros the hundredth byte is 1 and the buffer is
    // accepted. Ten zeros in ten bytes are refused, because the test then covers the whole buffer.
    Bytes contents(length, 1);
    std::fill_n(contents.begin(), zeros, 0);
    return over("").createFile(contents, "/a", {}, {}, nullptr, nullptr);
  };
  EXPECT_EQ(create(100, 1000).error().code(), -47);
  EXPECT_EQ(create(10, 10).error().code(), -47);
  EXPECT_TRUE(create(99, 1000));
  EXPECT_TRUE(create(0, 0)) << "an empty file is a file";
}

TEST(StorageLocationFS, DeletesArchivesInVaults) {
  std::string deleted;
  const StorageLocationFS slfs(
      {.itemFS = std::make_unique<MemoryItemFS>(),
       .deleteArchive = [&](const std::string& archive, const std::string& vault, OpDelegate*) {
         deleted = archive + " in " + vault;
         return Result<>();
       }});
  // As a relative path this ID would be refused for its "..", so success shows that archives take
  // their own way.
  EXPECT_TRUE(slfs.removeFileAtRelativePath("glacier:photos:a/../b", {}, nullptr));
  EXPECT_EQ(deleted, "a/../b in photos");
  // One name has too few parts and the other too many.
  for (const char* path : {"glacier:photos", "glacier:photos:a:b"})
    EXPECT_TRUE(errorText(slfs.removeFileAtRelativePath(path, {}, nullptr)).starts_with("invalid Glacier")) << path;
  EXPECT_EQ(errorText(over("").removeFileAtRelativePath("glacier:a:b", {}, nullptr)), "missing Glacier service");
}

TEST(ItemFS, FailsWithATextWhereAProviderLacksSomething) {
  RefusingFS fs;
  const std::pair<std::string, std::string> cases[] = {
      {errorText(fs.itemsByNameInDirectory("/", true, nullptr)),
       "includeDeletedItems not supported for this storage type"},
      {errorText(fs.itemNamesInDirectory("/")), "itemNamesInDirectory not available"},
      {errorText(fs.lstatPath("/")), "lstat not available"},
      {errorText(fs.rewriteFileAtPath("/", "1", {}, nullptr)), "rewrite not supported for this storage type"},
      {errorText(fs.lockFileAtPath("/", now(), nullptr)), "object lock not available"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
  // The domain is that of the file system in use, although the operation is one that it lacks.
  EXPECT_EQ(fs.lstatPath("/").error().domain(), "MemoryErrorDomain");

  std::optional<Error> refusal;
  EXPECT_EQ(fs.oauthTokenIsValidAtPath("/", refusal), false);
  EXPECT_EQ(refusal->code(), 401);
}

// The fixture is also the store for locations: services_ gets *this, and saved_ then shows whether
// and with what content a provider had the location saved.
class Opening : public testing::Test, public StorageLocationStore {
 protected:
  void TearDown() override { std::filesystem::remove_all(directory_); }
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override {
    saved_ = location;
    return location;
  }
  // Takes the location by value, so changes made by a provider stay in the copy. A test that wants
  // to see them calls StorageLocationFS::open() itself.
  Result<StorageLocationFS> open(StorageLocation location) {
    return StorageLocationFS::open(location, services_, nullptr);
  }

  std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value();
  LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(directory_).value();
  SecretStore secrets_{cryptor_, directory_};
  ItemFSRegistry registry_;
  // Must be declared after the registry and the secrets that it is built from. Tests add their
  // providers later, and opening still finds them.
  StorageServices services_{registry_, secrets_, *this};
  std::optional<StorageLocation> saved_;
};

TEST_F(Opening, GivesTheProviderTheSecrets) {
  // Puts the secrets it receives into the path prefix, where the test can read them: "--" means
  // neither, and "pass" with "phrase" gives "passphrase".
  registry_.add("sftp", [](ItemFSRequest& request) -> Result<OpenedItemFS> {
    return OpenedItemFS{.itemFS = std::make_unique<MemoryItemFS>(),
                        .pathPrefix = request.password.value_or("-") + request.privateKeyPassphrase.value_or("-")};
  });
  StorageLocation location{.dbId = 3, .providerType = "sftp"};
  EXPECT_EQ(open(location)->pathPrefix(), "--");
  EXPECT_EQ(open(location)->provider().number, 12);
  EXPECT_EQ(open(location)->storageLocationId(), 3);

  location.hasPassword = true;
  EXPECT_EQ(open(location)->pathPrefix(), "--") << "a missing password is none";
  ASSERT_TRUE(secrets_.save(Secret::passwordForStorageLocationDbId(3), "pass"));
  EXPECT_EQ(open(location)->password(), "pass");

  location.hasPrivateKeyPassphrase = true;
  // A missing passphrase is an error, while the missing password above counted as none.
  EXPECT_EQ(open(location).error().code(), -2);
  ASSERT_TRUE(secrets_.save(Secret::privateKeyPassphraseForStorageLocationDbId(3), "phrase"));
  EXPECT_EQ(open(location)->pathPrefix(), "passphrase");

  // Replaces the stored password with bytes that the cryptor didn't write. This must stop the
  // opening and not pass for a missing password.
  ASSERT_TRUE(writeAtomically(directory_ + "/secrets/storagelocation/3", bytesOf("damaged"), 0600));
  EXPECT_FALSE(open(location));
}

TEST_F(Opening, KeepsWhatTheProviderFindsOut) {
  registry_.add("s3", [](ItemFSRequest& request) -> Result<OpenedItemFS> {
    request.location.s3BucketVersioningIsOn = true;
    // Without a database ID this call succeeds but doesn't reach the store; with ID 1 it does. The
    // change to the location reaches the caller either way.
    TRY(request.saveLocation());
    return OpenedItemFS{.itemFS = std::make_unique<MemoryItemFS>()};
  });
  StorageLocation location{.providerType = "s3"};
  ASSERT_TRUE(StorageLocationFS::open(location, services_, nullptr));
  EXPECT_EQ(location.s3BucketVersioningIsOn, true);
  EXPECT_FALSE(saved_) << "it was never saved before";
  location.dbId = 1;
  ASSERT_TRUE(StorageLocationFS::open(location, services_, nullptr));
  EXPECT_EQ(saved_->s3BucketVersioningIsOn, true);
}

TEST_F(Opening, WithoutAProviderEveryOperationFails) {
  // This provider must not be asked: the share's path makes open() look for a network share
  // provider, and none is registered. Its own text would make the comparison below fail.
  registry_.add("folder", [](ItemFSRequest&) { return fail("Test", 0, "not for shares"); });
  for (const auto& [type, path] : {std::pair("floppy", "/x"), {"folder", "//server/share:/x"}}) {
    const auto slfs = open({.providerType = type, .path = path}).value();
    // Even for the known type "folder", the object has a default Provider if none was found in the
    // registry.
    EXPECT_EQ(slfs.provider().number, 0);
    std::optional<Error> refusal;
    // Covers both ways to the check: through fullPath() for listing, existence and creation, and
    // directly for the three operations without a relative path.
    for (const auto& text :
         {errorText(slfs.itemsByNameInDirectoryWithRelativePath("/", nullptr)),
          errorText(slfs.itemExistsAtRelativePath("/", nullptr)), errorText(slfs.clearItemIdCache()),
          errorText(slfs.isObjectLockEnabled()), errorText(slfs.oauthTokenIsValidAtPath("/", refusal)),
          errorText(slfs.createFile(bytesOf("x"), "/a", {}, {}, nullptr, nullptr))})
      EXPECT_EQ(text, "storage locations of this kind are not supported: " + slfs.description());
  }
}

}  // namespace
}  // namespace kiv
