#include "storage/cloud/IdDrive.h"

#include <algorithm>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "storage/cloud/CloudRead.h"

namespace kiv {
namespace {

constexpr int kMostRefreshes = 5;
constexpr CloudClock::Seconds kSettles{1};  // until a service finds a new folder everywhere

std::string parentOf(const std::string& path) {
  return stringByDeletingLastPathComponent(path);
}

}  // namespace

Result<std::unique_ptr<IdDrive>> IdDrive::open(std::unique_ptr<IdDriveService> service, CloudClock& clock,
                                               ItemIdCacheFactory& caches, std::optional<int64_t> storageLocationDbId) {
  const std::string rootId = service->fixedId("/").value();
  std::shared_ptr<ItemIdCache> cache;
  if (storageLocationDbId) {
    cache = TRY(caches.cache(*storageLocationDbId, rootId));
  } else {
    cache = TRY(ItemIdCache::open(0, rootId));
    TRY(cache->destroySelf());
  }
  return std::unique_ptr<IdDrive>(new IdDrive(std::move(service), clock, std::move(cache)));
}

// --- Paths and ids ---

Result<ItemIdCache::ItemId> IdDrive::itemIdForPath(const std::string& path, OpDelegate* opDelegate) {
  if (const auto id = service_->fixedId(path)) return ItemIdCache::ItemId{*id, true};
  auto known = cache_->selectItemIdForPath(path);
  if (known || !known.error().isNotFound() || cache_->dirIsLoaded(parentOf(path))) return known;
  TRY(list(parentOf(path), When::unlessLoaded, opDelegate));
  return cache_->selectItemIdForPath(path);
}

Result<> IdDrive::list(const std::string& path, When when, OpDelegate* opDelegate) {
  const auto lock = TRY(cache_->lockPath(path, opDelegate));
  if (when == When::unlessLoaded && cache_->dirIsLoaded(path)) return {};
  const auto fixedId = service_->fixedId(path);
  for (bool isRepeated = false;; isRepeated = true) {
    const auto directory = TRY(itemIdForPath(path, opDelegate));
    if (!directory.isDirectory) return failure(path + " is not a directory");
    TRY(cache_->willListDirectory(path));
    const auto listing = service_->itemsInFolder({directory.itemId, path}, opDelegate);
    if (listing) {
      if (fixedId && path != "/") {  // nobody has listed it
        const Item item{.name = lastPathComponent(path), .itemId = *fixedId, .isDirectory = true};
        TRY(cache_->insertItem(item, std::string(IdDriveService::kDrives), path));
      }
      TRY(cache_->setItemsByName(listing->items, directory.itemId, path));
      for (const std::string& name : listing->merged)
        TRY(cache_->markDirNotLoaded(stringByAppendingPathComponent(path, name)));
      return {};
    }
    if (!listing.error().isNotFound() || fixedId || isRepeated) return fail(listing.error());
    LOG_INFO("{} id {} for {} not found; refreshing cached listing of {}", service_->traits().name, directory.itemId,
             path, parentOf(path));
    TRY(list(parentOf(path), When::always, opDelegate));
  }
}

Result<ItemsByName> IdDrive::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                    OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  TRY(shouldContinue(opDelegate));
  if (const auto id = service_->fixedId(path); id == IdDriveService::kDrives)
    return TRY(service_->itemsInFolder({*id, path}, opDelegate)).items;
  if (!cache_->dirIsLoaded(path)) {
    const auto listed = list(path, When::unlessLoaded, opDelegate);
    if (!listed && listed.error().isNotFound()) return ItemsByName();
    TRY(listed);
  }
  return cache_->itemsByNameInDirectory(path);
}

Result<Item> IdDrive::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  if (path == "/") return unsupported(fmt::format("invalid {} path: {}", service_->traits().name, path));
  const auto parent = TRY(itemIdForPath(parentOf(path), opDelegate));
  if (!parent.isDirectory) return unsupported(fmt::format("parent of {} is not a directory", path));
  return service_->itemInFolder({parent.itemId, parentOf(path)}, lastPathComponent(path), opDelegate);
}

// --- Reading ---

Result<CloudReply> IdDrive::read(const CloudRequest& request, const std::string& path, bool refresh,
                                 DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  auto file = TRY(itemIdForPath(path, opDelegate));
  for (int refreshes = 0;;) {
    if (file.isDirectory) return failure(fmt::format("cannot get contents of {} because it's a directory", path));
    auto reply = service_->download(request, file.itemId, path, dtd, opDelegate);
    if (reply || !reply.error().isNotFound() || !refresh) return reply;
    const auto stale = std::exchange(file, TRY(itemIdForPath(path, opDelegate)));
    if (file != stale) continue;  // somebody here has replaced it
    if (++refreshes > kMostRefreshes) return reply;
    LOG_INFO("{} item id {} for {} not found; refreshing cached listing of {}", service_->traits().name, stale.itemId,
             path, parentOf(path));
    TRY(list(parentOf(path), When::always, opDelegate));
    file = TRY(itemIdForPath(path, opDelegate));
    if (file == stale) return failure(path + " not found", -2);
  }
}

