#include "model/Kiv5Tree.h"

#include <algorithm>
#include <ranges>

#include "model/DocumentFields.h"

namespace kiv {

namespace {

std::optional<BlobKey> blobKey(const Json& json, std::string_view key) {
  const Json* const object = json::object(json, key);
  return object ? std::optional(BlobKey::fromJSON(*object)) : std::nullopt;
}

void readAttributes(auto& record, const Json& json) {
  const ReadDocument read{json};
  read("treeVersion", record.treeVersion);
  read("xattrsSize", record.xattrsSize);
  record.xattrsBlobKey = blobKey(json, "xattrsBlobKey");
  record.aclBlobKey = blobKey(json, "aclBlobKey");
  kiv5Fields(record, read);
  kiv5CreateTimeFields(record, read);
  record.flags = static_cast<int32_t>(record.flags);  // clients know 32 bits of them, with a sign
}

Json attributesToJSON(const auto& record) {
  Json json;
  const WriteDocument write{json};
  write("treeVersion", record.treeVersion);
  write("xattrsSize", record.xattrsSize);
  if (record.xattrsBlobKey) json["xattrsBlobKey"] = record.xattrsBlobKey->toJSON();
  if (record.aclBlobKey) json["aclBlobKey"] = record.aclBlobKey->toJSON();
  kiv5Fields(record, write);
  kiv5CreateTimeFields(record, write);
  return json;
}

std::map<std::string, Kiv5Node> nodesFromJSON(const Json& json, std::string_view key) {
  std::map<std::string, Kiv5Node> nodes;
  if (const Json* const object = json::object(json, key))
    for (const auto& [name, node] : object->items()) nodes.emplace(name, Kiv5Node::fromJSON(node));
  return nodes;
}

Json nodesToJSON(const std::map<std::string, Kiv5Node>& nodes) {
  Json json = Json::object();
  for (const auto& [name, node] : nodes) json[name] = node.toJSON();
  return json;
}

}  // namespace

bool Kiv5Node::operator==(const Kiv5Node& other) const {
  return static_cast<const Kiv5Attributes&>(*this) == other && isTree == other.isTree &&
         uncompressedDataSize == other.uncompressedDataSize && dataBlobKeys == other.dataBlobKeys &&
         finderFileType == other.finderFileType && finderFileCreator == other.finderFileCreator;
}

Kiv5Node Kiv5Node::fromJSON(const Json& json) {
  Kiv5Node node;
  readAttributes(node, json);
  const ReadDocument read{json};
  read("isTree", node.isTree);
  read("treeContainsMissingItems", node.treeContainsMissingItems);
  read("uncompressedDataSize", node.uncompressedDataSize);
  if (const Json* const keys = json::array(json, "dataBlobKeys"))
    std::ranges::transform(*keys, std::back_inserter(node.dataBlobKeys), BlobKey::fromJSON);
  return node;
}

Json Kiv5Node::toJSON() const {
  Json json = attributesToJSON(*this);
  json["isTree"] = isTree;
  json["treeContainsMissingItems"] = treeContainsMissingItems;
  json["uncompressedDataSize"] = uncompressedDataSize;
  Json& keys = json["dataBlobKeys"] = Json::array();
  for (const BlobKey& key : dataBlobKeys) keys.push_back(key.toJSON());
  return json;
}

bool Kiv5Tree::containsMissingItems() const {
  return !missingNodes.empty() || std::ranges::any_of(nodes | std::views::values, [](const Kiv5Node& node) {
    return node.isTree && node.treeContainsMissingItems;
  });
}

Kiv5Tree Kiv5Tree::fromJSON(const Json& json) {
  Kiv5Tree tree;
  readAttributes(tree, json);
  tree.nodes = nodesFromJSON(json, "nodes");
  tree.missingNodes = nodesFromJSON(json, "missingNodes");
  return tree;
}

Json Kiv5Tree::toJSON() const {
  Json json = attributesToJSON(*this);
  json["nodes"] = nodesToJSON(nodes);
  json["missingNodes"] = nodesToJSON(missingNodes);
  return json;
}

}  // namespace kiv
