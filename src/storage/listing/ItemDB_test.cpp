#include "storage/listing/ItemDB.h"

#include <gtest/gtest.h>

#include <filesystem>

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
  EXPECT_EQ(cache->setItemsByName({}, "/a").error().description(), "/ not found in ItemDB");
  EXPECT_EQ(cache->setItem({.name = "f"}, "/f").error().code(), -2);
  EXPECT_TRUE(cache->removeItemIfDirectoryIsLoaded("/f"));

  const Item item{.name = "f",
                  .itemId = "id",
                  .fileSize = 0xF000'0000'0000'0000,
                  .fileLastModified = Date(std::chrono::seconds(1)),
                  .createdDate = Date(std::chrono::seconds(2)),
                  .storageClass = "COLD",
                  .checksum = "sha1:x"};
  ASSERT_TRUE(cache->setItemsByName({{"f", item}, {"g", {.name = "g"}}}, "/"));
  ASSERT_TRUE(cache->setItemsByName({}, "/a"));
  cache = ItemDB::open(8).value();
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
  ASSERT_TRUE(cache->setItemsByName({{"h", {.name = "h"}}}, "/"));
  EXPECT_EQ(names("/"), "h ");
  ASSERT_TRUE(cache->removeAllRows());
  EXPECT_EQ(cache->itemsByNameInDirectory("/a").error().code(), -31);
}

}  // namespace
}  // namespace kiv
