#include "storage/b2/B2ItemFS.h"

#include "core/base/Text.h"

namespace kiv {

Result<ItemsByName> B2ItemFS::items(const std::string& directory, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  if (!cache_) return b2_.itemsByNameInDirectory(directory, opDelegate);
  const auto isKnown = [](const auto& items) { return items || items.error().code() != ItemDB::kNotLoaded; };
  auto known = cache_->itemsByNameInDirectory(directory, opened_);
  if (isKnown(known)) return known;
  if (directory != "/") TRY(items(stringByDeletingLastPathComponent(directory), opDelegate));

  const auto lock = TRY(cache_->lockDirectory(directory, opDelegate));
  known = cache_->itemsByNameInDirectory(directory, opened_);
  if (isKnown(known)) return known;  // another thread has listed it meanwhile
  TRY(cache_->willListDirectory(directory));
  auto listed = TRY(b2_.itemsByNameInDirectory(directory, opDelegate));
  if (listed.empty()) return listed;  // no such directory: the listing above it must not show one
  const auto stored = cache_->setItemsByName(listed, directory, opened_);
  if (!stored && !stored.error().isNotFound()) return fail(stored.error());  // a change has outdated it already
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
  if (found == siblings.end()) return fail(errorDomain(), code::kNotFound, path);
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
  auto item = b2_.createFile(contents, path, dtd, opDelegate);
  TRY(item ? remember(*item, path) : forgetListingsAbove(path));  // even a failed request may have stored it
  return item;
}

// Adds a stored file to the cached listing of its directory. Without one, the nearest cached listing above may need a
// new directory.
Result<> B2ItemFS::remember(Item item, std::string path) {
  while (cache_ && path != "/") {
    const auto stored = cache_->setItem(item, path);
    if (stored || !stored.error().isNotFound()) return stored;
    path = stringByDeletingLastPathComponent(path);
    item = {.name = lastPathComponent(path), .isDirectory = true};
  }
  return {};
}

Result<> B2ItemFS::forgetListingsAbove(const std::string& path) {
  return cache_ ? cache_->removeListingsAbove(path) : Result<>();
}

Result<> B2ItemFS::removeFileAtPath(const std::string& path, const std::optional<std::string>&,
                                    OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  const auto forget = [&] { return cache_ ? cache_->removeItemIfDirectoryIsLoaded(path) : Result<>(); };
  TRY(forget());  // from now on, nobody may take the file for stored
  const auto removed = b2_.removeFileAtPath(path, opDelegate);
  // A listing made meanwhile may still have the file. After a failed removal, nobody knows whether it is there.
  TRY(removed ? forget() : forgetListingsAbove(path));
  return removed;
}

}  // namespace kiv
