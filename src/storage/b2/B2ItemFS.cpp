#include "storage/b2/B2ItemFS.h"

#include "core/base/Text.h"

namespace kiv {

Result<ItemsByName> B2ItemFS::items(const std::string& directory, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  if (!cache_) return b2_.itemsByNameInDirectory(directory, opDelegate);
  const auto isKnown = [](const auto& items) { return items || items.error().code() != ItemDB::kNotLoaded; };
  auto known = cache_->itemsByNameInDirectory(directory);
  if (isKnown(known)) return known;
  if (directory != "/") TRY(items(stringByDeletingLastPathComponent(directory), opDelegate));

  const auto lock = TRY(cache_->lockDirectory(directory, opDelegate));
  known = cache_->itemsByNameInDirectory(directory);
  if (isKnown(known)) return known;  // somebody else was faster
  auto listed = TRY(b2_.itemsByNameInDirectory(directory, opDelegate));
  if (listed.empty()) return listed;  // there is no such directory, and the one above must not show it
  const auto stored = cache_->setItemsByName(listed, directory);
  if (!stored && !stored.error().isNotFound()) return fail(stored.error());  // not found: cleared meanwhile
  return listed;
}

Result<ItemsByName> B2ItemFS::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                     OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  return items(path, opDelegate);
}

Result<Item> B2ItemFS::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  if (path == "/") return fail(B2::kErrorDomain, -1, "invalid path: " + path);
  const auto siblings = TRY(items(stringByDeletingLastPathComponent(path), opDelegate));
  const auto found = siblings.find(lastPathComponent(path));
  if (found == siblings.end()) return fail(errorDomain(), -2, path);
  return found->second;
}

Result<Bytes> B2ItemFS::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate*,
                                             OpDelegate* opDelegate) {
  return b2_.contentsOfFileAtPath(path, opDelegate);
}

Result<uint64_t> B2ItemFS::readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                               DataTransferDelegate*, OpDelegate* opDelegate) {
  return b2_.readContentsOfRange(range, path, buffer, opDelegate);
}

Result<Item> B2ItemFS::createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                                  std::optional<Date>, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  Item item = TRY(b2_.createFile(contents, path, dtd, opDelegate));
  TRY(remember(item, path));
  return item;
}

// The nearest listing that is in the cache learns of it: in those above the file's own, a directory may be new.
Result<> B2ItemFS::remember(Item item, std::string path) {
  while (cache_ && path != "/") {
    const std::string directory = stringByDeletingLastPathComponent(path);
    const auto lock = TRY(cache_->lockDirectory(directory, nullptr));
    const auto stored = cache_->setItem(item, path);
    if (stored || !stored.error().isNotFound()) return stored;
    path = directory;
    item = {.name = lastPathComponent(path), .isDirectory = true};
  }
  return {};
}

Result<> B2ItemFS::forget(const std::string& path) {
  if (!cache_) return {};
  const auto lock = TRY(cache_->lockDirectory(stringByDeletingLastPathComponent(path), nullptr));
  return cache_->removeItemIfDirectoryIsLoaded(path);
}

Result<> B2ItemFS::removeFileAtPath(const std::string& path, const std::optional<std::string>&,
                                    OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  // Nobody may take it for stored when this process ends in between. A listing that somebody asked for meanwhile may
  // have it once more.
  TRY(forget(path));
  TRY(b2_.removeFileAtPath(path, opDelegate));
  return forget(path);
}

}  // namespace kiv