Result<Bytes> IdDrive::contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                            DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return TRY(read({}, path, refreshItemIdCacheIfNotFound, dtd, opDelegate)).body;
}

Result<uint64_t> IdDrive::readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                              DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  if (range && range->length > buffer.size() && !service_->traits().fillsShortBuffers)
    return failure(fmt::format("{} bytes don't fit into a buffer of {}", range->length, buffer.size()));
  return readInto(buffer, range, errorDomain(),
                  [&](const CloudRequest& request) { return read(request, path, true, dtd, opDelegate); });
}

// --- Writing ---

Result<std::string> IdDrive::makeFolder(const std::string& path, OpDelegate* opDelegate) {
  const auto find = [&]() -> Result<std::string> {
    const auto found = TRY(itemIdForPath(path, opDelegate));
    if (!found.isDirectory)
      return failure(fmt::format("cannot create directory; {} already exists and is not a directory", path));
    return found.itemId;
  };
  auto found = find();
  if (found || !found.error().isNotFound()) return found;

  const auto lock = TRY(cache_->lockPath(path, opDelegate));
  found = find();
  if (found || !found.error().isNotFound()) return found;
  const std::string parentId = TRY(makeFolder(parentOf(path), opDelegate));
  const auto made = service_->createFolder({parentId, parentOf(path)}, lastPathComponent(path), opDelegate);
  if (!made) {  // which doesn't say that there is none
    TRY(cache_->markDirNotLoaded(parentOf(path)));
    return fail(made.error());
  }
  if (!made->isDirectory) return failure(path + " is not a directory");  // it was there already
  LOG_DEBUG("created {} directory {}; wait a second", service_->traits().name, path);
  clock_.sleep(kSettles);
  return cache_->insertItem(*made, parentId, path);
}

Result<Item> IdDrive::store(ByteView contents, const std::string& path, DataTransferDelegate* dtd,
                            OpDelegate* opDelegate) {
  const std::string parent = parentOf(path);
  const std::string parentId = TRY(makeFolder(parent, opDelegate));
  if (!cache_->dirIsLoaded(parent)) TRY(list(parent, When::unlessLoaded, opDelegate));
  const auto existing = cache_->selectItemIdForPath(path);
  if (!existing && !existing.error().isNotFound()) return fail(existing.error());
  if (existing && existing->isDirectory) return failure(path + " is a directory");
  LOG_DEBUG("creating {} file {}", service_->traits().name, path);
  auto item = service_->createFile(contents, {parentId, parent}, lastPathComponent(path),
                                   existing ? existing->itemId : "", dtd, opDelegate);
  if (item)
    TRY(cache_->replaceItem(*item, parentId, path));
  else  // which doesn't say that nothing was stored
    TRY(cache_->markDirNotLoaded(parent));
  return item;
}

Result<Item> IdDrive::createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                                 std::optional<Date>, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  const auto lock = TRY(cache_->lockPath(path, opDelegate));
  CloudTransfer transfer(dtd);
  for (std::string stale = parentOf(path);; stale = parentOf(stale)) {
    transfer.begin(0, 0, contents.size());
    auto item = store(contents, path, &transfer, opDelegate);
    if (item || !item.error().isNotFound() || stale.empty()) return transfer.finish(std::move(item));
    // The file or a folder is gone. Which one, the listings tell from below.
    LOG_INFO("refreshing cached listing of {}: {}", stale, item.error());
    const auto listed = list(stale, When::always, opDelegate);
    if (!listed && !listed.error().isNotFound()) return transfer.finish(Result<Item>(fail(listed.error())));
    if (service_->fixedId(stale)) stale.clear();
  }
}

Result<> IdDrive::removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  if (service_->fixedId(path)) return failure("cannot delete root folder");
  const auto lock = TRY(cache_->lockPath(path, opDelegate));
  LOG_DEBUG("deleting {} item {}", service_->traits().name, path);
  for (std::optional<ItemIdCache::ItemId> stale;;) {
    const auto item = itemIdForPath(path, opDelegate);
    if (!item && item.error().isNotFound()) return {};
    TRY(item);
    const auto removed = service_->remove(*item, path, opDelegate);
    if (removed || (removed.error().isNotFound() && stale == *item))
      return item->isDirectory ? cache_->removeDir(path) : cache_->removeFile(path);
    if (!removed.error().isNotFound()) return removed;
    stale = *item;  // which may have another id now
    const auto listed = list(parentOf(path), When::always, opDelegate);
    if (!listed && !listed.error().isNotFound()) return listed;
  }
}

Result<> IdDrive::removeFileAtPath(const std::string& path, const std::optional<std::string>&, OpDelegate* opDelegate) {
  return removeDirectoryAtPath(path, opDelegate);
}

Result<bool> IdDrive::oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) {
  if (!service_->traits().hasTokenTest) return true;
  return testTokenByListing(path, {-26, 401}, refusal);
}

}  // namespace kiv
