#include "storage/listing/ItemIdCache.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
#include "core/base/Text.h"
#include "core/io/Files.h"
#include "storage/listing/ListingCaches.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Item file(std::string name, std::string id) {
  return {.name = std::move(name), .itemId = std::move(id)};
}
Item directory(std::string name, std::string id) {
  return {.name = std::move(name), .itemId = std::move(id), .isDirectory = true};
}
ItemsByName listing(const std::vector<Item>& items) {
  ItemsByName listing;
  for (const Item& item : items) listing[item.name] = item;
  return listing;
}

class ItemIdCacheTest : public testing::Test {
 protected:
  ~ItemIdCacheTest() override { std::filesystem::remove_all(directory_); }
  static std::unique_ptr<ItemIdCache> open() { return ItemIdCache::open(7, "root").value(); }
  // "" when the path is not known.
  std::string idOf(const std::string& path) {
    const auto found = cache_->selectItemIdForPath(path);
    EXPECT_TRUE(found || found.error().isNotFound());
    return found ? found->itemId : "";
  }
  std::vector<std::string> names(const std::string& path) {
    std::vector<std::string> names;
    const auto items = cache_->itemsByNameInDirectory(path).value();
    for (const auto& [name, item] : items) names.push_back(name);
    return names;
  }

  const std::string directory_ =
      KivAgentConstants::shared().applicationSupportDir + "/cache.noindex/storageLocations/7";
  std::unique_ptr<ItemIdCache> cache_ = open();
};

