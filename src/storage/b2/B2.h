#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "storage/ItemFS.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// What one application key opens at Backblaze B2. Paths begin with the bucket's name; below it there are no
// directories, only files with slashes in their names. Any number of threads.
class B2 final {
 public:
  static constexpr std::string_view kErrorDomain = "B2ErrorDomain";

  B2(CloudServices& services, const StorageLocationOptions& options, const std::string& keyId,
     const std::string& applicationKey);

  // The buckets as the service describes them: "bucketId", "bucketName" ... A key that is limited to some buckets gives
  // only their ids and names.
  Result<std::vector<Json>> buckets(OpDelegate* opDelegate);
  // Succeeds also when the account has the bucket already.
  Result<> createBucket(const std::string& name, bool keepOnlyLastVersion, OpDelegate* opDelegate);

  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, OpDelegate* opDelegate);
  Result<Bytes> contentsOfFileAtPath(const std::string& path, OpDelegate* opDelegate);
  // A buffer that is shorter than the range is filled with the range's beginning.
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       OpDelegate* opDelegate);
  Result<Item> createFile(ByteView contents, const std::string& path, DataTransferDelegate* dtd,
                          OpDelegate* opDelegate);
  // Removes all versions of the file: without the newest, the service would show the one before.
  Result<> removeFileAtPath(const std::string& path, OpDelegate* opDelegate);

 private:
  struct UploadURL {  // for one upload at a time
    std::string url;
    std::string token;
  };

  // Gives the token that all requests but uploads carry, with the details "accountId", "apiUrl", "downloadUrl" and
  // "buckets": the buckets that the key is limited to.
  Result<AccessToken> account(OpDelegate* opDelegate);
  Result<AccessToken> authoriseAccount(OpDelegate* opDelegate);
  Result<std::string> bucketId(const std::string& name, OpDelegate* opDelegate);
  // Calls a function of the API. Without arguments it is a GET.
  Result<Json> call(std::string_view function, const Json& arguments, OpDelegate* opDelegate);
  Result<CloudReply> download(CloudRequest request, const std::string& path, OpDelegate* opDelegate);
  std::optional<UploadURL> takeIdleUploadURL(const std::string& bucketId);
  Result<UploadURL> newUploadURL(const std::string& bucketId, OpDelegate* opDelegate);

  CloudServices& services_;
  const StorageLocationOptions options_;
  const std::string login_;  // "keyId:applicationKey"
  const CloudClient client_;

  std::mutex mutex_;                                              // guards all below
  std::map<std::string, std::string> bucketIds_;                  // by name
  std::map<std::string, std::vector<UploadURL>> idleUploadURLs_;  // by the bucket's id
};

}  // namespace kiv
