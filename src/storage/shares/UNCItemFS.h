#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "storage/local/LocalItemFS.h"
#include "storage/shares/UNCVolume.h"

namespace kiv {

// Files and folders on a network share, by UNC path: "//server/share/folder/file". While the share is mounted, they are
// files like others. When the connection is lost, this class mounts the share again.
class UNCItemFS final : public ItemFS {
 public:
  // Holds the share. The path of the location's folder begins at the share's root; without a folder, nothing can be
  // written.
  explicit UNCItemFS(std::shared_ptr<UNCVolume> volume, std::string_view folder = {},
                     std::string tempRelativePath = {});

  std::string errorDomain() const override { return "UNCItemFSErrorDomain"; }

  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                             OpDelegate* opDelegate) override;
  Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                     DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                            OpDelegate* opDelegate) override;
  Result<> removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<uint64_t> freeBytesAtPath(const std::string& path) override;

  Result<std::vector<std::string>> itemNamesInDirectory(const std::string& path) override;
  Result<FileStatus> lstatPath(const std::string& path) override;
  Result<std::optional<std::string>> aclTextForPath(const std::string& path) override;
  Result<XattrSet> xattrSetForPath(const std::string& path) override;
  Result<std::string> readlinkAtPath(const std::string& path) override;
  Result<std::unique_ptr<InputStream>> openPath(const std::string& path) override;

 private:
  // Runs an operation (LocalItemFS&, local path, args...) -> Result<T> on the mounted share.
  template <class Operation, class... Args>
  auto perform(const std::string& path, Operation operation, const Args&... args)
      -> std::invoke_result_t<Operation&, LocalItemFS&, const std::string&, const Args&...>;
  Result<std::string> localPath(const std::string& path) const;
  Result<std::shared_ptr<LocalItemFS>> mountedFiles();

  const std::shared_ptr<UNCVolume> volume_;
  const std::string folder_, tempRelativePath_;

  std::mutex mutex_;  // guards the files of the mount that was seen last
  std::shared_ptr<LocalItemFS> files_;
  uint64_t mountGeneration_ = 0;
};

}  // namespace kiv
