#pragma once

#include <string>
#include <vector>

namespace kiv {

// One of the paths to restore, and where it goes. Both in components; an empty destination is the destination directory
// itself.
struct RestoreSelection {
  std::vector<std::string> components;
  std::vector<std::string> destination;
  bool operator==(const RestoreSelection&) const = default;

  // A single path takes the place of the destination. Several go below it: as they lie in their common directory, or
  // with their full paths. A path below another one is left out.
  static std::vector<RestoreSelection> forPaths(const std::vector<std::string>& paths, bool withFullPaths);
};

}  // namespace kiv
