#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "model/StorageLocation.h"
#include "storage/ItemFSRegistry.h"

namespace kiv {

// The only way to a storage location: joins the location's own path and relative paths, and hands the work to the
// provider's ItemFS, which says what the operations promise. A relative path has no "." or ".." component.
//
// Made for one job; never changes afterwards, and any thread may use it. Opening one may talk to the network and look
// up volumes: not on the main queue.
class StorageLocationFS final {
 public:
  static constexpr std::string_view errorDomain = "StorageLocationFSErrorDomain";

  // Opening may complete the location and save it. A provider that this program lacks gives an object whose every
  // operation fails.
  static Result<StorageLocationFS> open(StorageLocation& location, const StorageServices& services,
                                        OpDelegate* opDelegate, const StorageLocationOptions& options = {});
  // Opens a location that isn't saved yet, with the secrets in the request.
  static Result<StorageLocationFS> open(ItemFSRequest& request);
  // Works with an item file system that is open already.
  explicit StorageLocationFS(OpenedItemFS opened, const Provider& provider = {}, int64_t storageLocationId = 0,
                             std::string description = {});

  const Provider& provider() const { return provider_; }
  int64_t storageLocationId() const { return storageLocationId_; }
  const std::string& description() const { return description_; }
  const std::optional<std::string>& password() const { return password_; }
  const std::string& pathPrefix() const { return opened_.pathPrefix; }
  bool usesTempFiles() const { return opened_.usesTempFiles; }
  bool cachesPacksLocally() const { return opened_.cachesPacksLocally; }

  Result<ItemsByName> itemsByNameInDirectoryWithRelativePath(const std::string& relativePath, OpDelegate* opDelegate,
                                                             bool includeDeletedItems = false) const;
  // Gives no items for a directory that is missing.
  Result<ItemsByName> itemsByNameIfPresent(const std::string& relativePath, OpDelegate* opDelegate) const;
  Result<Item> itemAtRelativePath(const std::string& relativePath, OpDelegate* opDelegate) const;
  Result<bool> itemExistsAtRelativePath(const std::string& relativePath, OpDelegate* opDelegate) const;
  Result<Bytes> contentsOfFileAtRelativePath(const std::string& relativePath, DataTransferDelegate* dtd,
                                             OpDelegate* opDelegate, bool refreshItemIdCacheIfNotFound = true) const;
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& relativePath, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* opDelegate) const;
  // Whether the error comes from a failed read by one of the two functions above, but not from a missing file (-2).
  // Then nothing is lost: the file may be readable later.
  static bool couldNotRead(const Error& error);
  // Refuses (-47) contents that begin with 100 zero bytes, or consist of zeros only: no object does, so the memory is
  // corrupt.
  Result<Item> createFile(ByteView contents, const std::string& relativePath,
                          const std::optional<std::string>& storageClass, std::optional<Date> lockUntil,
                          DataTransferDelegate* dtd, OpDelegate* opDelegate) const;
  // What is gone already counts as removed. "glacier:VAULT:ARCHIVE" names an archive of a vault.
  Result<> removeFileAtRelativePath(const std::string& relativePath, const std::optional<std::string>& versionIds,
                                    OpDelegate* opDelegate) const;
  Result<> removeDirectoryAtRelativePath(const std::string& relativePath, OpDelegate* opDelegate) const;
  // Removes a directory with all in it. `removeFile` is called for each file, by several threads.
  using RemoveFile = std::function<Result<>(const std::string& relativePath, const Item& item)>;
  Result<> removeDirectoryTree(const std::string& relativePath, const RemoveFile& removeFile,
                               OpDelegate* opDelegate) const;
  Result<uint64_t> freeBytesAtRelativePath(const std::string& relativePath) const;
  Result<> clearItemIdCache() const;
  Result<> forgetListingsAtRelativePath(const std::string& relativePath) const;

  Result<Bytes> contentsOfFileAtRelativePathWithGeneration(const std::string& relativePath,
                                                           const std::string& generation, DataTransferDelegate* dtd,
                                                           OpDelegate* opDelegate) const;
  Result<> rewriteFileAtRelativePath(const std::string& relativePath, const std::string& fromGeneration,
                                     std::optional<Date> lockUntil, OpDelegate* opDelegate) const;
  Result<> recoverDeletedFileAtRelativePath(const std::string& relativePath, const std::string& versionIds,
                                            OpDelegate* opDelegate) const;
  Result<> lockFileAtRelativePath(const std::string& relativePath, Date until, OpDelegate* opDelegate) const;
  Result<bool> isObjectLockEnabled() const;

  // Takes the provider's own path, not a relative one.
  Result<bool> oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) const;

  // Refuses a path that could lead out of the directory it is joined to.
  static Result<> checkRelativePath(const std::string& relativePath);

 private:
  Result<std::string> fullPath(const std::string& relativePath) const;
  Result<> checkAvailable() const;
  Result<> removeArchive(const std::string& relativePath, OpDelegate* opDelegate) const;

  OpenedItemFS opened_;
  Provider provider_;
  int64_t storageLocationId_;
  std::string description_;
  std::optional<std::string> password_;
};

}  // namespace kiv
