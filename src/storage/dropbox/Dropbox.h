#pragma once

#include "storage/ItemFS.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// One Dropbox account, opened with an access token. Dropbox knows files by their paths, so nothing has to be remembered
// of its listings.
class Dropbox final : public ItemFS {
 public:
  static constexpr std::string_view kErrorDomain = "DropboxErrorDomain";

  Dropbox(CloudServices& services, const StorageLocationOptions& options, const std::string& accessToken);

  Result<std::optional<std::string>> accountEmailAddress(OpDelegate* opDelegate) const;

  std::string errorDomain() const override { return std::string(kErrorDomain); }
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
  // Calls a function of the API. Without arguments, no body is sent.
  Result<Json> call(std::string_view function, const Json& arguments, OpDelegate* opDelegate) const;
  Result<CloudReply> download(CloudRequest request, const std::string& path, DataTransferDelegate* dtd,
                              OpDelegate* opDelegate) const;

  const CloudClient client_;
};

}  // namespace kiv
