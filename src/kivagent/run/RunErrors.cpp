#include "kivagent/run/RunErrors.h"

#include "core/base/ZoLog.h"

namespace kiv {

RunErrors::RunErrors(const BackupPlan& plan, const StorageLocation& storageLocation, KivServerDelegate& delegate,
                     ActivityErrorStore& store, const std::string& activityUUID, RunControl& control,
                     RunProgress& progress, ActivityLogger& log)
    : ignoresDatalessFiles_(plan.datalessFilesOption == 1),
      storageLocation_(storageLocation),
      delegate_(delegate),
      control_(control),
      progress_(progress),
      log_(log),
      recorder_(store, activityUUID) {}

void RunErrors::errorOccurred(const Error& error, ErrorSubject subject) {
  handle(error, {.subject = subject}, nullptr, {}, false);
}

void RunErrors::errorOccurred(const Error& error, BackupRunnerFolder& folder) {
  handle(error, {.subject = ErrorSubject::content}, &folder, {}, false);
}

void RunErrors::errorOccurred(const Error& error, BackupRunnerFolder& folder, const std::string& relativePath,
                              const Result<FileStatus>& status, ErrorSubject subject) {
  const bool hasVanished = relativePath != "/" && !status && status.error().isNotFound();
  if (hasVanished)
    if (const auto mounted = folder.checkMounted(folder.source().statusOf("/")); !mounted)
      return handle(mounted.error(), {.subject = subject}, &folder, {}, false);
  handle(error, {.subject = subject, .itemHasVanished = hasVanished}, &folder, relativePath,
         status && status->isDirectory());
}

void RunErrors::handle(const Error& error, ErrorContext context, BackupRunnerFolder* folder,
                       const std::optional<std::string>& relativePath, bool pathIsDirectory) {
  context.ignoresDatalessFiles = ignoresDatalessFiles_;
  context.isPremiumStorage = storageLocation_.provider().isPremium;
  const ErrorTreatment treatment = treatmentOfError(error, context);
  std::optional<std::string> localPath;
  if (relativePath) localPath = folder->realLocalPath(*relativePath);

  if (treatment.removedFromSubscription) delegate_.kivServerComputerRemovedFromSubscription(storageLocation_);
  if (treatment.indexIsCorrupt) indexIsCorrupt_ = true;
  if (treatment.stopReason) control_.stop(*treatment.stopReason);

  switch (treatment.kind) {
    case ErrorTreatment::drop:
      LOG_WARN("not reporting {}: {}", localPath.value_or("error"), error);
      break;
    case ErrorTreatment::skippedDataless:
      ++progress_.datalessFilesSkipped;
      break;
    case ErrorTreatment::stopped:
      if (!loggedAbort_.exchange(true)) log_.writeLine(control_.stopReason().value_or(error.description()));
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
      ActivityError item{.localPath = localPath, .relativePath = relativePath, .pathIsDirectory = pathIsDirectory};
      if (folder) {
        item.backupFolderUUID = folder->uuid();
        item.volumeName = folder->volumeName();
      }
      recorder_.recordError(treatment.error, std::move(item));
      [[fallthrough]];
    }
    case ErrorTreatment::log:
      log_.writeLine(localPath ? fmt::format("Error: {}: {}", *localPath, treatment.error.description())
                               : fmt::format("Error: {}", treatment.error.description()));
      if (error.isErrorWithDomain(kPosixErrorDomain, posix::kEDEADLK) && !wroteDatalessHint_.exchange(true))
        log_.writeLine(
            "To stop the \"Cloud file contents not present on disk\" error from being reported, please edit your "
            "backup plan, click on the Options tab, and change the dataless-files behavior to ignore or materialize");
  }
  if (treatment.line) log_.writeLine(*treatment.line);
}

}  // namespace kiv
