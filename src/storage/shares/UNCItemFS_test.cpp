#include "storage/shares/UNCItemFS.h"

#include "storage/ItemFSContract.h"
#include "storage/shares/TestShare.h"
#include "storage/shares/UNCVolumeFactory.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class SharePlace final : public ItemFSPlace {
 public:
  std::unique_ptr<ItemFS> open() override {
    if (!share_.isPossible) return nullptr;
    auto volume = factory_.acquire({.uncPath = "//nas/photos", .password = "secret"}).value();
    return std::make_unique<UNCItemFS>(std::move(volume), "/location", "/temp");
  }
  std::string path() const override { return "//nas/photos/location"; }

 private:
  TestShare share_;
  UNCVolumeFactory factory_{share_, share_.directory() + "/mounts"};
};

INSTANTIATE_TEST_SUITE_P(UNCItemFS, ItemFSContract, testing::Values([] { return std::make_unique<SharePlace>(); }));

class UNCItemFSTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!share_.isPossible) GTEST_SKIP() << TestShare::kImpossible;
    volume_ = factory_.acquire({.uncPath = "//nas/photos", .password = "secret"}).value();
    fs_.emplace(volume_, "/", "/temp");
    ASSERT_TRUE(create("//nas/photos/a/file"));
  }
  Result<Item> create(const std::string& path) {
    return fs_->createFile(bytesOf("contents"), path, {}, {}, nullptr, nullptr);
  }

  TestShare share_;
  UNCVolumeFactory factory_{share_, share_.directory() + "/mounts"};
  std::shared_ptr<UNCVolume> volume_;
  std::optional<UNCItemFS> fs_;
};

TEST_F(UNCItemFSTest, ReadsAUsersFiles) {
  const std::string file = "//nas/photos/a/file";
  ASSERT_EQ(::symlink("file", (volume_->mountPoint() + "/a/link").c_str()), 0);
  EXPECT_TRUE(fs_->lstatPath(file)->isRegularFile());
  EXPECT_EQ(fs_->readlinkAtPath("//nas/photos/a/link"), "file");
  EXPECT_EQ(textOf(fs_->openPath(file).value()->slurp().value()), "contents");
  EXPECT_EQ(fs_->aclTextForPath(file).value(), std::nullopt);
  EXPECT_TRUE(fs_->xattrSetForPath(file));
  EXPECT_THAT(fs_->itemNamesInDirectory("//nas/photos").value(), testing::UnorderedElementsAre("a", "temp"));
  EXPECT_GT(fs_->freeBytesAtPath(file).value(), 0);
  EXPECT_EQ(fs_->lstatPath("//nas/photos/b").error().description(), "//nas/photos/b not found");
  for (const char* path : {"//nas/other/a", "//nas/photos2", "/a", "//nas/photos/../../x"})
    EXPECT_EQ(fs_->itemAtPath(path, nullptr).error().code(), -1) << path;
}

TEST_F(UNCItemFSTest, ConnectsAgain) {
  const std::string root = "//nas/photos", file = root + "/a/file";
  const std::pair<const char*, std::function<bool()>> operations[] = {
      {"list", [&] { return fs_->itemsByNameInDirectory(root, false, nullptr)->contains("a"); }},
      {"list below", [&] { return !fs_->itemsByNameInDirectory(root + "/a", false, nullptr)->empty(); }},
      {"read", [&] { return fs_->contentsOfFileAtPath(file, true, nullptr, nullptr).has_value(); }},
      {"lstat", [&] { return fs_->lstatPath(file).has_value(); }},
      {"write", [&] { return create(root + "/new/file").has_value(); }},
      {"remove", [&] { return fs_->removeFileAtPath(root + "/new/file", {}, nullptr).has_value(); }},
  };
  for (const auto& [name, operation] : operations) {
    TestShare::takeAway(volume_->mountPoint());
    const int before = share_.mountCount;
    EXPECT_TRUE(operation()) << name;
    EXPECT_EQ(share_.mountCount, before + 1) << name;
  }
  EXPECT_THAT(contentsOfDirectory(volume_->mountPoint() + "/new").value(), IsEmpty());
}

TEST_F(UNCItemFSTest, NeitherWritesNorAnswersWithoutTheServer) {
  share_.isDown = true;
  TestShare::takeAway(volume_->mountPoint());
  const std::string file = "//nas/photos/a/file";
  for (const bool mountPointIsThere : {true, false}) {
    if (mountPointIsThere) std::filesystem::create_directories(volume_->mountPoint());
    const auto created = create(file);
    EXPECT_EQ(created.error().description(), "lost connection to //nas/photos");
    EXPECT_EQ(created.error().code(), -55);
    EXPECT_EQ(fs_->itemAtPath(file, nullptr).error().code(), -55);
    EXPECT_EQ(fs_->itemsByNameInDirectory("//nas/photos", false, nullptr).error().code(), -55);
    EXPECT_EQ(fs_->removeFileAtPath(file, {}, nullptr).error().code(), -55);
    EXPECT_FALSE(std::filesystem::exists(volume_->mountPoint() + "/temp"));
  }
  share_.isDown = false;
  EXPECT_TRUE(fs_->itemAtPath(file, nullptr));
}

}  // namespace
}  // namespace kiv
