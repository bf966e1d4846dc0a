#include "kivagent/restore/RestorePass.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <utility>

#include "core/base/ThreadIfAllowed.h"
#include "core/base/WithinMemory.h"
#include "core/base/ZoLog.h"
#include "kivagent/restore/RestoreItemWorker.h"
#include "kivagent/restore/TreeRestoreItem.h"

namespace kiv {

constexpr size_t kThreadCount = 5;

static std::string replacing(std::string text, const std::string& part, const std::string& by) {
  if (part.empty()) return text;
  for (size_t at = 0; (at = text.find(part, at)) != text.npos; at += by.size()) text.replace(at, part.size(), by);
  return text;
}

void Restore::log(const std::string& line) {
  job.log.writeLine(replacing(line, mountedPath, givenPath));
}

void Restore::errorOccurred(const Error& error, const std::string& path) {
  if (error.code() == code::kStopped) {
    constexpr const char* kText = "Abort requested";
    if (!job.stopRequested() || loggedAbort.exchange(true)) return;
    if (manner.countsStop) return job.recordError(Error(RestorePass::errorDomain, code::kStopped, kText), kText);
    return job.log.writeLine(kText);
  }
  if (error.isErrorWithDomain(kPosixErrorDomain, posix::kENOSPC)) diskWasFull = true;
  const std::string given = replacing(path, mountedPath, givenPath);
  const Error told = error.errorWithModifiedDescription(replacing(error.description(), mountedPath, givenPath));
  const std::string line = fmt::format("Error: {}{}{}", given, given.empty() ? "" : ": ", told.description());
  given.empty() ? job.recordError(told, line)
                : job.recordError(told.with("RestorePath", given), line, {.localPath = given});
}

void Restore::metadataFailed(const Error& error, const std::string& path) {
  if (!error.isErrorWithDomain(kPosixErrorDomain, posix::kENOTSUP)) return errorOccurred(error, path);
  log(fmt::format("Error: {}: {}", path, error.description()));
}

void Restore::ownerNotFound(const std::string& owner) {
  const std::lock_guard lock(unknownMutex);
  if (unknownOwners.insert(owner).second)
    log(fmt::format("There is no {} here, so its files go to whoever has the old number. Make it, or wait for the "
                    "directory service, and restore again, overwriting what is there.",
                    owner));
}

void Restore::willWriteIn(int directory) {
  struct stat status;
  if (::fstat(directory, &status) != 0) return;
  const std::lock_guard lock(volumesMutex);
  Descriptor& volume = volumes[status.st_dev];
  if (!volume) volume = Descriptor(::fcntl(directory, F_DUPFD_CLOEXEC, 0));
}

Result<> Restore::syncToDisk() {
  for (const auto& [device, directory] : std::exchange(volumes, {}))
    if (::syncfs(directory.get()) != 0) return fail(posixError(errno, "failed to write restored files"));
  return {};
}

RestorePass::RestorePass(Restore& restore, bool requestsArchivedObjects)
    : Stoppable(errorDomain),
      restore(restore),
      requestsArchivedObjects(requestsArchivedObjects),
      stack(kThreadCount),
      userStop_(restore.job.stopToken(), [this] { requestStop(); }) {}

void RestorePass::run(std::vector<NodeRestoreItem> selectedItems) {
  for (const NodeRestoreItem& item : selectedItems) restore.willWriteIn(item.directory->descriptor());
  remainingDirectories_ = static_cast<size_t>(std::ranges::count(selectedItems, 0u, &NodeRestoreItem::index));
  stack.push(std::move(selectedItems));
  const auto work = [this](size_t id) {
    const auto worked = withinMemory([&] { RestoreItemWorker(*this, id).run(); });
    if (worked) return;
    restore.errorOccurred(worked.error());
    restore.job.requestStop(worked.error().description());
  };
  std::vector<std::jthread> workers;
  for (size_t id = 1; id < kThreadCount; ++id) workers.push_back(threadIfAllowed([&, id] { work(id); }));
  work(0);
  workers.clear();
  RestoreItemWorker last(*this, 0);
  for (const auto& [file, node] : std::exchange(restore.flagsToSet, {}))
    if (const Descriptor item = file.open()) last.applyFlags({node, item.get(), file.path, true});
}

void RestorePass::selectedDirectoryDidFinish() {
  if (--remainingDirectories_ == 0) stack.finish();
}

bool RestorePass::stopForRequests() {
  if (restore.requestedArchivedObjects) return false;
  if (!stoppedForRequests_.exchange(true))
    LOG_INFO("found an unexpected Glacier object; requesting all objects be made downloadable");
  requestStop();
  return true;
}

}  // namespace kiv
