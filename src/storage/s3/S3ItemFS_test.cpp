/*
 * Runs the common ItemFS contract on three kinds of bucket, then tests what the contract can't
 * know: versions, locks and lifecycle rules. Each of the latter tests opens a bucket of its own
 * through open() and stops early if there is no server. The helpers take paths within the bucket
 * and put its name in front.
 */
#include "storage/s3/S3ItemFS.h"

#include <algorithm>
#include <thread>

#include "storage/ItemFSContract.h"
#include "storage/s3/TestS3Bucket.h"

namespace kiv {
namespace {

class S3Place final : public ItemFSPlace {
 public:
  explicit S3Place(TestS3Bucket::Kind kind) : kind_(kind), bucket_(kind) {}
  // Returns null if the bucket couldn't be had.
  std::unique_ptr<ItemFS> open() override { return bucket_ ? bucket_.open() : nullptr; }
  std::string path() const override { return "/" + bucket_.name + "/a folder"; }
  bool losesReplacedObjects() const override { return kind_ == TestS3Bucket::Kind::versioned; }

 private:
  const TestS3Bucket::Kind kind_;
  TestS3Bucket bucket_;
};

INSTANTIATE_TEST_SUITE_P(S3ItemFS, ItemFSContract,
                         testing::Values([] { return std::make_unique<S3Place>(TestS3Bucket::Kind::plain); },
                                         [] { return std::make_unique<S3Place>(TestS3Bucket::Kind::versioned); },
                                         [] { return std::make_unique<S3Place>(TestS3Bucket::Kind::namedInHost); }));

class S3VersionsTest : public testing::Test {
 protected:
  // GTEST_SKIP only leaves this function, and a skip is no fatal failure, so
  // ASSERT_NO_FATAL_FAILURE lets the test go on. Each test must therefore check fs_ before using
  // it.
  void open(TestS3Bucket::Kind kind) {
    bucket_.emplace(kind);
    if (!*bucket_) GTEST_SKIP() << "there is no server";
    fs_ = bucket_->open();
  }
  std::string at(const std::string& path) const { return "/" + bucket_->name + "/" + path; }
  Item create(const std::string& path, std::string_view text, std::optional<Date> lockUntil = {}) {
    return fs_->createFile(bytesOf(text), at(path), {}, lockUntil, nullptr, nullptr).value();
  }
  // Returns an error's code as text, so that one comparison covers both outcomes: "-2" means that
  // the file isn't found.
  std::string contents(const std::string& path) {
    const auto contents = fs_->contentsOfFileAtPath(at(path), true, nullptr, nullptr);
    return contents ? std::string(textOf(*contents)) : std::to_string(contents.error().code());
  }
  ItemsByName items(const std::string& path, bool withDeleted) {
    return fs_->itemsByNameInDirectory(at(path), withDeleted, nullptr).value();
  }
  Result<> remove(const std::string& path, const std::optional<std::string>& versionIds = {}) {
    return fs_->removeFileAtPath(at(path), versionIds, nullptr);
  }

