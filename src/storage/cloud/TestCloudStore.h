#pragma once

#include <fmt/format.h>

#include <map>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/base/Text.h"
#include "core/crypto/Encoding.h"

namespace kiv {

struct TestCloudVersion {
  std::string id;  // counts up through the whole store
  std::string bytes;
  Date modified = now();
  Json facts;  // what only one service knows: a lock, a date that the client gave
};

struct TestCloudObject {
  std::string id;  // a number, from which services make ids of their own
  std::string parentId;
  std::string name;
  bool isTrashed = false;
  Date created = now();
  std::vector<TestCloudVersion> versions;  // the newest at the end; a folder has none
  Json facts;

  bool isFolder() const { return versions.empty(); }
  const TestCloudVersion& newest() const { return versions.back(); }
};

// What one service has stored: files in folders, of which several may have one name. A bucket is a folder whose files
// have slashes in their names.
class TestCloudStore final {
 public:
  static constexpr const char* kRootId = "0";

  bool ignoresCase = false;    // where "a" and "A" are one name
  bool keepsVersions = false;  // where a file's old versions stay until they are removed

  TestCloudStore() { objects_[kRootId] = {.id = kRootId}; }

  TestCloudObject* object(const std::string& id) {
    const auto found = objects_.find(id);
    return found == objects_.end() ? nullptr : &found->second;
  }
  // The items in a folder, sorted by name, then by age. With a prefix, only those whose names begin with it.
  std::vector<TestCloudObject*> children(const std::string& parentId, const std::string& prefix = "") {
    std::vector<TestCloudObject*> found;
    for (auto at = names_.lower_bound({parentId, key(prefix), 0}); at != names_.end(); ++at) {
      const auto& [parent, name, number] = *at;
      if (parent != parentId || !name.starts_with(key(prefix))) break;
      found.push_back(object(std::to_string(number)));
    }
    return found;
  }
  // The oldest item of that name that isn't in the trash.
  TestCloudObject* child(const std::string& parentId, const std::string& name) {
    for (auto at = names_.lower_bound({parentId, key(name), 0}); at != names_.end(); ++at) {
      if (std::get<0>(*at) != parentId || std::get<1>(*at) != key(name)) break;
      if (auto* found = object(std::to_string(std::get<2>(*at))); !found->isTrashed) return found;
    }
    return nullptr;
  }
  TestCloudObject* atPath(const std::string& path) {  // "" and "/" are the root
    if (path.empty() || path == "/") return object(kRootId);
    auto* const parent = atPath(stringByDeletingLastPathComponent(path));
    return parent ? child(parent->id, lastPathComponent(path)) : nullptr;
  }

  // Adds a folder, which becomes a file once something is written to it.
  TestCloudObject& add(const std::string& parentId, const std::string& name) {
    const uint64_t number = ++lastId_;
    names_.emplace(parentId, key(name), number);
    return objects_[std::to_string(number)] = {.id = std::to_string(number), .parentId = parentId, .name = name};
  }
  // Finds a folder, or makes it and those above it that are missing. Null when a file is in the way.
  TestCloudObject* addFolders(const std::string& path) {
    if (auto* const found = atPath(path)) return found->isFolder() ? found : nullptr;
    auto* const parent = addFolders(stringByDeletingLastPathComponent(path));
    return parent ? &add(parent->id, lastPathComponent(path)) : nullptr;
  }
  TestCloudVersion& write(TestCloudObject& file, std::string bytes) {
    if (!keepsVersions) file.versions.clear();
    return file.versions.emplace_back(TestCloudVersion{.id = std::to_string(++lastId_), .bytes = std::move(bytes)});
  }
  void move(TestCloudObject& object, const std::string& parentId, const std::string& name) {
    names_.erase({object.parentId, key(object.name), std::stoull(object.id)});
    object.parentId = parentId;
    object.name = name;
    names_.emplace(parentId, key(name), std::stoull(object.id));
  }
  void remove(const std::string& id) {  // with all below it
    for (const auto* below : children(id)) remove(below->id);
    const auto found = objects_.find(id);
    names_.erase({found->second.parentId, key(found->second.name), std::stoull(id)});
    objects_.erase(found);
  }

  // Leaves one page of what children() gave, and returns the token of the next page, which is empty after the last.
  // Changes between two pages neither repeat nor skip other files.
  std::string takePage(std::vector<TestCloudObject*>& listing, size_t size, const std::string& token) const {
    const auto place = [this](const TestCloudObject* object) {
      return std::pair(key(object->name), std::stoull(object->id));
    };
    if (!token.empty()) {
      const std::string last(textOf(decodeBase64(token)));
      const size_t space = last.find(' ');
      const std::pair lastPlace(last.substr(space + 1), std::stoull(last));
      std::erase_if(listing, [&](const auto* object) { return place(object) <= lastPlace; });
    }
    if (listing.size() <= size) return "";
    listing.resize(size);
    return encodeBase64(bytesOf(fmt::format("{} {}", listing.back()->id, key(listing.back()->name))));
  }

  // What no test may leave: several items of one name in a folder, and files in no folder. Empty folders and the trash
  // do no harm.
  std::vector<std::string> leftovers() {
    std::vector<std::string> found;
    const std::tuple<std::string, std::string, uint64_t>* last = nullptr;
    for (const auto& entry : names_) {
      const auto& [parent, name, number] = entry;
      const auto* const left = object(std::to_string(number));
      if (left->isTrashed || (left->isFolder() && children(left->id).empty())) continue;
      if (!object(parent)) found.push_back(fmt::format("{} is in no folder", name));
      if (last && std::get<0>(*last) == parent && std::get<1>(*last) == name)
        found.push_back(fmt::format("{} is there twice", name));
      last = &entry;
    }
    return found;
  }

 private:
  std::string key(const std::string& name) const { return ignoresCase ? lowercase(name) : name; }

  uint64_t lastId_ = 0;
  std::map<std::string, TestCloudObject> objects_;                  // by id; their addresses stay valid
  std::set<std::tuple<std::string, std::string, uint64_t>> names_;  // parent, name, id
};

}  // namespace kiv
