/*
 * Serves files by path from a service that knows only ids. A path is resolved through the cached
 * listing of its parent folder, which is fetched when the cache has none, so resolving may climb
 * until it meets a folder with a fixed id. Cached ids can be out of date: when the service reports
 * one as not found, the listing that gave it is forgotten and the path is resolved again, until
 * the same id comes back. Writers hold the lock of their path meanwhile, and update the cache or
 * forget listings according to the outcome.
 */
#include "storage/cloud/IdDrive.h"

#include <algorithm>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "storage/cloud/CloudRead.h"

namespace kiv {
namespace {

constexpr CloudClock::Seconds kSettles{1};  // how long a new folder may take to be known everywhere

std::string parentOf(const std::string& path) {
  return stringByDeletingLastPathComponent(path);
}

}  // namespace

Result<std::unique_ptr<IdDrive>> IdDrive::open(std::unique_ptr<IdDriveService> service, CloudClock& clock,
                                               ItemIdCacheFactory& caches, std::optional<int64_t> storageLocationDbId,
                                               OpeningTime openingTime) {
  // Without a database id there is no location to share a cache with, so this drive gets one of
  // its own.
  std::shared_ptr<ItemIdCache> cache =
      storageLocationDbId ? TRY(caches.cache(*storageLocationDbId)) : TRY(ItemIdCache::open(0));
  return std::unique_ptr<IdDrive>(new IdDrive(std::move(service), clock, std::move(cache), openingTime));
}

// --- Paths and ids ---

Result<ItemIdCache::ItemId> IdDrive::itemIdForPath(const std::string& path, OpDelegate* opDelegate) {
  // Fixed ids need no listing. They also end the recursion between this method and list(), so each
  // path must have such a folder at or above it.
  if (const auto id = service_->fixedId(path)) return ItemIdCache::ItemId{*id, true};
  // The cache has three answers: an id, nothing when it can't tell, or a not-found error when a
  // cached listing lacks the path. TRY passes that error on without asking the service; callers
  // that doubt it call doubtAbsence first.
  if (const auto known = TRY(cache_->itemIdForPath(path, opened_))) return *known;
  // This listing is used directly, because other threads may change the cache meanwhile.
  const ItemsByName siblings = TRY(list(parentOf(path), opDelegate));
  const auto found = siblings.find(lastPathComponent(path));
  if (found == siblings.end()) return failure(path + " not found", code::kNotFound);
  return ItemIdCache::ItemId{found->second.itemId, found->second.isDirectory};
}

// Holds the lock of the path while itemIdForPath may lock the parent in turn. Locks are thus taken
// from lower folders to higher ones, as in makeFolder and createFile; the opposite order could
// make two threads wait for each other.
Result<ItemsByName> IdDrive::list(const std::string& path, OpDelegate* opDelegate) {
  const auto lock = TRY(cache_->lockPath(path, opDelegate));
  for (std::string staleId;;) {
    // Looked up only under the lock, since another thread may have listed the folder while this
    // one waited.
    if (auto known = TRY(cache_->itemsByNameInDirectory(path, opened_))) return *std::move(known);
    const auto directory = TRY(itemIdForPath(path, opDelegate));
    if (!directory.isDirectory) return failure(path + " is not a directory");
    TRY(cache_->willListDirectory(path));
    auto listing = service_->itemsInFolder({directory.itemId, path}, opDelegate);
    if (listing) {
      TRY(complete(*listing, path, opDelegate));
      return cache_->setItemsByName(*listing, path, opened_);
    }
    // Another try makes sense only if the parent's new listing gave a different id. A fixed id
    // can't change, and the same id twice means that the folder is really gone.
    if (!listing.error().isNotFound() || service_->fixedId(path) || directory.itemId == staleId)
      return fail(listing.error());
    staleId = directory.itemId;
    TRY(lookAgain(path, staleId));
  }
}

Result<> IdDrive::complete(ItemIdCache::Listing& listing, const std::string& path, OpDelegate* opDelegate) {
  for (Item& item : TRY(cache_->newItemsInDirectory(path))) {
    const auto listed = listing.items.find(item.name);
    // The name alone isn't enough. If "a" was made here with id 7 and the listing has "a" with id
    // 5, the service is asked about 7, and if it still has it, 7 takes the place of 5.
    const bool isListed = listed != listing.items.end() && listed->second.itemId == item.itemId;
    if (isListed || std::ranges::find(listing.merged, item.name) != listing.merged.end()) continue;
    if (!TRY(service_->hasItem(item.itemId, stringByAppendingPathComponent(path, item.name), opDelegate))) continue;
    LOG_DEBUG("the listing of {} lacks {}", path, item.name);
    // The name is still intact as the key, because the item is moved from only in the assignment
    // itself.
    listing.items[item.name] = std::move(item);
    listing.isFinal = false;  // files of others may be late as well, also under the same name
  }
  return {};
}

// Climbs from the path while the cache can't tell. With /a/b/c, if nothing is known of c and b but
// the listing of / lacks a, the listing of / is forgotten. An item that the cache does know ends
// the climb, and nothing is forgotten.
Result<> IdDrive::doubtAbsence(const std::string& path) {
  for (std::string at = path; !service_->fixedId(at); at = parentOf(at)) {
    const auto known = cache_->itemIdForPath(at, opened_);
    if (!known && known.error().isNotFound()) return cache_->forgetListing(parentOf(at));
    if (TRY(known)) return {};
  }
  return {};
}

// Forgets the parent's listing unless the cache already has a different id for the path. An error
// from the cache, such as not found, doesn't prevent the forgetting.
Result<> IdDrive::lookAgain(const std::string& path, const std::string& itemId) {
  const auto known = cache_->itemIdForPath(path, opened_);
  if (known && *known && (*known)->itemId != itemId) return {};  // another thread has replaced it
  LOG_INFO("{} item id {} for {} not found; refreshing cached listing of {}", service_->traits().name, itemId, path,
           parentOf(path));
  return cache_->forgetListing(parentOf(path));
}

Result<ItemsByName> IdDrive::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                    OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  TRY(shouldContinue(opDelegate));
  // The list of drives is fetched from the service each time and doesn't go through the cache.
  if (const auto id = service_->fixedId(path); id == IdDriveService::kDrives)
    return TRY(service_->itemsInFolder({*id, path}, opDelegate)).items;
  auto listed = list(path, opDelegate);
  // A missing directory counts as an empty one; other errors are passed on.
  if (!listed && listed.error().isNotFound()) return ItemsByName();
  return listed;
}

