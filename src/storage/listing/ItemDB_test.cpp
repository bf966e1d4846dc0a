#include "storage/listing/ItemDB.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>

#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"

namespace kiv {
namespace {

TEST(ItemDBTest, KeepsWholeListings) {
  std::filesystem::remove_all(KivAgentConstants::shared().applicationSupportDir + "/cache.noindex");
  auto cache = ItemDB::open(8).value();
  const auto names = [&](const std::string& path) {
    std::string names;
    const auto items = cache->itemsByNameInDirectory(path).value();
    for (const auto& [name, item] : items) names += name + " ";
    return names;
  };
  EXPECT_EQ(cache->itemsByNameInDirectory("/").error().code(), -31);
  const auto set = [&](const std::string& path, const ItemsByName& items) {
    EXPECT_TRUE(cache->willListDirectory(path));
    return cache->setItemsByName(items, path);
  };
  EXPECT_EQ(set("/a", {}).error().description(), "/ not found in ItemDB");
  EXPECT_EQ(cache->setItem({.name = "f"}, "/f").error().code(), -2);
  EXPECT_TRUE(cache->removeItemIfDirectoryIsLoaded("/f"));

  const Item item{.name = "f",
                  .itemId = "id",
                  .fileSize = 0xF000'0000'0000'0000,
                  .fileLastModified = Date(std::chrono::seconds(1)),
                  .createdDate = Date(std::chrono::seconds(2)),
                  .storageClass = "COLD",
                  .checksum = "sha1:x"};
  ASSERT_TRUE(set("/", {{"f", item}, {"g", {.name = "g"}}}));
  ASSERT_TRUE(set("/a", {}));
  EXPECT_EQ(names("/"), "a f g ");
  EXPECT_EQ(names("/a"), "");
  const auto items = cache->itemsByNameInDirectory("/").value();
  EXPECT_TRUE(items.at("a").isDirectory);
  const Item& read = items.at("f");
  EXPECT_EQ(
      std::tie(read.itemId, read.fileSize, read.fileLastModified, read.createdDate, read.storageClass, read.checksum),
      std::tie(item.itemId, item.fileSize, item.fileLastModified, item.createdDate, item.storageClass, item.checksum));

  ASSERT_TRUE(cache->setItem({.name = "f", .fileSize = 3}, "/f"));
  EXPECT_EQ(cache->itemsByNameInDirectory("/")->at("f").fileSize, 3);
  EXPECT_EQ(cache->itemsByNameInDirectory("/")->at("f").checksum, std::nullopt);
  ASSERT_TRUE(cache->removeItemIfDirectoryIsLoaded("/f"));
  EXPECT_EQ(names("/"), "a g ");
  ASSERT_TRUE(set("/", {{"h", {.name = "h"}}}));
  EXPECT_EQ(names("/"), "h ");

  for (const char* path : {"/a", "/a/b", "/a0", "/"}) ASSERT_TRUE(set(path, {}));
  ASSERT_TRUE(cache->removeListings("/a"));
  for (const char* path : {"/a", "/a/b"}) EXPECT_EQ(cache->itemsByNameInDirectory(path).error().code(), -31) << path;
  EXPECT_EQ(names("/a0"), "");

  const auto isLoaded = [&](const std::string& path) { return cache->itemsByNameInDirectory(path).has_value(); };
  ASSERT_TRUE(cache->removeListingsAbove("/b/f"));
  EXPECT_TRUE(!isLoaded("/") && isLoaded("/a0"));
  ASSERT_TRUE(set("/", {}));
  cache = ItemDB::open(8).value();
  EXPECT_TRUE(!isLoaded("/") && !isLoaded("/a0")) << "nobody knows what happened since";
}

TEST(ItemDBTest, AJobBelievesOnlyListingsOfThoseWhoCameAfterIt) {
  auto cache = ItemDB::open(8).value();
  const OpeningTime job = std::chrono::steady_clock::now();
  for (const bool isLater : {false, true}) {
    ASSERT_TRUE(cache->willListDirectory("/"));
    ASSERT_TRUE(
        cache->setItemsByName({}, "/", isLater ? job + std::chrono::seconds(1) : job - std::chrono::seconds(1)));
    EXPECT_EQ(cache->itemsByNameInDirectory("/", job).has_value(), isLater);
    EXPECT_TRUE(cache->itemsByNameInDirectory("/")) << "for a client";
  }
}

TEST(ItemDBTest, StoresNoListingFromBeforeAChange) {
  auto cache = ItemDB::open(8).value();
  const std::function<Result<>()> changes[] = {
      [&] { return cache->removeItemIfDirectoryIsLoaded("/f"); }, [&] { return cache->removeListingsAbove("/f"); },
      [&] { return cache->removeListings("/"); }, [&] { return cache->removeAllRows(); },
      [&] {
        EXPECT_TRUE(cache->setItem({.name = "f"}, "/f").error().isNotFound());
        return Result<>();
      }};
  for (const auto& change : changes) {
    ASSERT_TRUE(cache->willListDirectory("/"));
    ASSERT_TRUE(change());
    EXPECT_TRUE(cache->setItemsByName({}, "/").error().isNotFound());
  }
}

}  // namespace
}  // namespace kiv
