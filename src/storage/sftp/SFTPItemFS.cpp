#include "storage/sftp/SFTPItemFS.h"

#include <thread>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"

namespace kiv {

namespace {

const std::string kAsidePrefix = ".kivold-";
// Pauses between attempts, in units of the first pause, which is a second.
constexpr int kLongestPause = 60, kAllPauses = 600, kAllPausesIfAwaited = 10;

std::string asidePath(const std::string& path) {
  return stringByAppendingPathComponent(stringByDeletingLastPathComponent(path),
                                        fmt::format("{}{}", kAsidePrefix, lastPathComponent(path)));
}

// A file of another size is removed: nobody must take it for the object.
Result<> checkSizeOrRemove(SFTPServerImpl& server, const std::string& path, uint64_t size, std::string_view step) {
  const auto item = server.itemAtPath(path);
  if (!item && !item.error().isNotFound()) return fail(item.error());
  if (!item || item->isDirectory)
    return fail(SFTPItemFS::kErrorDomain, -1, fmt::format("{} missing or not a file after {}", path, step));
  if (item->fileSize == size) return {};
  if (const auto removed = server.removeFileAtPath(path); !removed.has_value()) LOG_ERROR("{}", removed.error());
  return fail(SFTPItemFS::kErrorDomain, -1,
              fmt::format("wrote {} bytes to {} but size on server is {}", size, path, item->fileSize));
}

}  // namespace

template <class Step>
std::invoke_result_t<Step, SFTPServerImpl&> SFTPItemFS::perform(std::string_view name, const std::string& path,
                                                                OpDelegate* opDelegate, Step step) {
  TRY(shouldContinue(opDelegate));
  const auto longestWait = pause_ * (isAwaited(opDelegate) ? kAllPausesIfAwaited : kAllPauses);
  auto waited = std::chrono::milliseconds(0);
  for (auto pause = pause_;; pause = std::min(2 * pause, kLongestPause * pause_)) {
    const auto once = [&]() -> std::invoke_result_t<Step, SFTPServerImpl&> {
      auto server = TRY(servers_.acquireSFTPServer(login_, opDelegate));
      auto result = step(*server);
      if (result || !result.error().isTransientError()) servers_.releaseSFTPServer(std::move(server));
      return result;
    };
    auto result = once();
    if (result) return result;
    waited += pause;
    if (!opDelegate || waited > longestWait || !result.error().isTransientError()) {
      LOG_DEBUG("{}({}) not retrying: {}", name, path, result.error());
      return result;
    }
    LOG_DEBUG("{}({}) retrying in {} ms: {}", name, path, pause.count(), result.error());
    using Clock = std::chrono::steady_clock;
    TRY(opDelegate->opShouldContinue());
    for (const auto end = Clock::now() + pause; Clock::now() < end; TRY(opDelegate->opShouldContinue()))
      std::this_thread::sleep_until(std::min(end, Clock::now() + std::chrono::milliseconds(500)));
  }
}

// For steps that fail when the object is missing: it may have been moved aside, and is put back then.
template <class Step>
std::invoke_result_t<Step, SFTPServerImpl&> SFTPItemFS::lookUp(std::string_view name, const std::string& path,
                                                               OpDelegate* opDelegate, Step step) {
  return perform(name, path, opDelegate, [&](SFTPServerImpl& server) -> std::invoke_result_t<Step, SFTPServerImpl&> {
    auto result = step(server);
    if (result) wasFound(path);
    if (result || !result.error().isNotFound()) return result;
    TRY(checkDirectory(server));
    const std::lock_guard lock(placing(path));
    if (server.renameItemAtPath(asidePath(path), path)) LOG_INFO("put back {}, whose replacement was cut off", path);
    return step(server);
  });
}

Result<ItemsByName> SFTPItemFS::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                       OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  auto items = TRY(perform("itemsByName", path, opDelegate, [&](SFTPServerImpl& server) -> Result<ItemsByName> {
    auto listed = TRY(server.itemsByNameInDirectory(path));
    if (listed.empty()) TRY(checkDirectory(server));
    return listed;
  }));
  if (!items.empty()) wasFound(path);
  // Files that were moved aside are listed under their own names.
  for (auto aside = items.upper_bound(kAsidePrefix); aside != items.end() && aside->first.starts_with(kAsidePrefix);) {
    Item item = std::move(aside->second);
    aside = items.erase(aside);
    item.name.erase(0, kAsidePrefix.size());
    items.try_emplace(item.name, item);
  }
  return items;
}

Result<Item> SFTPItemFS::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  return lookUp("itemAtPath", path, opDelegate, [&](SFTPServerImpl& server) { return server.itemAtPath(path); });
}

Result<Bytes> SFTPItemFS::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate*,
                                               OpDelegate* opDelegate) {
  return lookUp("contentsOfFile", path, opDelegate,
                [&](SFTPServerImpl& server) { return server.contentsOfFileAtPath(path); });
}

Result<uint64_t> SFTPItemFS::readContentsOfRange(std::optional<ByteRange> range, const std::string& path,
                                                 ByteSpan buffer, DataTransferDelegate*, OpDelegate* opDelegate) {
  return lookUp("contentsOfRange", path, opDelegate,
                [&](SFTPServerImpl& server) { return server.readContentsOfRange(range, path, buffer); });
}