Result<Item> IdDrive::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  // The root has no parent folder in which it could be looked up.
  if (path == "/") return unsupported(fmt::format("invalid {} path: {}", service_->traits().name, path));
  const auto parent = TRY(itemIdForPath(parentOf(path), opDelegate));
  if (!parent.isDirectory) return unsupported(fmt::format("parent of {} is not a directory", path));
  // Only the parent's id may come from the cache; the item itself is asked of the service, so that
  // its data is current.
  auto item = service_->itemInFolder({parent.itemId, parentOf(path)}, lastPathComponent(path), opDelegate);
  if (item || !item.error().isNotFound()) return item;
  // The service may not find by name yet what was made here a moment ago, so such items are
  // checked by id before the not-found error stands.
  for (Item& made : TRY(cache_->newItemsInDirectory(parentOf(path))))
    if (made.name == lastPathComponent(path) && TRY(service_->hasItem(made.itemId, path, opDelegate)))
      return std::move(made);
  return item;
}

// For /a/b with only / fixed, this forgets the listings of /a and /, and then those that the cache
// forgets for /a/b.
Result<> IdDrive::forgetListings(const std::string& directory) {
  // Somebody may have removed or replaced the directory itself, or one above it.
  for (std::string path = directory; !service_->fixedId(path); path = parentOf(path))
    TRY(cache_->forgetListing(parentOf(path)));
  return cache_->forgetListings(directory);
}

// --- Reading ---

Result<CloudReply> IdDrive::read(const CloudRequest& request, const std::string& path, bool refresh,
                                 DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  // Otherwise a cached listing from before the file was made would end the read with not found,
  // without a request.
  if (refresh) TRY(doubtAbsence(path));
  for (std::string staleId;;) {
    const auto file = TRY(itemIdForPath(path, opDelegate));
    if (file.isDirectory) return failure(fmt::format("cannot get contents of {} because it's a directory", path));
    // The new listing still has the id that the service didn't know, so another download would
    // fail the same way.
    if (file.itemId == staleId) return failure(path + " not found", code::kNotFound);
    auto reply = service_->download(request, file.itemId, path, dtd, opDelegate);
    if (reply || !reply.error().isNotFound() || !refresh) return reply;
    staleId = file.itemId;
    TRY(lookAgain(path, staleId));
  }
}

Result<Bytes> IdDrive::contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                            DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return TRY(read({}, path, refreshItemIdCacheIfNotFound, dtd, opDelegate)).body;
}

