#pragma once

#include <memory>

#include "storage/b2/B2.h"
#include "storage/listing/ItemDB.h"

namespace kiv {

// Buckets at B2 as directories. Listing one takes many requests, so each directory is listed once; from then on our own
// changes keep the cache right, until it is cleared. After a failed change, which may have been made all the same, the
// directory is listed anew.
class B2ItemFS final : public ItemFS {
 public:
  // Without a cache, for a location that isn't saved yet, the service is always asked.
  B2ItemFS(CloudServices& services, const StorageLocationOptions& options, const std::string& keyId,
           const std::string& applicationKey, std::shared_ptr<ItemDB> cache)
      : b2_(services, options, keyId, applicationKey), opened_(options.openingTime), cache_(std::move(cache)) {}

  std::string errorDomain() const override { return "B2ItemFSErrorDomain"; }
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                             OpDelegate* opDelegate) override;
  Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                     DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                            OpDelegate* opDelegate) override;
  // Directories vanish with their last file.
  Result<> removeDirectoryAtPath(const std::string&, OpDelegate*) override { return {}; }
  Result<> clearItemIdCache() override { return cache_ ? cache_->removeAllRows() : Result<>(); }
  Result<> forgetListings(const std::string& directory) override {
    return cache_ ? cache_->removeListings(directory) : Result<>();
  }

 private:
  Result<ItemsByName> items(const std::string& directory, OpDelegate* opDelegate);
  Result<> remember(Item item, std::string path);
  Result<> forgetListingsAbove(const std::string& path);

  B2 b2_;
  const OpeningTime opened_;
  const std::shared_ptr<ItemDB> cache_;
};

}  // namespace kiv
