#pragma once

#include "storage/cloud/IdDrive.h"

namespace kiv {

// One pCloud account, opened with an access token. The user says which host has the account. A file that is replaced
// gets a new id.
class PCloud final : public IdDriveService {
 public:
  static constexpr std::string_view kErrorDomain = "PCloudErrorDomain";
  static constexpr std::string_view kRequestErrorDomain = "PCloudRequestErrorDomain";  // the service's own numbers

  PCloud(CloudServices& services, const StorageLocationOptions& options, const std::string& accessToken,
         std::string hostname);

  Result<std::optional<std::string>> accountEmailAddress(OpDelegate* opDelegate) const;

  const Traits& traits() const override;
  std::optional<std::string> fixedId(const std::string& path) const override;
  Result<Listing> itemsInFolder(const Folder& folder, OpDelegate* opDelegate) const override;
  Result<Item> itemInFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const override;
  Result<CloudReply> download(CloudRequest request, const std::string& itemId, const std::string& path,
                              DataTransferDelegate* dtd, OpDelegate* opDelegate) const override;
  Result<Item> createFile(ByteView contents, const Folder& folder, const std::string& name,
                          const std::string& existingId, DataTransferDelegate* dtd,
                          OpDelegate* opDelegate) const override;
  Result<Item> createFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const override;
  Result<> remove(const ItemIdCache::ItemId& item, const std::string& path, OpDelegate* opDelegate) const override;
  Result<uint64_t> freeBytes(const std::string& path) const override;

 private:
  // Lists a folder together with temporary files that interrupted uploads have left.
  Result<std::vector<Item>> contentsOfFolder(const std::string& id, OpDelegate* opDelegate) const;
  Result<Json> call(const std::string& method, const std::string& function, OpDelegate* opDelegate, ByteView body = {},
                    DataTransferDelegate* dtd = nullptr) const;
  // Uploads a file, and compares the contents that have arrived.
  Result<Item> upload(ByteView contents, const std::string& sha1, const Folder& folder, const std::string& name,
                      const std::string& path, DataTransferDelegate* dtd, OpDelegate* opDelegate) const;

  const std::string hostname_;
  const CloudClient client_;
};

}  // namespace kiv
