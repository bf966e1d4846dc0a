#pragma once

#include "storage/kivpremium/KivPremiumStorage.h"

namespace kiv {

// A location at the maker's storage service, which holds no state: any number of threads.
class KivPremiumItemFS final : public ItemFS {
 public:
  KivPremiumItemFS(CloudServices& services, const StorageLocationOptions& options, KivPremiumStorage::Account account,
                   std::string url)
      : settings_(services.settings), account_(account), storage_(services, options, account, std::move(url)) {}

  std::string errorDomain() const override { return "KivPremiumItemFSErrorDomain"; }
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                             OpDelegate* opDelegate) override;
  Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                     DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  // Refuses a range that is longer than the buffer.
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                            OpDelegate* opDelegate) override;
  // They go with their last file.
  Result<> removeDirectoryAtPath(const std::string&, OpDelegate*) override { return {}; }
  // Whether this computer still belongs to the subscription. False only when the service says so.
  Result<bool> oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) override;

 private:
  const ServiceSettings& settings_;
  const KivPremiumStorage::Account account_;
  const KivPremiumStorage storage_;
};

}  // namespace kiv
