#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <span>
#include <string>
#include <string_view>

#include "core/base/Text.h"

// Where providers that speak S3 keep buckets. Each provider has a type of its own, with a table in S3Regions.cpp.
namespace kiv {

template <class Region>
struct S3Region {
  std::string_view regionName;   // as requests carry it
  std::string_view displayName;  // "US East (N. Virginia)"

  // The text in the display name's brackets, or the text before them if the brackets say only "Central": "N. Virginia",
  // "Canada".
  std::string_view shortDisplayName() const {
    const size_t bracket = displayName.find(" (");
    const auto inside = displayName.substr(bracket + 2, displayName.size() - bracket - 3);
    return inside == "Central" ? displayName.substr(0, bracket) : inside;
  }
  std::string s3Hostname() const {
    return fmt::format("{}{}{}", Region::hostStarts[0], regionName, Region::domainSuffix);
  }

  // Null when there is none.
  static const Region* regionWithName(std::string_view name) {
    const auto found = std::ranges::find(Region::regions(), name, &Region::regionName);
    return found == Region::regions().end() ? nullptr : &*found;
  }
  static const Region* regionWithHostname(std::string_view hostname) {
    const std::string host = lowercase(hostname);
    std::string_view name = host;
    if (!name.ends_with(Region::domainSuffix)) return nullptr;
    name.remove_suffix(Region::domainSuffix.size());
    if (name == "s3") return regionWithName("us-east-1");  // the host of before there were regions
    for (const std::string_view start : Region::hostStarts)
      if (name.starts_with(start))
        if (const Region* region = regionWithName(name.substr(start.size()))) return region;
    return nullptr;
  }
};

struct AWSRegion : S3Region<AWSRegion> {
  static constexpr std::string_view domainSuffix = ".amazonaws.com";
  static constexpr std::string_view hostStarts[] = {"s3.", "s3-", "s3.dualstack."};
  static std::span<const AWSRegion> regions();

  double standardDollarsPerGB = 0.025;

  // The estimated price of a month. Unknown classes cost nothing.
  double dollarsPerGBForStorageClass(std::string_view storageClass) const;
};

struct WasabiRegion : S3Region<WasabiRegion> {
  static constexpr std::string_view domainSuffix = ".wasabisys.com";
  static constexpr std::string_view hostStarts[] = {"s3."};
  static std::span<const WasabiRegion> regions();
};

struct TencentCloudStorageRegion : S3Region<TencentCloudStorageRegion> {
  static constexpr std::string_view domainSuffix = ".myqcloud.com";
  static constexpr std::string_view hostStarts[] = {"cos."};
  static std::span<const TencentCloudStorageRegion> regions();
};

}  // namespace kiv
