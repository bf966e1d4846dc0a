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

// When a storage location was opened. A cached listing has the opening time of the job that fetched it, and serves only
// jobs that were opened no later: for them, this listing and those of all directories above it are new. Clients that
// only browse pass {}, and so use all listings.
using OpeningTime = std::chrono::steady_clock::time_point;

// Adds an entry of a provider's listing, unless its name would lead elsewhere when it is joined to a path.
void addListedItem(ItemsByName& items, Item item, const std::string& directoryPath);

// Whether an object stored at that time may still be missing in listings: some services list new objects late.
bool mayBeUnlisted(Date stored);

std::vector<std::string> separateVersionIds(std::string_view versionIds);

}  // namespace kiv