  std::optional<TestS3Bucket> bucket_;
  // Declared after the bucket, and so destroyed before it.
  std::unique_ptr<ItemFS> fs_;
};

TEST_F(S3VersionsTest, RecoversWhatWasRemovedTwice) {
  ASSERT_NO_FATAL_FAILURE(open(TestS3Bucket::Kind::versioned));
  if (!fs_) return;
  create("set/removed/a", "first");
  create("set/removed/a", "second");
  create("set/kept", "kept");
  ASSERT_TRUE(remove("set/removed/a"));
  // The second removal adds another marker, so the recovery below has two markers to take away
  // before "second" shows again.
  ASSERT_TRUE(remove("set/removed/a"));
  EXPECT_EQ(items("set", false).size(), 1) << "a directory of removed files is no directory";
  ASSERT_EQ(items("set", true).size(), 2);
  EXPECT_FALSE(items("set", true).at("kept").isDeleted);

  const Item removed = items("set/removed", true).at("a");
  EXPECT_TRUE(removed.isDeleted);
  // The size is that of "second", the newest version with data, although a marker lies above it.
  EXPECT_EQ(removed.fileSize, 6);
  ASSERT_TRUE(fs_->recoverDeletedFileAtPath(at("set/removed/a"), *removed.versionIds, nullptr));
  EXPECT_EQ(contents("set/removed/a"), "second");
  // Some services list all markers after all versions.
  ASSERT_TRUE(remove("set/removed/a"));
  auto ids = separateVersionIds(*items("set/removed", true).at("a").versionIds);
  // Two versions and one marker: the recovery has deleted both earlier markers, and the last
  // removal has added one.
  ASSERT_EQ(ids.size(), 3);
  // Moves the marker from the end to the front. Recovery goes backwards, so it now meets both
  // versions first, keeps them because the file still isn't there, and deletes the marker last.
  std::ranges::rotate(ids, ids.end() - 1);
  ASSERT_TRUE(fs_->recoverDeletedFileAtPath(at("set/removed/a"), fmt::format("{}", fmt::join(ids, " ")), nullptr));
  EXPECT_EQ(contents("set/removed/a"), "second");
  // A client may ask for the same recovery again: nothing is lost.
  ASSERT_TRUE(fs_->recoverDeletedFileAtPath(at("set/removed/a"), *removed.versionIds, nullptr));
  // The ids named two markers that were long gone. Deleting them again does no harm, and recovery
  // stops at the version of "second", as the file is there.
  EXPECT_EQ(contents("set/removed/a"), "second");
}

TEST_F(S3VersionsTest, RemovesVersionsAndBringsNoneToLight) {
  ASSERT_NO_FATAL_FAILURE(open(TestS3Bucket::Kind::versioned));
  if (!fs_) return;
  create("a", "damaged");
  const Item newest = create("a", "right");
  ASSERT_TRUE(newest.versionIds);
  ASSERT_TRUE(remove("a", newest.versionIds));
  // Deleting the newest version alone would have made "damaged" the current one. The removal
  // notices this and hides it with a marker.
  EXPECT_EQ(contents("a"), "-2");
  // The listing names the damaged version and the marker. Once both are deleted nothing is there,
  // so no new marker is written.
  ASSERT_TRUE(remove("a", items("", true).at("a").versionIds));
  EXPECT_TRUE(items("", true).empty()) << "all versions were named";
}

TEST_F(S3VersionsTest, LocksObjects) {
  ASSERT_NO_FATAL_FAILURE(open(TestS3Bucket::Kind::locked));
  if (!fs_) return;
  EXPECT_EQ(fs_->isObjectLockEnabledForPath(at("a folder")), true);
  const Date end = now() + std::chrono::seconds(8);
  const Item item = create("a", "x", now() + std::chrono::seconds(4));
  ASSERT_TRUE(fs_->lockFileAtPath(at("a"), end, nullptr));
  // This asks for an end 5 seconds from the start, while the lock already lasts 8. The call has to
  // succeed all the same.
  EXPECT_TRUE(fs_->lockFileAtPath(at("a"), end - std::chrono::seconds(3), nullptr)) << "it is locked for longer";
  // The version's id matters: a removal without ids would only add a marker, which a lock doesn't
  // prevent.
  EXPECT_EQ(remove("a", item.versionIds).error().integer("HTTPStatusCode"), 403);
  EXPECT_EQ(contents("a"), "x");
  std::this_thread::sleep_until(end + std::chrono::seconds(1));
  EXPECT_TRUE(remove("a", item.versionIds));
  EXPECT_EQ(contents("a"), "-2");
}

TEST_F(S3VersionsTest, LeavesOthersLifecycleRulesAlone) {
  ASSERT_NO_FATAL_FAILURE(open(TestS3Bucket::Kind::plain));
  if (!fs_) return;
  const S3Service service = bucket_->service();
  // Asks the service each time, so the checks see what the bucket holds and not the local copy.
  const auto rules = [&] { return service.lifecycleOfBucket(bucket_->name, nullptr).value(); };
  // A bucket without a configuration has to give an empty list, not an error.
  EXPECT_TRUE(rules().rules().empty());
  // The second argument is put in as XML, so that it can be a plain Prefix or a whole And.
  const auto rule = [](const char* id, const char* prefix) {
    return fmt::format(
        "<Rule><ID>{}</ID><Filter>{}</Filter><Status>Enabled</Status><Expiration><Days>9</Days></Expiration>"
        "</Rule>",
        id, prefix);
  };
  bucket_->send("PUT", "?lifecycle=",
                "<LifecycleConfiguration>" + rule("ours", "<Prefix>a/</Prefix>") +
                    rule("theirs", "<And><Prefix>b/</Prefix><Tag><Key>k</Key><Value>v</Value></Tag></And>") +
                    "</LifecycleConfiguration>");
  LifecycleConfiguration configuration = rules();
  ASSERT_EQ(configuration.rules().size(), 2);
  // The two rules have their prefixes at different depths, and prefixOf() must find both.
  EXPECT_EQ(configuration.rules()[0].prefix, "a/");
  // Changes the local copy only; the bucket follows with setLifecycle().
  configuration.removeRule("ours");
  ASSERT_TRUE(service.setLifecycle(configuration, bucket_->name, nullptr));
  ASSERT_EQ(rules().rules().size(), 1);
  EXPECT_EQ(rules().rules()[0].prefix, "b/");
  // Rule has no field for tags, so this shows that the other rule went back with all its parts.
  EXPECT_TRUE(rules().document.contains("<Value>v</Value>"));
  // With the last rule gone the document is empty, and setLifecycle() has to leave the bucket
  // without rules.
  configuration.removeRule("theirs");
  ASSERT_TRUE(service.setLifecycle(configuration, bucket_->name, nullptr));
  EXPECT_TRUE(rules().rules().empty());
}

}  // namespace
}  // namespace kiv
