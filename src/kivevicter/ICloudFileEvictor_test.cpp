#include "kivevicter/ICloudFileEvictor.h"

#include <gmock/gmock.h>

namespace kiv {
namespace {

using testing::ElementsAre;

// A cloud that answers as told and notes what it is asked to evict.
struct ScriptedCloud final : CloudProvider {
  Result<Item> identifierForUserVisibleFile(const std::string&) override { return item; }
  Result<std::vector<std::string>> domains() override { return liveDomains; }
  bool hasManagerForDomain(const std::string&) override { return hasManager; }
  Result<> evictItem(const std::string& domain, const std::string& identifier) override {
    evicted.push_back(domain + ":" + identifier);
    return result;
  }
  bool isUbiquitousItem(const std::string&) override { return isUbiquitous; }
  Result<bool> evictUbiquitousItem(const std::string& path) override {
    evicted.push_back(path);
    if (!result) return fail(result.error());
    return !refuses;
  }

  Result<Item> item = Item{"7", "drive"};
  Result<std::vector<std::string>> liveDomains = std::vector<std::string>{"other", "drive"};
  bool hasManager = true, isUbiquitous = true, refuses = false;
  Result<> result;
  std::vector<std::string> evicted;
};

const std::string kInDocuments = "/Users/u/x/../Library/Mobile Documents/a";

TEST(ICloudFileEvictor, FindsTheWay) {
  struct Case {
    const char* name;
    std::function<void(ScriptedCloud&)> change;
    const char* evicted;  // null: left alone
    std::string path = "/f";
  };
  const auto noItem = [](ScriptedCloud& cloud) {
    cloud.item = fail(CloudProvider::errorDomain, CloudProvider::kNoSuchItem, "none");
    cloud.isUbiquitous = false;
  };
  const Case cases[] = {
      {"provider", [](auto&) {}, "drive:7"},
      {"no identifier", [](auto& cloud) { cloud.item->identifier.reset(); }, "/f"},
      {"domains unknown", [](auto& cloud) { cloud.liveDomains = fail("Test", 1, "no"); }, "/f"},
      {"domain gone", [](auto& cloud) { cloud.liveDomains->pop_back(); }, "/f"},
      {"no manager", [](auto& cloud) { cloud.hasManager = false; }, "/f"},
      {"no cloud", noItem, nullptr},
      {"container that isn't known as one", noItem, kInDocuments.c_str(), kInDocuments},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    ScriptedCloud cloud;
    test.change(cloud);
    EXPECT_TRUE(ICloudFileEvictor(cloud).evictPathSynchronously(test.path));
    EXPECT_EQ(cloud.evicted, test.evicted ? std::vector<std::string>{test.evicted} : std::vector<std::string>());
  }
  ScriptedCloud cloud;
  noItem(cloud);
  cloud.isUbiquitous = cloud.refuses = true;
  EXPECT_EQ(ICloudFileEvictor(cloud).evictPathSynchronously("/f").error().domain(), "ICloudFileEvictor");
}

TEST(ICloudFileEvictor, TriesBusyFilesAgain) {
  const auto wrapped = [](Error error) {
    return Error("Test", 1, "wrapped").with("NSUnderlyingError", std::make_shared<const Error>(std::move(error)));
  };
  ScriptedCloud cloud;
  std::vector<int64_t> delays;
  ICloudFileEvictor evictor(cloud, [&](std::chrono::seconds time) {
    delays.push_back(time.count());
    if (cloud.evicted.size() == 6) cloud.result = {};
  });
  cloud.result = fail(wrapped(wrapped(posixError(EBUSY, "busy"))));
  EXPECT_EQ(evictor.evictPathSynchronously("/f").error().description(), "wrapped");
  EXPECT_THAT(delays, ElementsAre(2, 8, 20));
  EXPECT_EQ(cloud.evicted.size(), 4u);
  EXPECT_TRUE(evictor.evictPathSynchronously("/f"));  // at the third attempt
  EXPECT_EQ(cloud.evicted.size(), 7u);

  cloud.result = fail(posixError(EPERM, "no"));
  EXPECT_FALSE(evictor.evictPathSynchronously("/f"));
  EXPECT_EQ(cloud.evicted.size(), 8u);
  EXPECT_TRUE(ICloudFileEvictor::isTransientBusyError(posixError(EAGAIN, "")));
  EXPECT_TRUE(ICloudFileEvictor::isTransientBusyError(Error("NSCocoaErrorDomain", 255, "")));
}

TEST(ICloudFileEvictor, KnowsTheDocumentContainer) {
  EXPECT_TRUE(ICloudFileEvictor::pathIsUnderMobileDocuments(kInDocuments));
  for (const char* path : {"", "/Users/u/Library/Mobile Documents", "/Users/u/Library/Mobile Documents/",
                           "/Volumes/d/Users/u/Library/Mobile Documents/a"})
    EXPECT_FALSE(ICloudFileEvictor::pathIsUnderMobileDocuments(path)) << path;
}

}  // namespace
}  // namespace kiv
