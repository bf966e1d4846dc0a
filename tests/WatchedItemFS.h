#pragma once

#include <functional>
#include <memory>

#include "storage/ItemFS.h"

namespace kiv {

// Calls a test at every change to a storage location, on the thread that makes it: just before a file is stored, just
// after, and when one has been removed. These are the moments at which an interruption could do harm.
class WatchedItemFS : public ItemFS {
 public:
  WatchedItemFS(std::unique_ptr<ItemFS> itemFS, std::function<void()> moment)
      : fs_(std::move(itemFS)), moment_(std::move(moment)) {}

  std::string errorDomain() const override { return fs_->errorDomain(); }
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, bool deleted, OpDelegate* op) override {
    return fs_->itemsByNameInDirectory(path, deleted, op);
  }
  Result<Item> itemAtPath(const std::string& path, OpDelegate* op) override { return fs_->itemAtPath(path, op); }
  Result<Bytes> contentsOfFileAtPath(const std::string& path, bool refresh, DataTransferDelegate* dtd,
                                     OpDelegate* op) override {
    return fs_->contentsOfFileAtPath(path, refresh, dtd, op);
  }
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                       DataTransferDelegate* dtd, OpDelegate* op) override {
    return fs_->readContentsOfRange(range, path, buffer, dtd, op);
  }
  Result<Item> createFile(ByteView contents, const std::string& path, const std::optional<std::string>& storageClass,
                          std::optional<Date> lockUntil, DataTransferDelegate* dtd, OpDelegate* op) override {
    moment_();
    auto item = fs_->createFile(contents, path, storageClass, lockUntil, dtd, op);
    moment_();
    return item;
  }
  Result<> removeFileAtPath(const std::string& path, const std::optional<std::string>& versions,
                            OpDelegate* op) override {
    auto removed = fs_->removeFileAtPath(path, versions, op);
    if (removed) moment_();
    return removed;
  }
  Result<> removeDirectoryAtPath(const std::string& path, OpDelegate* op) override {
    return fs_->removeDirectoryAtPath(path, op);
  }
  Result<uint64_t> freeBytesAtPath(const std::string& path) override { return fs_->freeBytesAtPath(path); }

 private:
  const std::unique_ptr<ItemFS> fs_;
  const std::function<void()> moment_;
};

}  // namespace kiv
