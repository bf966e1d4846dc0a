#pragma once

#include <span>
#include <string_view>

namespace kiv {

// A region of Google Cloud Storage. The online service has the same ones.
struct GCSRegion {
  std::string_view name;         // "EUR4"
  std::string_view displayName;  // for people: "Finland and Netherlands"

  static std::span<const GCSRegion> regions();
  static const GCSRegion* regionWithName(std::string_view name);  // null when there is none
};

}  // namespace kiv
