#include "kivagent/run/RunErrors.h"

#include <algorithm>

#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "kivagent/run/RunLasts.h"
#include "platform/MountTable.h"

namespace kiv {
namespace {

// Less than what clients wait for a server that is away.
constexpr std::chrono::minutes kLongestShortCut{4};

// Whether a file system of another user's program is mounted at the path, which may even keep root from looking at it.
bool isClosedMount(const std::string& path, const Result<FileStatus>& status) {
  if (status || !status.error().isErrorWithDomain(kPosixErrorDomain, posix::kEACCES)) return false;
  const auto mounts = readMountTable().value_or(std::vector<MountedFileSystem>());
  return std::ranges::any_of(
      mounts, [&](const auto& mounted) { return mounted.mountPoint == path && mounted.type.starts_with("fuse"); });
}

}  // namespace

RunErrors::RunErrors(Run& run) : run_(run), recorder_(run.environment.activityErrors, run.request.activity.uuid) {}

void RunErrors::errorOccurred(const Error& error, ErrorSubject subject) {
  handle(error, {.subject = subject}, nullptr, {}, false);
}

void RunErrors::errorOccurred(const Error& error, BackupRunnerFolder& folder) {
  handle(error, {.subject = ErrorSubject::content}, &folder, {}, false);
}

void RunErrors::errorOccurred(const Error& error, BackupRunnerFolder& folder, const std::string& relativePath,
                              const Result<FileStatus>& status, ErrorSubject subject) {
  const bool hasVanished = relativePath != "/" && !status && status.error().isNotFound();
  if (hasVanished) {
    if (const auto mounted = folder.checkMounted(folder.source().statusOf("/")); !mounted)
      return handle(mounted.error(), {.subject = subject}, &folder, {}, false);
    ++run_.progress.itemsVanished;
  }
  handle(error,
         {.subject = subject,
          .itemHasVanished = hasVanished,
          .itemHasTextName = isUTF8(relativePath),
          .itemIsClosedMount = isClosedMount(folder.realLocalPath(relativePath), status)},
         &folder, relativePath, status && status->isDirectory());
}

std::optional<RunErrors::Obstacle> RunErrors::obstacle() const {
  const std::lock_guard lock(mutex_);
  return obstacle_;
}

void RunErrors::handle(const Error& error, ErrorContext context, BackupRunnerFolder* folder,
                       const std::optional<std::string>& relativePath, bool pathIsDirectory) {
  context.ignoresDatalessFiles = run_.request.plan.datalessFilesOption == BackupPlan::kIgnoreDatalessFiles;
  context.isPremiumStorage = run_.request.storageLocation.provider().isPremium;
  context.runIsStopping = run_.control.stopRequested();
  // Where a thin line is often cut, a long upload may fail although the server is hardly ever away. That costs the run
  // one file, but not an hour.
  const bool isShortCut = relativePath && !pathIsDirectory &&
                          std::chrono::steady_clock::now() - run_.progress.lastUpload.load() < kLongestShortCut;
  context.backupIsDue = isServerAway(error) && !isShortCut && isDue(run_);
  const ErrorTreatment treatment = treatmentOfError(error, context);
  std::optional<std::string> localPath;
  if (relativePath) localPath = folder->realLocalPath(*relativePath);

  if (treatment.removedFromSubscription)
    run_.environment.delegate.kivServerComputerRemovedFromSubscription(run_.request.storageLocation);
  if (treatment.indexIsCorrupt) indexIsCorrupt_ = true;
  if (treatment.stopReason)
    run_.control.giveUp(*treatment.stopReason,
                        treatment.maySucceedLater ? RunControl::Cause::passing : RunControl::Cause::lasting);

  switch (treatment.kind) {
    case ErrorTreatment::drop:
      LOG_WARN("not reporting {}: {}", localPath.value_or("error"), error);
      break;
    case ErrorTreatment::skippedDataless:
      ++run_.progress.datalessFilesSkipped;
      break;
    case ErrorTreatment::stopped:
      if (!loggedAbort_.exchange(true)) run_.log.writeLine(run_.control.stopReason().value_or(error.description()));
      break;
    case ErrorTreatment::keep: {
      const int64_t severity =
          ActivityErrorClassifier::severityForErrorDomain(treatment.error.domain(), treatment.error.code(), !folder);
      if (folder)
        folder->addBackupRecordError({.pathIsDirectory = pathIsDirectory,
                                      .errorMessage = treatment.error.description(),
                                      .localPath = localPath,
                                      .severity = severity,
                                      .errorDomain = treatment.error.domain(),
                                      .errorCode = treatment.error.code()});
      ++count_;
      if (treatment.holdsUpRemoval) {
        const std::lock_guard lock(mutex_);
        if (!obstacle_) obstacle_ = {localPath, treatment.error.description()};
      }
      ActivityError item{.localPath = localPath, .relativePath = relativePath, .pathIsDirectory = pathIsDirectory};
      if (folder) {
        item.backupFolderUUID = folder->uuid();
        item.volumeName = folder->volumeName();
      }
      recorder_.recordError(treatment.error, std::move(item));
      [[fallthrough]];
    }
    case ErrorTreatment::log:
      run_.log.writeLine(localPath ? fmt::format("Error: {}: {}", *localPath, treatment.error.description())
                                   : fmt::format("Error: {}", treatment.error.description()));
      if (error.isErrorWithDomain(kPosixErrorDomain, posix::kEDEADLK) && !wroteDatalessHint_.exchange(true))
        run_.log.writeLine(
            "To stop the \"Cloud file contents not present on disk\" error from being reported, please set the backup "
            "plan's \"datalessFilesOption\" to 1, which ignores such files");
  }
  if (treatment.line) run_.log.writeLine(*treatment.line);
}

}  // namespace kiv
