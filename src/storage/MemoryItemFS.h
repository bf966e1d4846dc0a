#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>

#include "core/base/Text.h"
#include "core/crypto/MD5Hash.h"
#include "storage/ItemFS.h"

namespace kiv {

// Objects in memory, for tests that look at what is asked of a storage location.
class MemoryItemFS : public ItemFS {
 public:
  std::string errorDomain() const override { return "MemoryErrorDomain"; }

  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool, OpDelegate*) override {
    if (beforeRead) TRY(beforeRead("list", path));
    const std::lock_guard lock(mutex);
    ItemsByName items;
    const std::string directory = slashed(path);
    for (const auto& [file, contents] : files) {
      if (!file.starts_with(directory)) continue;
      const std::string rest = file.substr(directory.size()), name = rest.substr(0, rest.find('/'));
      if (name == rest)
        items[name] = {.name = name, .fileSize = contents.size(), .checksum = "md5:" + MD5Hash::hashData(contents)};
      else
        items[name] = {.name = name, .isDirectory = true};
    }
    return items;
  }
  Result<Item> itemAtPath(const std::string& path, OpDelegate*) override {
    const Bytes contents = TRY(request("item", path));
    const std::lock_guard lock(mutex);
    const auto date = dates.find(path);
    return Item{.name = lastPathComponent(path),
                .fileSize = contents.size(),
                .fileLastModified = date == dates.end() ? std::nullopt : std::optional(date->second)};
  }
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate*, OpDelegate*) override {
    return request("contents", path);
  }
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate*, OpDelegate*) override {
    Bytes contents = TRY(request(range ? "range" : "whole", path));
    if (range) {
      contents.erase(contents.begin(), contents.begin() + std::min<long>(range->location, contents.size()));
      contents.resize(std::min<size_t>(contents.size(), range->length));
    }
    std::ranges::copy(contents, buffer.begin());
    return contents.size();
  }
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                          std::optional<Date>, DataTransferDelegate*, OpDelegate*) override {
    if (beforeChange) TRY(beforeChange("create", path));
    const std::lock_guard lock(mutex);
    ++requests["create " + path];
    files[path].assign(contents.begin(), contents.end());
    return Item{
        .name = lastPathComponent(path), .fileSize = contents.size(), .checksum = "md5:" + MD5Hash::hashData(contents)};
  }
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>&, OpDelegate*) override {
    if (beforeChange) TRY(beforeChange("remove", path));
    const std::lock_guard lock(mutex);
    files.erase(path);
    return {};
  }
  Result<> removeDirectoryAtPath(const std::string&, OpDelegate*) override { return {}; }

  std::mutex mutex;
  std::map<std::string, Bytes> files;
  std::map<std::string, Date> dates;    // the times of change, for files that have one
  std::map<std::string, int> requests;  // how often "contents /a" was asked, and so on
  // Called before a file is created or removed, on any thread and without the lock. It may take its time, and may
  // refuse.
  std::function<Result<>(std::string_view change, const std::string& path)> beforeChange;
  // Called before each read, in the same way. The request is "list", "item", "contents", "range" or "whole".
  std::function<Result<>(std::string_view request, const std::string& path)> beforeRead;

 private:
  Result<Bytes> request(const std::string& kind, const std::string& path) {
    if (beforeRead) TRY(beforeRead(kind, path));
    const std::lock_guard lock(mutex);
    ++requests[kind + " " + path];
    if (!files.contains(path)) return fail(errorDomain(), code::kNotFound, path + " not found");
    return files[path];
  }
};

}  // namespace kiv
