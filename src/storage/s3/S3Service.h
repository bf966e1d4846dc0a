#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "model/StorageLocation.h"
#include "storage/ItemFS.h"
#include "storage/cloud/CloudClient.h"
#include "storage/s3/LifecycleConfiguration.h"
#include "storage/s3/SignatureV4.h"

namespace pugi {
class xml_node;
}  // namespace pugi

namespace kiv {

// One account at a service that speaks S3, in that service's own terms: buckets, keys and versions. Paths are
// "/bucket/key". Any number of threads.
class S3Service final {
 public:
  static constexpr std::string_view errorDomain = "S3ServiceErrorDomain";
  static constexpr const char* kRegion = "Region";  // in errors: the one that should have been asked

  // The location says where the service is; its user name is the key's id.
  S3Service(const StorageLocation& location, const std::string& secretAccessKey, CloudServices& services,
            const StorageLocationOptions& options);

  // --- Objects ---

  // Lists one level. A missing directory has no items; a missing bucket is -2.
  Result<ItemsByName> itemsInDirectory(const std::string& path, OpDelegate* opDelegate) const;
  // Lists one level with all versions of each file, also of removed ones, and with directories that have nothing else.
  Result<ItemsByName> itemsWithVersionsInDirectory(const std::string& path, OpDelegate* opDelegate) const;
  // Without an id, the newest version.
  Result<Item> itemAtPath(const std::string& path, const std::string& versionId, OpDelegate* opDelegate) const;
  Result<Bytes> contentsOfObjectAtPath(const std::string& path, DataTransferDelegate* dtd,
                                       OpDelegate* opDelegate) const;
  Result<uint64_t> readObjectAtPath(const std::string& path, std::optional<ByteRange> range, ByteSpan into,
                                    DataTransferDelegate* dtd, OpDelegate* opDelegate) const;
  Result<Item> putObject(ByteView contents, const std::string& path, const std::string& storageClass,
                         std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* opDelegate) const;
  // Without an id, versioned buckets only hide the object. A missing object is no error.
  Result<> deleteObjectAtPath(const std::string& path, const std::string& versionId, OpDelegate* opDelegate) const;
  Result<> lockObjectAtPath(const std::string& path, Date until, OpDelegate* opDelegate) const;
  // Asks for a readable copy of an archived object, for some days. It is no error if the object isn't archived, or if
  // its copy is on the way.
  enum class RetrievalTier { bulk, standard, expedited };
  Result<> requestObjectAtPath(const std::string& path, RetrievalTier tier, int days, OpDelegate* opDelegate) const;

  // --- Buckets ---

  Result<std::vector<std::string>> bucketNames(OpDelegate* opDelegate) const;
  Result<std::string> regionOfBucket(const std::string& bucket, OpDelegate* opDelegate) const;
  Result<> createBucket(const std::string& bucket, OpDelegate* opDelegate) const;
  Result<bool> isVersioningEnabledForBucket(const std::string& bucket, OpDelegate* opDelegate) const;
  Result<bool> isObjectLockEnabledForBucket(const std::string& bucket, OpDelegate* opDelegate) const;

  Result<LifecycleConfiguration> lifecycleOfBucket(const std::string& bucket, OpDelegate* opDelegate) const;
  Result<> setLifecycle(const LifecycleConfiguration& configuration, const std::string& bucket,
                        OpDelegate* opDelegate) const;

  static std::string bucketOfPath(std::string_view path);  // empty if there is none

 private:
  using Query = std::map<std::string, std::string>;

  CloudRequest request(std::string method, std::string_view path, const Query& query = {}) const;
  Result<CloudReply> send(CloudRequest request, OpDelegate* opDelegate, DataTransferDelegate* dtd = nullptr) const;
  Result<CloudReply> sendDocument(CloudRequest request, std::string_view document, OpDelegate* opDelegate) const;
  // Visits every file or version of one directory level, and gives the directories.
  Result<ItemsByName> list(const std::string& path, Query query,
                           const std::function<void(const pugi::xml_node&, const std::string& name)>& visit,
                           OpDelegate* opDelegate) const;

  std::string url_;      // of the service
  bool isBucketInHost_;  // Tencent and Alibaba refuse to be asked for "host/bucket/key"
  std::string regionName_;
  CloudClient client_;
};

}  // namespace kiv