Result<Item> SFTPItemFS::createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                                    std::optional<Date>, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  bool isRepeated = false;
  const auto stored = perform("createFile", path, opDelegate, [&](SFTPServerImpl& server) {
    if (std::exchange(isRepeated, true) && dtd) dtd->dataTransferDidRestart();
    return store(server, contents, path, dtd);
  });
  if (dtd) dtd->dataTransferDidCompleteWithError(stored ? nullptr : &stored.error());
  TRY(stored);
  return Item{.name = lastPathComponent(path), .fileSize = contents.size(), .fileLastModified = now()};
}

Result<> SFTPItemFS::store(SFTPServerImpl& server, ByteView contents, const std::string& path,
                           DataTransferDelegate* dtd) {
  const std::string temporary = stringByAppendingPathComponent(tempDirectory_, stringWithRandomUUID());
  const auto storeThrough = [&]() -> Result<> {
    auto written = server.createFile(contents, temporary, dtd, syncs_);
    if (!written && written.error().isErrorWithDomain(SFTPServerImpl::errorDomain, LIBSSH2_FX_NO_SUCH_FILE)) {
      TRY(makeDirectory(server, tempDirectory_));
      written = server.createFile(contents, temporary, dtd, syncs_);
    }
    // Some servers end the connection when they are asked to sync. If this server has synced a file before, the line
    // broke.
    if (server.hasEndedAtSync() && !hasWritten_) syncs_ = false;
    TRY(written);
    hasWritten_ = true;
    TRY(checkSizeOrRemove(server, temporary, contents.size(), "creation"));
    const std::lock_guard lock(placing(path));
    TRY(moveIntoPlace(server, temporary, path));
    TRY(checkSizeOrRemove(server, path, contents.size(), "rename"));
    wasFound(path);
    return {};
  };
  auto stored = storeThrough();
  // When the line is broken, the temporary file stays, and the next run removes it.
  if (!stored && !stored.error().isTransientError()) (void)server.removeFileAtPath(temporary);
  return stored;
}

void SFTPItemFS::wasFound(const std::string& path) {
  if (isAtOrBelow(path, directory_)) hadDirectory_ = true;
}

// To be asked before anything counts as missing. While the whole folder is missing, the objects may still exist:
// somebody has moved the folder, or the server has not mounted its disk.
Result<> SFTPItemFS::checkDirectory(SFTPServerImpl& server) const {
  if (!hadDirectory_) return {};
  const auto found = server.itemAtPath(directory_);
  if (found) return {};
  if (!found.error().isNotFound()) return fail(found.error());
  return fail(kErrorDomain, code::kNotMounted,
              fmt::format("the folder {} is missing: its disk is not mounted, or somebody has moved it", directory_));
}

// A directory that was moved away must not be made anew: the new one would lack all older objects.
Result<> SFTPItemFS::makeDirectory(SFTPServerImpl& server, const std::string& path) {
  TRY(checkDirectory(server));
  return server.createDirectory(path);
}

Result<> SFTPItemFS::moveIntoPlace(SFTPServerImpl& server, const std::string& temporary, const std::string& path) {
  auto moved = server.renameItemAtPath(temporary, path);
  if (moved || moved.error().isTransientError()) return moved;

  const auto existing = server.itemAtPath(path);
  if (!existing && !existing.error().isNotFound()) return fail(existing.error());
  if (!existing) {
    TRY(makeDirectory(server, stringByDeletingLastPathComponent(path)));
    return server.renameItemAtPath(temporary, path);
  }
  if (existing->isDirectory) return fail(kErrorDomain, -1, path + " already exists and is a directory");

  const std::string aside = asidePath(path);
  if (!server.renameItemAtPath(path, aside)) {
    TRY(server.removeFileAtPath(aside));  // left by a replacement that was cut off, before the file was written again
    TRY(server.renameItemAtPath(path, aside));
  }
  moved = server.renameItemAtPath(temporary, path);
  if (!moved && server.renameItemAtPath(aside, path)) return moved;
  // Another job, or another computer, has found the file missing and put the old one back.
  if (!moved) return moveIntoPlace(server, temporary, path);
  if (const auto removed = server.removeFileAtPath(aside); !removed.has_value()) LOG_ERROR("{}", removed.error());
  return {};
}

Result<> SFTPItemFS::removeFileAtPath(const std::string& path, const std::optional<std::string>&,
                                      OpDelegate* opDelegate) {
  return perform("removeFileAtPath", path, opDelegate, [&](SFTPServerImpl& server) -> Result<> {
    TRY(server.removeFileAtPath(asidePath(path)));  // a file that was moved aside would be put back
    if (!TRY(server.removeFileAtPath(path))) TRY(checkDirectory(server));
    return {};
  });
}

Result<> SFTPItemFS::removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) {
  return perform("removeDirectoryAtPath", path, opDelegate, [&](SFTPServerImpl& server) -> Result<> {
    if (!TRY(server.removeDirectoryAtPath(path)) && path != directory_) TRY(checkDirectory(server));
    return {};
  });
}

Result<uint64_t> SFTPItemFS::freeBytesAtPath(const std::string& path) {
  return perform("freeBytes", path, nullptr, [&](SFTPServerImpl& server) { return server.freeBytesAtPath(path); });
}

}  // namespace kiv
