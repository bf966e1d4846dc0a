#include "storage/Item.h"

#include <fmt/format.h>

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

}  // namespace kiv
