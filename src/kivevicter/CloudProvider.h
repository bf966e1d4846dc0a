#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// What the system can do about files that a cloud keeps in sync: those of a provider's domain, and those of the older
// document container ("ubiquitous" ones).
class CloudProvider {
 public:
  struct Item {
    std::optional<std::string> identifier, domain;
  };
  // A file that belongs to no provider is the error kNoSuchItem of this domain.
  static constexpr std::string_view errorDomain = "NSFileProviderErrorDomain";
  static constexpr int64_t kNoSuchItem = -1005;

  virtual ~CloudProvider() = default;
  virtual Result<Item> identifierForUserVisibleFile(const std::string& path) = 0;
  virtual Result<std::vector<std::string>> domains() = 0;
  virtual bool hasManagerForDomain(const std::string& domain) = 0;
  virtual Result<> evictItem(const std::string& domain, const std::string& identifier) = 0;
  virtual bool isUbiquitousItem(const std::string& path) = 0;
  virtual Result<bool> evictUbiquitousItem(const std::string& path) = 0;  // false: not evicted, and no reason given
};

}  // namespace kiv
