#include "storage/Item.h"

#include <fmt/format.h>

#include <ranges>

#include "core/base/ZoLog.h"

namespace kiv {

std::string Item::description() const {
  return fmt::format("<Item: name={},id={},isDir={},fileSize={}>", name, itemId, isDirectory ? "YES" : "NO", fileSize);
}

Json Item::toJSON() const {
  Json json{{"name", name}, {"isDirectory", isDirectory}, {"fileSize", fileSize}};
  json::setDate(json, "fileLastModified", fileLastModified);
  if (!itemId.empty()) json["itemId"] = itemId;
  json::setIfPresent(json, "storageClass", storageClass);
  json::setIfPresent(json, "checksum", checksum);
  return json;
}

void addListedItem(ItemsByName& items, Item item, const std::string& directoryPath) {
  if (item.name.empty() || item.name == "." || item.name == ".." || item.name.contains('/')) {
    LOG_WARN("leaving out {:?} in {}: no such name can stand in a path", item.name, directoryPath);
    return;
  }
  items[item.name] = std::move(item);
}

bool mayBeUnlisted(Date stored) {
  constexpr auto kLately = std::chrono::minutes(10);
  return stored > now() - kLately && stored < now() + kLately;
}

std::vector<std::string> separateVersionIds(std::string_view versionIds) {
  std::vector<std::string> ids;
  for (const auto id : std::views::split(versionIds, ' '))
    if (!id.empty()) ids.emplace_back(id.begin(), id.end());
  return ids;
}

}  // namespace kiv
