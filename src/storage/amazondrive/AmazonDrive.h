/*
 * Declares the drive as a service that works on node ids, so that IdDrive can offer it as a file
 * system with paths. An object comes only from open(), because it needs a client and a complete
 * endpoint. Both stay fixed afterwards, and the operations are const.
 */
#pragma once

#include "storage/cloud/IdDrive.h"

namespace kiv {

// One Amazon Drive account. The service tells which servers have the account's data.
class AmazonDrive final : public IdDriveService {
 public:
  static constexpr std::string_view kErrorDomain = "AmazonDriveErrorDomain";

  // Empty strings count as missing when a saved endpoint is read.
  struct Endpoint {
    std::string metadataURL, contentURL;  // with a slash at the end
    std::string rootFolderId;
  };

  // Asks the service for the account's endpoint, only once for each saved location.
  static Result<std::unique_ptr<AmazonDrive>> open(CloudServices& services, const StorageLocationOptions& options,
                                                   const std::string& refreshToken,
                                                   std::optional<int64_t> storageLocationDbId, OpDelegate* opDelegate);
  // Works without an open drive. The inner optional is empty if the profile has no email.
  static Result<std::optional<std::string>> accountEmailAddress(CloudServices& services,
                                                                const StorageLocationOptions& options,
                                                                const std::string& refreshToken);

  const Traits& traits() const override;
  // Answers for "/" only.
  std::optional<std::string> fixedId(const std::string& path) const override;
  Result<Listing> itemsInFolder(const Folder& folder, OpDelegate* opDelegate) const override;
  Result<Item> itemInFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const override;
  Result<CloudReply> download(CloudRequest request, const std::string& itemId, const std::string& path,
                              DataTransferDelegate* dtd, OpDelegate* opDelegate) const override;
  // An empty existingId asks for a new file, yet a file that already has the name is overwritten.
  Result<Item> createFile(ByteView contents, const Folder& folder, const std::string& name,
                          const std::string& existingId, DataTransferDelegate* dtd,
                          OpDelegate* opDelegate) const override;
  Result<Item> createFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const override;
  // Moves to the trash; an item already there is no error.
  Result<> remove(const ItemIdCache::ItemId& item, const std::string& path, OpDelegate* opDelegate) const override;
  Result<uint64_t> freeBytes(const std::string& path) const override;

 private:
  AmazonDrive(CloudServices& services, CloudClient client, Endpoint endpoint)
      : services_(services), client_(std::move(client)), endpoint_(std::move(endpoint)) {}
  // Repeats childrenOnce while the listing expires. An empty name lists the whole folder.
  Result<ItemsByName> children(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const;
  Result<ItemsByName> childrenOnce(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const;

  // A reference, so the services must outlive the drive.
  CloudServices& services_;
  const CloudClient client_;
  const Endpoint endpoint_;
};

}  // namespace kiv
