#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Date.h"
#include "core/base/Json.h"

namespace kiv {

// One listed object of a storage location.
struct Item {
  std::string name;    // the last path component
  std::string itemId;  // the provider's identifier; empty where paths are the address
  bool isDirectory = false;
  bool isDeleted = false;  // only in listings that include deleted items
  uint64_t fileSize = 0;
  std::optional<Date> fileLastModified;
  std::optional<Date> createdDate;
  std::optional<std::string> storageClass;
  // The provider's checksum after a prefix that names its kind: "md5:", "sha1:", "quickXorHash:", "dropbox:",
  // "pcloud:".
  std::optional<std::string> checksum;
  std::optional<std::string> versionIds;  // separated by single blanks

  std::string description() const;
  Json toJSON() const;  // for clients that browse
};

using ItemsByName = std::map<std::string, Item>;

// When somebody opened a storage location. Of the listings that are remembered, a job believes only those of whoever
// opened it no earlier than the job itself: no directory on the way to them is from before, either. Clients that only
// browse believe all, which is the value {}.
using OpeningTime = std::chrono::steady_clock::time_point;

// Takes an entry of a provider's listing. One whose name would lead elsewhere when it is joined to a path is left out.
void addListedItem(ItemsByName& items, Item item, const std::string& directoryPath);

// Some services list a new object only after a while. Whether one that was stored then may still be missing.
bool mayBeUnlisted(Date stored);

// Each of Item::versionIds.
std::vector<std::string> separateVersionIds(std::string_view versionIds);

}  // namespace kiv
