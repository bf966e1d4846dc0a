/*
 * Shows S3Service as a file system with paths such as "/bucket/folder/file". Most calls go
 * straight to the service; what is added here deals with versions: listings that hide removed
 * files, removals that bring no older version to light, and recovery. Its own fields are const.
 */
#pragma once

#include "storage/ItemFS.h"
#include "storage/s3/S3Service.h"

namespace kiv {

// Objects in the buckets of S3 and of compatible services. The directory "/" contains the buckets.
class S3ItemFS final : public ItemFS {
 public:
  S3ItemFS(S3Service service, bool bucketIsVersioned)
      : service_(std::move(service)), bucketIsVersioned_(bucketIsVersioned) {}

  std::string errorDomain() const override { return "S3ItemFSErrorDomain"; }

  // In a versioned bucket, leaving out removed files may take two listings: the second, made only
  // if directories were found, tells which of them still hold a present file.
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                             OpDelegate* opDelegate) override;
  Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) override;
  // The flag is ignored, as objects are read by their path.
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                     DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  // Without ids, a versioned bucket keeps the data, so that its owner can still recover the file.
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                            OpDelegate* opDelegate) override;
  Result<> removeDirectoryAtPath(const std::string&, OpDelegate*) override { return {}; }  // goes with its last object

  // Takes the ids as a listing with deleted items gives them. Fails with "not found" if the file
  // isn't there afterwards.
  Result<> recoverDeletedFileAtPath(const std::string& path, const std::string& versionIds,
                                    OpDelegate* opDelegate) override;
  Result<bool> isObjectLockEnabledForPath(const std::string& path) override;
  Result<> lockFileAtPath(const std::string& path, Date until, OpDelegate* opDelegate) override;

 private:
  // Only "not found" counts as absent. Other errors are returned, so that a failed request isn't
  // taken for a missing file.
  Result<bool> isThere(const std::string& path, OpDelegate* opDelegate) const;

  const S3Service service_;
  // Only chooses how itemsByNameInDirectory() lists when deleted items aren't wanted.
  const bool bucketIsVersioned_;
};

}  // namespace kiv
