#include "storage/listing/ItemIdCache.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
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
ItemIdCache::Listing listing(const std::vector<Item>& items) {
  ItemIdCache::Listing listing;
  for (const Item& item : items) listing.items[item.name] = item;
  return listing;
}

class ItemIdCacheTest : public testing::Test {
 protected:
  ~ItemIdCacheTest() override { std::filesystem::remove_all(directory_); }
  static std::unique_ptr<ItemIdCache> open() { return ItemIdCache::open(7).value(); }
  // The item's id; "" when it is not there, "?" when only the provider can tell.
  std::string idOf(const std::string& path) {
    const auto found = cache_->itemIdForPath(path);
    EXPECT_TRUE(found || found.error().isNotFound());
    if (!found) return "";
    return *found ? (*found)->itemId : "?";
  }
  std::vector<std::string> names(const std::string& path) {
    const auto items = cache_->itemsByNameInDirectory(path).value();
    if (!items) return {"?"};
    std::vector<std::string> names;
    for (const auto& [name, item] : *items) names.push_back(name);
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
  ASSERT_TRUE(cache_->setItemsByName(listing({large, directory("a", "2")}), "/"));
  ASSERT_TRUE(cache_->setItemsByName({}, "/a"));
  const Item read = cache_->itemsByNameInDirectory("/")->value().at("large");
  EXPECT_EQ(read.description(), large.description());
  EXPECT_EQ(read.fileSize, large.fileSize);
  EXPECT_EQ(read.fileLastModified, large.fileLastModified);
  EXPECT_EQ(read.checksum, large.checksum);
  EXPECT_EQ(cache_->itemIdForPath("/a"), (ItemIdCache::ItemId{"2", true}));

  EXPECT_EQ(cache_->insertItem(file("b", "3"), "/a/b"), "3");
  EXPECT_EQ(cache_->insertItem(file("b", "4"), "/a/b"), "3");
  EXPECT_FALSE(cache_->insertItem(file("c", ""), "/a/c"));
  ASSERT_TRUE(cache_->replaceItem({.name = "b", .itemId = "4", .fileSize = 8}, "/a/b"));
  EXPECT_EQ(idOf("/a/b"), "4");
  EXPECT_EQ(cache_->itemsByNameInDirectory("/a")->value().at("b").fileSize, 8);
  ASSERT_TRUE(cache_->removeItem("/a/b", "4"));
  EXPECT_THAT(names("/a"), IsEmpty());

  ASSERT_TRUE(cache_->forgetListing("/"));
  EXPECT_EQ(idOf("/a") + idOf("/a/b"), "?");
  ASSERT_TRUE(cache_->forgetListings("/"));
  EXPECT_EQ(idOf("/a") + idOf("/a/b"), "??");
  ASSERT_TRUE(cache_->setItemsByName(listing({large}), "/"));
  cache_ = open();
  EXPECT_EQ(idOf("/large"), "?");
}

TEST_F(ItemIdCacheTest, ForgetsWhatLayBelowADirectoryThatIsGone) {
  const auto fill = [&] {
    ASSERT_TRUE(cache_->destroySelf());
    cache_ = open();
    ASSERT_TRUE(
        cache_->setItemsByName(listing({directory("a_", "1"), directory("aXb", "2"), directory("a_b", "3")}), "/"));
    for (const auto& [path, id] : std::map<std::string, std::string>{{"/a_", "1"}, {"/aXb", "2"}, {"/a_b", "3"}}) {
      ASSERT_TRUE(cache_->setItemsByName(listing({directory("c", "c" + id)}), path));
      ASSERT_TRUE(cache_->setItemsByName(listing({file("d", "d" + id)}), path + "/c"));
    }
  };
  fill();
  ASSERT_TRUE(cache_->removeItem("/a_", "1"));  // the path is neither a pattern nor the beginning of a name
  EXPECT_EQ(idOf("/a_/c/d") + idOf("/aXb/c/d") + idOf("/a_b/c/d"), "?d2d3");

  // Of the three directories, one has vanished, one was made anew, and one has got the items of another.
  fill();
  auto changed = listing({directory("aXb", "new"), directory("a_b", "other")});
  changed.merged = {"a_b"};
  ASSERT_TRUE(cache_->setItemsByName(changed, "/"));
  for (const char* path : {"/a_", "/a_/c", "/aXb", "/aXb/c", "/a_b", "/a_b/c"})
    EXPECT_THAT(names(path), ElementsAre("?")) << path;
  EXPECT_EQ(idOf("/a_b"), "other");
}

TEST_F(ItemIdCacheTest, KeepsWhatChangedDuringAListing) {
  ASSERT_TRUE(cache_->setItemsByName(listing({file("replaced", "1"), file("removed", "2")}), "/"));
  const auto old = listing({file("replaced", "1"), file("removed", "2"), file("others", "3")});
  ASSERT_TRUE(cache_->willListDirectory("/"));
  ASSERT_TRUE(cache_->insertItem(file("new", "4"), "/new"));
  ASSERT_TRUE(cache_->replaceItem(file("replaced", "5"), "/replaced"));
  ASSERT_TRUE(cache_->removeItem("/removed", "2"));
  EXPECT_EQ(cache_->setItemsByName(old, "/")->size(), 3);
  EXPECT_EQ(idOf("/new") + idOf("/replaced") + idOf("/removed") + idOf("/others"), "453");

  // A late listing doesn't bring back what was removed.
  ASSERT_TRUE(cache_->willListDirectory("/"));
  ASSERT_TRUE(cache_->setItemsByName(old, "/"));
  EXPECT_THAT(names("/"), ElementsAre("others", "replaced"));

  // The items that a late listing may lack are known, also after the next start.
  ASSERT_TRUE(cache_->insertItem(file("b", "6"), "/a/b"));
  ASSERT_TRUE(cache_->insertItem(directory("a", "7"), "/a"));
  cache_ = open();
  std::vector<std::string> made;
  const auto newItems = cache_->newItemsInDirectory("/").value();
  for (const Item& item : newItems) made.push_back(item.itemId);
  EXPECT_THAT(made, ElementsAre("7"));
}

TEST_F(ItemIdCacheTest, AsksAgainWhenAListingIsForgottenWhileItIsFetched) {
  for (const char* forgotten : {"/a", "/"}) {
    ASSERT_TRUE(cache_->willListDirectory("/a"));
    ASSERT_TRUE(cache_->forgetListings(forgotten));
    EXPECT_EQ(cache_->setItemsByName(listing({file("b", "1")}), "/a")->size(), 1);
    EXPECT_EQ(idOf("/a/b"), "?") << forgotten;
  }
  ASSERT_TRUE(cache_->willListDirectory("/a"));
  ASSERT_TRUE(cache_->removeItem("/a", "0"));
  ASSERT_TRUE(cache_->setItemsByName(listing({file("b", "1")}), "/a"));
  EXPECT_EQ(idOf("/a/b"), "?");
}

TEST_F(ItemIdCacheTest, AJobBelievesOnlyListingsOfThoseWhoCameAfterIt) {
  const OpeningTime job = std::chrono::steady_clock::now();
  for (const bool isLater : {false, true}) {
    const OpeningTime other = isLater ? job + std::chrono::seconds(1) : job - std::chrono::seconds(1);
    ASSERT_TRUE(cache_->setItemsByName(listing({file("a", "1")}), "/", other));
    EXPECT_EQ(cache_->itemsByNameInDirectory("/", job)->has_value(), isLater);
    EXPECT_EQ(cache_->itemIdForPath("/a", job)->has_value(), isLater);
    EXPECT_EQ(idOf("/a"), "1") << "for a client";
  }
}

TEST_F(ItemIdCacheTest, BeginsAnewWhenItCannotReadWhatIsThere) {
  const std::string path = directory_ + "/itemIdCache.db";
  const auto fill = [&] { ASSERT_TRUE(cache_->setItemsByName(listing({file("a", "1")}), "/")); };
  fill();
  cache_.reset();
  {
    // An earlier release had other columns.
    const auto old = Database::open(path).value();
    for (const char* sql : {"UPDATE index_schema SET version = 2", "DROP TABLE items", "CREATE TABLE items (a)"})
      ASSERT_TRUE(old->inDatabase([&](Connection& db) { return db.execute(sql); }));
  }
  cache_ = open();
  EXPECT_EQ(idOf("/a"), "?");
  fill();
  cache_.reset();
  ASSERT_TRUE(writeAtomically(path, Bytes(8192, 'x'), 0600));
  cache_ = open();
  fill();

  ItemIdCacheFactory caches;
  const auto shared = caches.cache(7).value();
  EXPECT_EQ(shared, caches.cache(7).value());
  EXPECT_EQ(shared->newItemsInDirectory("/")->size(), 0);
}

}  // namespace
}  // namespace kiv
