#pragma once

#include "storage/ItemFS.h"
#include "storage/cloud/CloudClient.h"
#include "storage/googlecloud/ServiceAccount.h"

namespace kiv {

// One login at Google Cloud Storage. Paths begin with the number of a project and the name of a bucket:
// "/123/backups/folder/object". There are no folders, only names with slashes in them.
//
// A bucket may keep the old generations of its objects, and may lock them until a date.
class GoogleCloudStorage final : public ItemFS {
 public:
  static constexpr std::string_view kErrorDomain = "GoogleCloudStorageErrorDomain";

  // If the bucket is versioned, listings say which generations there are.
  GoogleCloudStorage(CloudServices& services, const StorageLocationOptions& options, const std::string& refreshToken,
                     bool bucketIsVersioned = false);
  GoogleCloudStorage(CloudServices& services, const StorageLocationOptions& options, const ServiceAccount& account,
                     bool bucketIsVersioned = false);

  // --- Buckets ---

  // An array with the service's description of each bucket: "name", "storageClass" ...
  Result<Json> bucketsWithProjectNumber(const std::string& projectNumber, OpDelegate* opDelegate) const;
  // Succeeds also when the project has the bucket already.
  Result<> createBucket(const std::string& name, const std::string& projectNumber, const std::string& storageClass,
                        const std::string& location, OpDelegate* opDelegate) const;
  // Whether the bucket keeps generations and can lock them.
  Result<bool> isObjectRetentionEnabledForBucket(const std::string& bucket, OpDelegate* opDelegate) const;

  // An entity is "user-" and an e-mail address, or "allAuthenticatedUsers".
  Result<> insertBucketAccessControl(const std::string& entity, const std::string& role,
                                     const std::string& bucket) const;
  Result<> deleteBucketAccessControl(const std::string& entity, const std::string& bucket) const;
  Result<Json> bucketAccessControls(const std::string& bucket) const;
  Result<> insertDefaultObjectAccessControl(const std::string& entity, const std::string& role,
                                            const std::string& bucket) const;

  // --- Objects ---

  Result<Json> metadataOfObjectAtPath(const std::string& path, OpDelegate* opDelegate) const;
  Result<std::string> ownerEntityForObjectAtPath(const std::string& path, OpDelegate* opDelegate) const;

  std::string errorDomain() const override { return "GoogleCloudStorageItemFSErrorDomain"; }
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
  // Without version ids, removes all generations.
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                            OpDelegate* opDelegate) override;
  Result<> removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<Bytes> contentsOfFileAtPathWithGeneration(const std::string& path, const std::string& generation,
                                                   DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<> rewriteFileAtPath(const std::string& path, const std::string& fromGeneration, std::optional<Date> lockUntil,
                             OpDelegate* opDelegate) override;
  Result<> recoverDeletedFileAtPath(const std::string& path, const std::string& versionIds,
                                    OpDelegate* opDelegate) override;
  Result<bool> isObjectLockEnabledForPath(const std::string& path) override;
  Result<> lockFileAtPath(const std::string& path, Date until, OpDelegate* opDelegate) override;
  Result<bool> oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) override;

 private:
  GoogleCloudStorage(CloudClient client, bool bucketIsVersioned)
      : client_(std::move(client)), bucketIsVersioned_(bucketIsVersioned) {}

  // The body is sent as JSON, if there is one. `what` is named in the error when the resource is missing.
  Result<CloudReply> call(std::string method, const std::string& resource, const std::string& what,
                          OpDelegate* opDelegate, const Json& body = {}) const;
  // Reads the object's bytes, or the range that is set in the request.
  Result<CloudReply> download(CloudRequest request, const std::string& path, const std::string& generation,
                              OpDelegate* opDelegate) const;
  // Lists a directory. With a prefix, only names that begin with it; with generations, also deleted objects.
  Result<ItemsByName> list(const std::string& path, const std::string& prefix, bool withGenerations,
                           OpDelegate* opDelegate) const;
  Result<> removeGenerations(const std::string& path, const std::vector<std::string>& generations,
                             OpDelegate* opDelegate) const;

  const CloudClient client_;
  const bool bucketIsVersioned_;
};

}  // namespace kiv