Result<uint64_t> IdDrive::readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                              DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  // A range of 100 bytes for a buffer of 64 fails here before any request, unless the service
  // fills short buffers.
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
  // Another thread may have made the folder while this one waited for the lock.
  found = find();
  if (found || !found.error().isNotFound()) return found;
  const std::string parentId = TRY(makeFolder(parentOf(path), opDelegate));
  const auto made = service_->createFolder({parentId, parentOf(path)}, lastPathComponent(path), opDelegate);
  if (!made) {  // the folder may have been made all the same
    TRY(cache_->forgetListing(parentOf(path)));
    return fail(made.error());
  }
  if (!made->isDirectory) return failure(path + " is not a directory");  // a file of this name was there already
  LOG_DEBUG("created {} directory {}; wait a second", service_->traits().name, path);
  // The wait comes before the folder enters the cache and while the lock is held, so that other
  // threads don't get the id from there too early.
  clock_.sleep(kSettles);
  return cache_->insertItem(*made, path);
}

// One attempt, without recovery from outdated ids: createFile repeats it after not found. The
// caller holds the lock of the path.
Result<Item> IdDrive::store(ByteView contents, const std::string& path, DataTransferDelegate* dtd,
                            OpDelegate* opDelegate) {
  const std::string parent = parentOf(path);
  const std::string parentId = TRY(makeFolder(parent, opDelegate));
  const auto existing = itemIdForPath(path, opDelegate);
  if (!existing && !existing.error().isNotFound()) return fail(existing.error());
  if (existing && existing->isDirectory) return failure(path + " is a directory");
  LOG_DEBUG("creating {} file {}", service_->traits().name, path);
  // An existing file's id makes the service replace it; an empty id means a new file.
  auto item = service_->createFile(contents, {parentId, parent}, lastPathComponent(path),
                                   existing ? existing->itemId : "", dtd, opDelegate);
  if (item)
    TRY(cache_->replaceItem(*item, path));
  else  // the file may have been stored all the same
    TRY(cache_->forgetListing(parent));
  return item;
}

Result<Item> IdDrive::createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                                 std::optional<Date>, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  const auto lock = TRY(cache_->lockPath(path, opDelegate));
  CloudTransfer transfer(dtd, opDelegate);
  // For /a/b/f with only / fixed, failed attempts forget the listings at /a/b, /a and / in turn.
  // Then `stale` is cleared, and as the parent of an empty path is empty, the fourth attempt is
  // the last.
  for (std::string stale = parentOf(path);; stale = parentOf(stale)) {
    // Each attempt sends the whole contents again, so progress starts over.
    transfer.begin(0, 0, contents.size());
    auto item = store(contents, path, &transfer, opDelegate);
    if (item || !item.error().isNotFound() || stale.empty()) return transfer.finish(std::move(item));
    // The file or one of its folders is gone. To find out which, listings are refreshed from the lowest folder upwards.
    LOG_INFO("refreshing cached listing of {}: {}", stale, item.error());
    TRY(cache_->forgetListings(stale));
    if (service_->fixedId(stale)) stale.clear();
  }
}

Result<> IdDrive::remove(const std::string& path, bool mayBeDirectory, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  if (service_->fixedId(path)) return failure("cannot delete root folder");
  const auto lock = TRY(cache_->lockPath(path, opDelegate));
  LOG_DEBUG("deleting {} item {}", service_->traits().name, path);
  // Without this, an outdated listing that lacks the item would make the deletion succeed while
  // the item still exists.
  TRY(doubtAbsence(path));
  for (std::string staleId;;) {
    const auto item = itemIdForPath(path, opDelegate);
    // What doesn't exist needs no deletion, so this is a success.
    if (!item && item.error().isNotFound()) return {};
    TRY(item);
    if (item->isDirectory && !mayBeDirectory) return failure(path + " is a directory");  // all in it would go, too
    // If id 7 isn't found, the folder is listed anew. If the path now has id 9, that is removed;
    // if 7 is still listed and again not found, the item counts as removed and leaves the cache.
    const auto removed = service_->remove(*item, path, opDelegate);
    if (removed || (removed.error().isNotFound() && item->itemId == staleId))
      return cache_->removeItem(path, item->itemId);
    if (!removed.error().isNotFound()) {  // the item may be gone all the same
      TRY(cache_->forgetListings(parentOf(path)));
      return removed;
    }
    staleId = item->itemId;  // the path may have another id now
    TRY(lookAgain(path, staleId));
  }
}

Result<bool> IdDrive::oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) {
  // Without a token test, the answer is true without a request, and `refusal` stays as it was.
  if (!service_->traits().hasTokenTest) return true;
  return testTokenByListing(path, {code::kLoginRevoked, 401}, refusal);
}

}  // namespace kiv
