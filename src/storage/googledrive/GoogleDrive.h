#pragma once

#include <vector>

#include "storage/cloud/IdDrive.h"

namespace kiv {

// The Drive of one Google account. Paths begin with the drive: "/me" is the account's own drive, "/ID" a shared one.
// Only this program can see what is in "/me/appDataFolder".
//
// A folder may hold several items of one name. They come from requests that were repeated because a reply was lost, and
// from two computers that make the same folder. Below the location's own folder they are merged whenever they are seen.
class GoogleDrive final : public IdDriveService {
 public:
  static constexpr std::string_view kErrorDomain = "GoogleDriveErrorDomain";

  struct Account {
    std::string emailAddress;  // may be empty
    std::string refreshToken;
    std::string oauthClientName;  // the program that the user permitted; may be empty
  };
  // Without a root path, items of one name are never merged.
  GoogleDrive(CloudServices& services, const StorageLocationOptions& options, const Account& account,
              std::string rootPath = "");

  Result<Json> sharedDrives(OpDelegate* opDelegate) const;  // as the service describes them
  Result<> moveItemIdToTrash(const std::string& itemId, const std::string& path, OpDelegate* opDelegate) const;

  const Traits& traits() const override;
  std::optional<std::string> fixedId(const std::string& path) const override;
  Result<bool> hasItem(const std::string& itemId, const std::string& path, OpDelegate* opDelegate) const override;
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
  Result<CloudReply> call(std::string method, const std::string& function, const std::string& path,
                          OpDelegate* opDelegate, const Json& body = {}) const;
  Result<CloudReply> uploadInPieces(ByteView contents, CloudRequest start, DataTransferDelegate* dtd,
                                    OpDelegate* opDelegate) const;
  Result<std::vector<Item>> children(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const;
  // Chooses the item that stands for the name from now on. The others go when nobody can be using them any more.
  Result<Item> merge(const std::vector<Item>& twins, const std::string& path, Listing& listing,
                     OpDelegate* opDelegate) const;
  // Returns the number of moved items.
  Result<size_t> moveItems(const std::string& fromId, const std::string& toId, const std::string& path,
                           OpDelegate* opDelegate) const;
  // The item to use after one was made, perhaps twice because the request was repeated.
  Item keepOnlyOne(Item made, const Folder& folder, OpDelegate* opDelegate) const;

  const CloudClient client_;
  const std::string rootPath_;
};

}  // namespace kiv
