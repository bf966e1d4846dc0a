#pragma once

#include "storage/ItemFS.h"
#include "storage/msgraph/MSGraphLogin.h"

namespace kiv {

// The files of one OneDrive or SharePoint account, as Microsoft Graph offers them: by their paths. Any number of
// threads.
class MSGraph final : public ItemFS {
 public:
  MSGraph(CloudServices& services, const StorageLocationOptions& options, bool isSharePoint,
          std::shared_ptr<MSGraphLogin> login);

  // What the service tells of the account, of its drive and of all drives.
  Result<Json> about(OpDelegate* opDelegate) const { return get("/me/", opDelegate); }
  Result<Json> drive(OpDelegate* opDelegate) const { return get(prefix_ + "/drive", opDelegate); }
  Result<Json> drives(OpDelegate* opDelegate) const { return get(prefix_ + "/drives", opDelegate); }

  std::string errorDomain() const override { return std::string(kMSGraphErrorDomain); }
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                             OpDelegate* opDelegate) override;
  Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                     DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  // A buffer that is shorter than the range is filled with the range's beginning.
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                            OpDelegate* opDelegate) override;
  Result<> removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<uint64_t> freeBytesAtPath(const std::string& path) override;
  Result<bool> oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) override;

 private:
  Result<Json> get(std::string_view path, OpDelegate* opDelegate) const;
  // Graph's path of an item, or of something that belongs to it: "children", "content" ...
  std::string itemPath(const std::string& path, std::string_view action = "") const;
  Result<CloudReply> download(CloudRequest request, const std::string& path, OpDelegate* opDelegate) const;

  // Uploads until the file is there as it should be, through as many upload sessions as that takes.
  Result<Item> store(ByteView contents, const std::string& path, CloudTransfer& transfer, OpDelegate* opDelegate) const;
  // Most accounts make missing folders during an upload. This is for those that don't.
  Result<> makeFolder(const std::string& path, OpDelegate* opDelegate) const;
  Result<Item> storeOnce(ByteView contents, const std::string& path, CloudTransfer& transfer,
                         OpDelegate* opDelegate) const;
  // Returns the last reply of an upload session.
  Result<CloudReply> sendPieces(ByteView contents, const std::string& path, const std::string& uploadURL,
                                CloudTransfer& transfer, OpDelegate* opDelegate) const;
  Result<uint64_t> nextExpectedOffset(uint64_t length, const std::string& path, const std::string& uploadURL,
                                      OpDelegate* opDelegate) const;

  CloudClock& clock_;
  const std::string prefix_;  // of Graph's paths to the drive
  const CloudClient client_;
  const CloudClient links_;  // for links from Graph that carry their own permission
};

}  // namespace kiv