TEST_F(ItemIdCacheTest, KeepsListings) {
  const Item large{.name = "large",
                   .itemId = "1",
                   .fileSize = 0xF000'0000'0000'0000,
                   .fileLastModified = Date(std::chrono::seconds(1'700'000'000)),
                   .checksum = "md5:x"};
  ASSERT_TRUE(cache_->setItemsByName(listing({large, directory("a", "2")}), "root", "/"));
  ASSERT_TRUE(cache_->setItemsByName({}, "2", "/a"));
  EXPECT_TRUE(cache_->dirIsLoaded("/a"));
  cache_ = open();
  EXPECT_FALSE(cache_->dirIsLoaded("/a"));
  const Item read = cache_->itemsByNameInDirectory("/")->at("large");
  EXPECT_EQ(read.description(), large.description());
  EXPECT_EQ(read.fileSize, large.fileSize);
  EXPECT_EQ(read.fileLastModified, large.fileLastModified);
  EXPECT_EQ(read.checksum, large.checksum);
  EXPECT_THAT(names("/a"), IsEmpty());
  EXPECT_EQ(cache_->selectItemIdForPath("/"), (ItemIdCache::ItemId{"root", true}));
  EXPECT_EQ(cache_->itemsByNameInDirectory("/large").error().description(), "/large is not a directory");

  EXPECT_EQ(cache_->insertItem(file("b", "3"), "2", "/a/b"), "3");
  EXPECT_EQ(cache_->insertItem(file("b", "4"), "2", "/a/b"), "3");
  EXPECT_FALSE(cache_->insertItem(file("c", ""), "2", "/a/c"));
  ASSERT_TRUE(cache_->replaceItem({.name = "b", .itemId = "4", .fileSize = 8}, "2", "/a/b"));
  EXPECT_EQ(idOf("/a/b"), "4");
  EXPECT_EQ(cache_->itemsByNameInDirectory("/a")->at("b").fileSize, 8);
  ASSERT_TRUE(cache_->removeFile("/a/b"));
  EXPECT_EQ(idOf("/a/b"), "");

  ASSERT_TRUE(cache_->destroySelf());
  EXPECT_EQ(idOf("/a"), "");
  EXPECT_FALSE(cache_->dirIsLoaded("/"));
}

TEST_F(ItemIdCacheTest, ForgetsWhatLayBelowADirectoryThatIsGone) {
  const auto fill = [&] {
    ASSERT_TRUE(cache_->destroySelf());
    ASSERT_TRUE(cache_->setItemsByName(listing({directory("a_", "1"), directory("aXb", "2"), directory("a_b", "3")}),
                                       "root", "/"));
    for (const auto& [path, id] : std::map<std::string, std::string>{{"/a_", "1"}, {"/aXb", "2"}, {"/a_b", "3"}}) {
      ASSERT_TRUE(cache_->setItemsByName(listing({directory("c", "c" + id)}), id, path));
      ASSERT_TRUE(cache_->setItemsByName(listing({file("d", "d" + id)}), "c" + id, path + "/c"));
    }
  };
  fill();
  ASSERT_TRUE(cache_->removeDir("/a_"));  // neither a pattern nor the beginning of a name
  EXPECT_EQ(idOf("/a_/c/d") + idOf("/aXb/c/d") + idOf("/a_b/c/d"), "d2d3");
  EXPECT_FALSE(cache_->dirIsLoaded("/a_/c"));
  EXPECT_TRUE(cache_->dirIsLoaded("/a_b/c"));

  // One vanished, one was made anew.
  fill();
  ASSERT_TRUE(cache_->setItemsByName(listing({directory("aXb", "new"), directory("a_b", "3")}), "root", "/"));
  EXPECT_EQ(idOf("/a_/c/d") + idOf("/aXb/c/d") + idOf("/a_b/c/d"), "d3");
  for (const char* path : {"/a_", "/a_/c", "/aXb", "/aXb/c"}) EXPECT_FALSE(cache_->dirIsLoaded(path)) << path;
  ASSERT_TRUE(cache_->setItemsByName(listing({directory("c", "c2")}), "new", "/aXb"));
  EXPECT_THAT(names("/aXb"), ElementsAre("c"));
}

TEST_F(ItemIdCacheTest, KeepsWhatChangedDuringAListing) {
  ASSERT_TRUE(cache_->setItemsByName(listing({file("replaced", "1"), file("removed", "2")}), "root", "/"));
  const auto old = listing({file("replaced", "1"), file("removed", "2"), file("others", "3")});
  ASSERT_TRUE(cache_->willListDirectory("/"));
  ASSERT_TRUE(cache_->insertItem(file("new", "4"), "root", "/new"));
  ASSERT_TRUE(cache_->replaceItem(file("replaced", "5"), "root", "/replaced"));
  ASSERT_TRUE(cache_->removeFile("/removed"));
  ASSERT_TRUE(cache_->setItemsByName(old, "root", "/"));
  EXPECT_EQ(idOf("/new") + idOf("/replaced") + idOf("/removed") + idOf("/others"), "453");
  ASSERT_TRUE(cache_->willListDirectory("/"));
  ASSERT_TRUE(cache_->setItemsByName(old, "root", "/"));
  EXPECT_THAT(names("/"), ElementsAre("others", "removed", "replaced"));
}

TEST_F(ItemIdCacheTest, BeginsAnewWhenItCannotReadWhatIsThere) {
  const std::string path = directory_ + "/itemIdCache.db";
  const auto fill = [&] { ASSERT_TRUE(cache_->setItemsByName(listing({file("a", "1")}), "root", "/")); };
  fill();
  cache_.reset();
  {
    // An earlier release had other columns.
    const auto old = Database::open(path).value();
    for (const char* sql : {"UPDATE index_schema SET version = 2", "DROP TABLE items", "CREATE TABLE items (a)"})
      ASSERT_TRUE(old->inDatabase([&](Connection& db) { return db.execute(sql); }));
  }
  cache_ = open();
  EXPECT_FALSE(cache_->dirIsLoaded("/"));
  fill();
  cache_.reset();
  ASSERT_TRUE(writeAtomically(path, Bytes(8192, 'x'), 0600));
  cache_ = open();
  fill();

  ItemIdCacheFactory caches;
  const auto shared = caches.cache(7, "root").value();
  EXPECT_EQ(shared, caches.cache(7, "root").value());
  EXPECT_TRUE(shared->selectItemIdForPath("/a"));
}

}  // namespace
}  // namespace kiv
