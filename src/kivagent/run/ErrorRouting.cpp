#include "kivagent/run/ErrorRouting.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include "core/base/Settings.h"
#include "core/http/HTTPTransactionImpl.h"
#include "core/sqlite/Database.h"
#include "kivagent/run/RunControl.h"
#include "kivagent/source/APFSSnapshot.h"
#include "storage/StorageLocationFS.h"

namespace kiv {
namespace {

std::string internalErrorText() {
  std::string text = "An internal error occurred.";
  if (!settings::kSupportAddress.empty())
    text += fmt::format(" Please email {} for assistance.", settings::kSupportAddress);
  return text;
}

// Why the run can't go on after this error; nothing when it can.
std::optional<std::string> stopReason(const Error& error, ErrorSubject subject) {
  if (error.text("AmazonCode") == "RequestTimeTooSkewed")
    return "Your computer's clock is out of sync with our server. Please set your computer's clock to the correct "
           "time.";
  if (error.code() == code::kConnectionLost) return error.description();
  if (error.code() == code::kNotMounted) return "Volume not mounted";
  if (error.domain() == APFSSnapshot::errorDomain) return error.description();
  if (error.domain() == kSQLiteErrorDomain && subject != ErrorSubject::agent)
    return "Database error: " + error.description();
  if (error.code() == code::kInternalError) return internalErrorText();
  // Premium storage has two error domains.
  if (error.isErrorWithDomain("VEZRequestErrorDomain", 500) || error.isErrorWithDomain("KPSRequestErrorDomain", 500) ||
      error.isErrorWithDomain(StorageLocationFS::errorDomain, code::kDamaged))
    return error.description();
  return std::nullopt;
}

}  // namespace

bool isServerAway(const Error& error) {
  if (error.domain() == kURLErrorDomain)
    return error.code() == url::kHostNotFound || error.code() == url::kCannotConnect || error.code() == url::kOffline ||
           error.code() == url::kConnectionLost || error.integer(HTTPTransactionImpl::kWasNotSent);
  // Of SFTP servers. No file that is backed up fails with the first one.
  return error.isErrorWithDomain(kPosixErrorDomain, posix::kEADDRNOTAVAIL) ||
         error.isErrorWithDomain("SFTPServerErrorDomain", sftp::kServerUnavailable);
}

ErrorTreatment treatmentOfError(const Error& error, const ErrorContext& context) {
  using Kind = ErrorTreatment::Kind;
  if (context.isPremiumStorage && error.isErrorWithDomain("GoogleJWTErrorDomain", 400) &&
      error.description() == "Invalid grant: account not found") {
    const std::string text = "This computer was deleted from the Kiv Premium subscription.";
    return {.error = Error(RunControl::errorDomain, -1, text), .stopReason = text, .removedFromSubscription = true};
  }
  if (context.runIsStopping) {
    if (error.isErrorWithDomain(kURLErrorDomain, url::kCancelled)) return {.kind = Kind::drop, .error = error};
    if (error.code() == code::kStopped || error.domain() == APFSSnapshot::errorDomain)
      return {.kind = Kind::stopped, .error = error};
  }

  ErrorTreatment treatment{
      .error = error,
      .stopReason = stopReason(error, context.subject),
      .maySucceedLater =
          error.code() == code::kNotMounted || error.code() == code::kConnectionLost || isServerAway(error),
      .holdsUpRemoval = context.itemHasTextName && !context.itemIsClosedMount && context.subject != ErrorSubject::plan};
  // An index that can't be written is built anew, too.
  if (context.subject != ErrorSubject::agent)
    treatment.indexIsCorrupt = isDamage(error) || error.isErrorWithDomain(kSQLiteErrorDomain, SQLITE_READONLY);
  // Nobody starts a backup again that isn't due. It goes on, and lacks only what could not be stored meanwhile.
  if (context.backupIsDue && context.subject != ErrorSubject::agent && isServerAway(error))
    treatment.stopReason = error.description();
  if (error.text("AmazonCode") == "RequestTimeTooSkewed") {
    treatment.line = treatment.stopReason;
    treatment.maySucceedLater = true;  // the network sets the clock of many computers
  }

  const bool isPosix = error.domain() == kPosixErrorDomain;
  if (isPosix && error.code() == posix::kEDEADLK && context.ignoresDatalessFiles)
    treatment.kind = Kind::skippedDataless;
  else if (context.itemHasVanished)
    treatment.kind = Kind::drop;
  else if (isPosix && context.subject == ErrorSubject::metadata &&
           (error.code() == posix::kENOTSUP || error.code() == posix::kEBADF || error.code() == posix::kENODATA))
    treatment.kind = Kind::log;
  return treatment;
}

}  // namespace kiv
