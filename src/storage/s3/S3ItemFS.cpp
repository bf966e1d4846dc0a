#include "storage/s3/S3ItemFS.h"

#include <algorithm>
#include <ranges>

#include "core/base/ZoLog.h"

namespace kiv {

Result<ItemsByName> S3ItemFS::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                     OpDelegate* opDelegate) {
  if (S3Service::bucketOfPath(path).empty()) {
    ItemsByName buckets;
    for (const std::string& name : TRY(service_.bucketNames(opDelegate)))
      buckets[name] = {.name = name, .isDirectory = true};
    return buckets;
  }
  if (includeDeletedItems) return service_.itemsWithVersionsInDirectory(path, opDelegate);
  if (!bucketIsVersioned_) return service_.itemsInDirectory(path, opDelegate);

  ItemsByName items = TRY(service_.itemsWithVersionsInDirectory(path, opDelegate));
  std::erase_if(items, [](const auto& entry) { return entry.second.isDeleted; });
  // These items include directories that hold removed files only. Runs would find such directories for ever, and remove
  // them again.
  const auto isDirectory = [](const auto& entry) { return entry.second.isDirectory; };
  if (std::ranges::none_of(items, isDirectory)) return items;
  const ItemsByName present = TRY(service_.itemsInDirectory(path, opDelegate));
  std::erase_if(items, [&](const auto& entry) { return isDirectory(entry) && !present.contains(entry.first); });
  return items;
}

Result<Item> S3ItemFS::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  return service_.itemAtPath(path, "", opDelegate);
}

Result<Bytes> S3ItemFS::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate* dtd,
                                             OpDelegate* opDelegate) {
  return service_.contentsOfObjectAtPath(path, dtd, opDelegate);
}

Result<uint64_t> S3ItemFS::readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                               DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return service_.readObjectAtPath(path, range, buffer, dtd, opDelegate);
}

Result<Item> S3ItemFS::createFile(ByteView contents, const std::string& path,
                                  const std::optional<std::string>& storageClass, std::optional<Date> lockUntil,
                                  DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return service_.putObject(contents, path, storageClass.value_or(""), lockUntil, dtd, opDelegate);
}

Result<> S3ItemFS::removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                                    OpDelegate* opDelegate) {
  const auto ids = separateVersionIds(versionIds.value_or(""));
  for (const std::string& id : ids) {
    const auto removed = service_.deleteObjectAtPath(path, id, opDelegate);
    if (!removed && !removed.error().isNotFound()) return removed;
  }
  if (!ids.empty()) {
    // An older version may have come to light, from an upload that was repeated, or replaced because it was damaged.
    if (!TRY(isThere(path, opDelegate))) return {};
    LOG_DEBUG("hiding an older version of {}", path);
  }
  return service_.deleteObjectAtPath(path, "", opDelegate);
}

// Removes the markers that removals of the file have left, until the file is there again. All other versions stay: each
// may be the user's last copy. Mostly the newest id comes last, but some services list all markers after all versions.
Result<> S3ItemFS::recoverDeletedFileAtPath(const std::string& path, const std::string& versionIds,
                                            OpDelegate* opDelegate) {
  for (const std::string& id : separateVersionIds(versionIds) | std::views::reverse) {
    const auto version = service_.itemAtPath(path, id, opDelegate);
    if (version && TRY(isThere(path, opDelegate))) return {};
    if (version) continue;
    if (!version.error().isNotFound() && version.error().integer("HTTPStatusCode") != 405) return fail(version.error());
    TRY(service_.deleteObjectAtPath(path, id, opDelegate));
  }
  if (TRY(isThere(path, opDelegate))) return {};
  return fail(errorDomain(), code::kNotFound, path + " has no version to recover");
}

Result<bool> S3ItemFS::isThere(const std::string& path, OpDelegate* opDelegate) const {
  const auto item = service_.itemAtPath(path, "", opDelegate);
  if (!item && !item.error().isNotFound()) return fail(item.error());
  return item.has_value();
}

Result<bool> S3ItemFS::isObjectLockEnabledForPath(const std::string& path) {
  return service_.isObjectLockEnabledForBucket(S3Service::bucketOfPath(path), nullptr);
}

Result<> S3ItemFS::lockFileAtPath(const std::string& path, Date until, OpDelegate* opDelegate) {
  return service_.lockObjectAtPath(path, until, opDelegate);
}

}  // namespace kiv
