#include "storage/shares/UNCItemFS.h"

#include <fmt/format.h>

#include "core/base/Text.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

UNCItemFS::UNCItemFS(std::shared_ptr<UNCVolume> volume, std::string_view folder, std::string tempRelativePath)
    : volume_(std::move(volume)),
      folder_(folder.empty() ? "" : stringByAppendingPathComponent(volume_->mountPoint(), folder)),
      tempRelativePath_(std::move(tempRelativePath)) {}

Result<std::string> UNCItemFS::localPath(const std::string& path) const {
  const std::string& uncPath = volume_->uncPath();
  if (!isAtOrBelow(path, uncPath))
    return fail(errorDomain(), -1, fmt::format("unexpected path requested for UNC volume {}: {}", uncPath, path));
  const std::string relativePath = path.substr(uncPath.size());
  TRY(StorageLocationFS::checkRelativePath(relativePath));
  return stringByAppendingPathComponent(volume_->mountPoint(), relativePath);
}

// Each mount needs a new LocalItemFS, because that remembers the device to which it writes.
Result<std::shared_ptr<LocalItemFS>> UNCItemFS::mountedFiles() {
  const uint64_t generation = volume_->mountGeneration();
  {
    const std::lock_guard lock(mutex_);
    if (files_ && mountGeneration_ == generation) return files_;
  }
  auto files = std::make_shared<LocalItemFS>(volume_->mountPoint(), folder_, tempRelativePath_);
  TRY(volume_->checkMounted());  // without the share, `files` has remembered the local disk
  const std::lock_guard lock(mutex_);
  mountGeneration_ = generation;
  return files_ = std::move(files);
}

template <class Operation, class... Args>
auto UNCItemFS::perform(const std::string& path, Operation operation, const Args&... args)
    -> std::invoke_result_t<Operation&, LocalItemFS&, const std::string&, const Args&...> {
  using Answer = std::invoke_result_t<Operation&, LocalItemFS&, const std::string&, const Args&...>;
  const std::string local = TRY(localPath(path));
  auto answer = volume_->perform([&]() -> Answer {
    const auto files = TRY(mountedFiles());
    return std::invoke(operation, *files, local, args...);
  });
  if (!answer && answer.error().isNotFound()) return fail(UNCVolume::errorDomain, code::kNotFound, path + " not found");
  return answer;
}

// --- Objects ---

Result<ItemsByName> UNCItemFS::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                      OpDelegate* opDelegate) {
  return perform(path, &LocalItemFS::itemsByNameInDirectory, includeDeletedItems, opDelegate);
}

Result<Item> UNCItemFS::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  return perform(path, &LocalItemFS::itemAtPath, opDelegate);
}

Result<Bytes> UNCItemFS::contentsOfFileAtPath(const std::string& path, bool refreshItemIdCacheIfNotFound,
                                              DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return perform(path, &LocalItemFS::contentsOfFileAtPath, refreshItemIdCacheIfNotFound, dtd, opDelegate);
}

Result<uint64_t> UNCItemFS::readContentsOfRange(std::optional<ByteRange> range, const std::string& path,
                                                ByteSpan buffer, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return perform(path, [&](LocalItemFS& files, const std::string& local) {
    return files.readContentsOfRange(range, local, buffer, dtd, opDelegate);
  });
}

Result<Item> UNCItemFS::createFile(ByteView contents, const std::string& path,
                                   const std::optional<std::string>& storageClass, std::optional<Date> lockUntil,
                                   DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return perform(path, [&](LocalItemFS& files, const std::string& local) {
    return files.createFile(contents, local, storageClass, lockUntil, dtd, opDelegate);
  });
}

Result<> UNCItemFS::removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                                     OpDelegate* opDelegate) {
  return perform(path, &LocalItemFS::removeFileAtPath, versionIds, opDelegate);
}

Result<> UNCItemFS::removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) {
  return perform(path, &LocalItemFS::removeDirectoryAtPath, opDelegate);
}

Result<uint64_t> UNCItemFS::freeBytesAtPath(const std::string& path) {
  return perform(path, &LocalItemFS::freeBytesAtPath);
}

// --- A user's own files ---

Result<std::vector<std::string>> UNCItemFS::itemNamesInDirectory(const std::string& path) {
  return perform(path, &LocalItemFS::itemNamesInDirectory);
}

Result<FileStatus> UNCItemFS::lstatPath(const std::string& path) {
  return perform(path, &LocalItemFS::lstatPath);
}

Result<std::optional<std::string>> UNCItemFS::aclTextForPath(const std::string& path) {
  return perform(path, &LocalItemFS::aclTextForPath);
}

Result<XattrSet> UNCItemFS::xattrSetForPath(const std::string& path) {
  return perform(path, &LocalItemFS::xattrSetForPath);
}

Result<std::string> UNCItemFS::readlinkAtPath(const std::string& path) {
  return perform(path, &LocalItemFS::readlinkAtPath);
}

Result<std::unique_ptr<InputStream>> UNCItemFS::openPath(const std::string& path) {
  return perform(path, &LocalItemFS::openPath);
}

}  // namespace kiv
