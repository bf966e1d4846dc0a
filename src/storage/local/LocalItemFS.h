#pragma once

#include <sys/types.h>

#include <mutex>
#include <optional>
#include <string>
#include <unordered_set>

#include "core/io/Descriptor.h"
#include "platform/FileStatus.h"
#include "platform/MountTable.h"
#include "storage/ItemFS.h"

namespace kiv {

Item itemWithStatus(std::string name, const FileStatus& status);

// Files and folders of this computer, by absolute path. Reads a user's own files as they are. With a mount point and a
// temporary directory, it also keeps the objects of a storage location in a folder.
//
// A new object is written in the temporary directory, made durable and moved into place. An unmounted disk leaves an
// empty directory in its place: nothing may be written there, and an object that is missing there may still be on the
// disk. Both cases fail with code::kNotMounted, also when somebody has moved the folder away.
//
// Other users may be able to write in the folder, too. So links in it are not followed, only regular files are read,
// and directories that root makes directly in it are for root only.
class LocalItemFS final : public ItemFS {
 public:
  static constexpr std::string_view kErrorDomain = "LocalItemFSErrorDomain";

  LocalItemFS() = default;  // can't write
  // The folder is that of the location, with the temporary directory in it.
  LocalItemFS(std::string mountPoint, std::string_view folder, std::string_view tempRelativePath);

  std::string errorDomain() const override { return std::string(kErrorDomain); }

  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                             OpDelegate* opDelegate) override;
  Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) override;
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                     DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  // Refuses (-139) contents that are longer than 128 bytes and all zeros: no object is, so the memory is corrupt.
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* opDelegate) override;
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                            OpDelegate* opDelegate) override;
  Result<> removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) override;  // only an empty one
  Result<uint64_t> freeBytesAtPath(const std::string& path) override;

  Result<std::vector<std::string>> itemNamesInDirectory(const std::string& path) override;
  Result<FileStatus> lstatPath(const std::string& path) override;
  Result<std::optional<std::string>> aclTextForPath(const std::string& path) override;
  Result<XattrSet> xattrSetForPath(const std::string& path) override;
  Result<std::string> readlinkAtPath(const std::string& path) override;
  Result<std::unique_ptr<InputStream>> openPath(const std::string& path) override;

 private:
  // How system calls name an item, so that they follow no link on the way to it.
  struct Place {
    Descriptor directory{};  // the directory at which the path begins, if any
    std::string path;
    int flags = 0;  // for open()
  };

  // Identifies a mounted file system. Two disks may have had the same device number one after the other, but not the
  // same id.
  struct FileSystem {
    dev_t device = 0;
    unsigned long id = 0;
    bool operator==(const FileSystem&) const = default;
  };
  static std::optional<FileSystem> fileSystemOf(const std::string& directory);  // nothing when there is none
  Result<> checkMounted() const;
  Result<> checkDisk() const;  // also asks the disk itself, which may wake it
  Result<Place> placeOf(const std::string& item) const;
  Result<Descriptor> open(const std::string& path, int flags) const;
  Result<Descriptor> openForReading(const std::string& path) const;  // a missing file is -2
  Result<> writeAndMove(ByteView contents, const std::string& path);
  Result<> makeDirectory(const std::string& path);
  Result<> remove(const std::string& path, int (*call)(const char*)) const;

  const std::string mountPoint_, folder_, tempDir_;
  const std::optional<FileSystem> volume_, folderVolume_;  // of the mount point and the folder, when this was made
  const std::unique_ptr<const MountedFileSystem> disk_;

  std::mutex mutex_;                             // guards directories_, and is held while directories are made
  std::unordered_set<std::string> directories_;  // known to exist, so that not every write looks again
};

}  // namespace kiv
