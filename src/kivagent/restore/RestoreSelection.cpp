#include "kivagent/restore/RestoreSelection.h"

#include <algorithm>
#include <cstddef>
#include <string_view>

namespace kiv {

using Components = std::vector<std::string>;

static Components componentsOf(std::string_view path) {
  Components components;
  while (!path.empty()) {
    const std::string_view component = path.substr(0, path.find('/'));
    // When the backed-up folder is a single file, clients name it ".".
    if (!component.empty() && component != ".") components.emplace_back(component);
    path.remove_prefix(std::min(component.size() + 1, path.size()));
  }
  return components;
}

static bool contains(const Components& outer, const Components& inner) {
  return outer.size() <= inner.size() && std::equal(outer.begin(), outer.end(), inner.begin());
}

std::vector<RestoreSelection> RestoreSelection::forPaths(const std::vector<std::string>& paths, bool withFullPaths) {
  std::vector<Components> all;
  for (const std::string& path : paths) all.push_back(componentsOf(path));
  if (all.size() == 1) return {{all.front(), {}}};

  Components common;
  if (!withFullPaths && !all.empty() && !all.front().empty()) {
    common.assign(all.front().begin(), std::prev(all.front().end()));
    while (!std::ranges::all_of(all, [&](const Components& path) { return contains(common, path); })) common.pop_back();
  }
  std::ranges::sort(all);  // so that each one follows those that contain it
  std::vector<RestoreSelection> selections;
  for (const Components& path : all)
    if (selections.empty() || !contains(selections.back().components, path))
      selections.push_back({path, Components(path.begin() + static_cast<std::ptrdiff_t>(common.size()), path.end())});
  return selections;
}

}  // namespace kiv
