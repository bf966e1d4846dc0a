#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <mutex>
#include <string>

#include "core/base/Text.h"
#include "storage/ItemFS.h"
#include "storage/sftp/SFTPServerFactory.h"

namespace kiv {

// Objects on an SFTP server, by absolute path. Each operation has a connection of its own, and while the op delegate
// agrees it is tried again when the line fails, for up to ten minutes.
//
// A new object is written in the temporary directory and moved into place. On most servers, a move can't replace a
// file. Then the old file is first moved aside, within its directory, and removed last. If that is interrupted, whoever
// finds the object missing next puts the old file back.
class SFTPItemFS final : public ItemFS {
 public:
  static constexpr std::string_view kErrorDomain = "SFTPItemFSErrorDomain";

  SFTPItemFS(SFTPServerFactory& servers, SFTPLogin login, std::string tempDirectory,
             std::chrono::milliseconds retryPause = std::chrono::seconds(1))
      : servers_(servers), login_(std::move(login)), tempDirectory_(std::move(tempDirectory)), pause_(retryPause) {}

  std::string errorDomain() const override { return std::string(kErrorDomain); }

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
  Result<> removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) override;  // an empty one
  Result<uint64_t> freeBytesAtPath(const std::string& path) override;

 private:
  template <class Step>
  std::invoke_result_t<Step, SFTPServerImpl&> perform(std::string_view name, const std::string& path,
                                                      OpDelegate* opDelegate, Step step);
  template <class Step>
  std::invoke_result_t<Step, SFTPServerImpl&> lookUp(std::string_view name, const std::string& path,
                                                     OpDelegate* opDelegate, Step step);
  Result<> store(SFTPServerImpl& server, ByteView contents, const std::string& path, DataTransferDelegate* dtd);
  void wasFound(const std::string& path);
  Result<> checkDirectory(SFTPServerImpl& server) const;
  Result<> makeDirectory(SFTPServerImpl& server, const std::string& path);
  Result<> moveIntoPlace(SFTPServerImpl& server, const std::string& temporary, const std::string& path);
  std::mutex& placing(const std::string& path) { return placing_[std::hash<std::string>()(path) % placing_.size()]; }

  SFTPServerFactory& servers_;
  const SFTPLogin login_;
  const std::string tempDirectory_;
  const std::string directory_ = stringByDeletingLastPathComponent(tempDirectory_);  // where all is written
  std::atomic<bool> hadDirectory_ = false;
  std::atomic<bool> syncs_ = true, hasWritten_ = false;
  const std::chrono::milliseconds pause_;
  // A file's mutex is held while the file is put in its place, so that others find the old one or the new one.
  std::array<std::mutex, 64> placing_;
};

}  // namespace kiv
