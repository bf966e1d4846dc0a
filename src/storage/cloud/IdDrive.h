#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "storage/ItemFS.h"
#include "storage/cloud/CloudClient.h"
#include "storage/listing/ListingCaches.h"

namespace kiv {

// A service that knows files and folders only by ids. A missing item is -2, also when a folder's id no longer exists.
class IdDriveService {
 public:
  static constexpr std::string_view kDrives = "/";  // the id of a list of drives, in which nothing can be stored

  struct Traits {
    std::string_view name;  // "Google Drive"
    std::string_view errorDomain;
    std::string_view itemFSErrorDomain;
    bool fillsShortBuffers = false;  // with the beginning of a longer range; otherwise that is an error
    bool hasTokenTest = true;
  };
  struct Folder {
    std::string id;
    std::string path;  // for messages, and where the service has more than one drive
  };
  using Listing = ItemIdCache::Listing;

  virtual ~IdDriveService() = default;
  virtual const Traits& traits() const = 0;
  // The id of a folder whose id never changes; nothing for other folders.
  virtual std::optional<std::string> fixedId(const std::string& path) const = 0;

  virtual Result<Listing> itemsInFolder(const Folder& folder, OpDelegate* opDelegate) const = 0;
  // Whether an item exists although a listing lacks it. For services whose listings are late.
  virtual Result<bool> hasItem(const std::string& /*itemId*/, const std::string& /*path*/,
                               OpDelegate* /*opDelegate*/) const {
    return false;
  }
  // Gives the item as the service has it now.
  virtual Result<Item> itemInFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const = 0;
  // The request already has the range, and the buffer for the bytes.
  virtual Result<CloudReply> download(CloudRequest request, const std::string& itemId, const std::string& path,
                                      DataTransferDelegate* dtd, OpDelegate* opDelegate) const = 0;
  // Replaces the file with `existingId`, unless that is empty.
  virtual Result<Item> createFile(ByteView contents, const Folder& folder, const std::string& name,
                                  const std::string& existingId, DataTransferDelegate* dtd,
                                  OpDelegate* opDelegate) const = 0;
  // Also succeeds when the folder exists already.
  virtual Result<Item> createFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const = 0;
  virtual Result<> remove(const ItemIdCache::ItemId& item, const std::string& path, OpDelegate* opDelegate) const = 0;
  virtual Result<uint64_t> freeBytes(const std::string& path) const = 0;
};

// The files of an IdDriveService, by path. Their ids are in the location's cache. When an id is out of date, because
// somebody else has removed, moved or replaced the item, its folder is listed anew.
class IdDrive final : public ItemFS {
 public:
  // Uses the cache that belongs to the location. A location that isn't saved yet gets an empty one of its own.
  static Result<std::unique_ptr<IdDrive>> open(std::unique_ptr<IdDriveService> service, CloudClock& clock,
                                               ItemIdCacheFactory& caches, std::optional<int64_t> storageLocationDbId,
                                               OpeningTime openingTime);

  std::string errorDomain() const override { return std::string(service_->traits().itemFSErrorDomain); }
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                             OpDelegate* opDelegate) override;
  Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                     DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>&,
                            OpDelegate* opDelegate) override {
    return remove(path, false, opDelegate);
  }
  Result<> removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) override {
    return remove(path, true, opDelegate);
  }
  Result<uint64_t> freeBytesAtPath(const std::string& path) override { return service_->freeBytes(path); }
  Result<> clearItemIdCache() override { return cache_->forgetListings("/"); }
  Result<> forgetListings(const std::string& directory) override;
  Result<bool> oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) override;

 private:
  IdDrive(std::unique_ptr<IdDriveService> service, CloudClock& clock, std::shared_ptr<ItemIdCache> cache,
          OpeningTime opened)
      : service_(std::move(service)), clock_(clock), cache_(std::move(cache)), opened_(opened) {}
  std::unexpected<Error> failure(std::string text, int64_t code = -1) const {
    return fail(service_->traits().errorDomain, code, std::move(text));
  }

  Result<ItemIdCache::ItemId> itemIdForPath(const std::string& path, OpDelegate* opDelegate);
  Result<ItemsByName> list(const std::string& path, OpDelegate* opDelegate);
  // Adds items that were made here lately and that a late listing lacks.
  Result<> complete(ItemIdCache::Listing& listing, const std::string& path, OpDelegate* opDelegate);
  // When cached listings say that a path is missing, somebody else may have made it since: the listing is forgotten.
  Result<> doubtAbsence(const std::string& path);
  // Called when the service no longer knows the id of a path. Forgets the listing with that id.
  Result<> lookAgain(const std::string& path, const std::string& itemId);
  Result<std::string> makeFolder(const std::string& path, OpDelegate* opDelegate);
  Result<CloudReply> read(const CloudRequest& request, const std::string& path, bool refresh, DataTransferDelegate* dtd,
                          OpDelegate* opDelegate);
  Result<> remove(const std::string& path, bool mayBeDirectory, OpDelegate* opDelegate);
  Result<Item> store(ByteView contents, const std::string& path, DataTransferDelegate* dtd, OpDelegate* opDelegate);

  const std::unique_ptr<IdDriveService> service_;
  CloudClock& clock_;
  const std::shared_ptr<ItemIdCache> cache_;
  const OpeningTime opened_;
};

}  // namespace kiv
