#pragma once

#include <optional>
#include <string>

#include "storage/ItemFS.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// The maker's own storage service. It manages the buckets; a path is "/BUCKET/name/with/slashes", and there are no
// directories. All requests go to one address, and a header says what they want. Any number of threads.
class KivPremiumStorage final : public ItemFS {
 public:
  static constexpr std::string_view kErrorDomain = "KivPremiumStorageErrorDomain";
  static constexpr std::string_view kRequestErrorDomain = "VEZRequestErrorDomain";  // what the service refused

  // The login. The service wants both parts with each request.
  struct Account {
    std::string gcsCreds;        // the password of the storage location
    std::string computerSerial;  // see ComputerIdentity
  };

  // `url` is that of the account's region.
  KivPremiumStorage(CloudServices& services, const StorageLocationOptions& options, Account account, std::string url);

  static Result<std::string> urlForRegionName(const std::string& regionName, const ServiceSettings& settings);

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
  // Directories vanish with their last file.
  Result<> removeDirectoryAtPath(const std::string&, OpDelegate*) override { return {}; }
  // Whether this computer still belongs to the subscription. False only when the service says so.
  Result<bool> oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) override;

 private:
  // `more` has the command's arguments besides the path.
  Result<CloudReply> call(const char* command, const std::string& path, OpDelegate* opDelegate, Json more = {}) const;

  const ServiceSettings& settings_;
  const Account account_;
  const std::string url_;
  const CloudClient client_;
};

}  // namespace kiv
