#pragma once

#include <optional>
#include <string>

#include "core/base/Result.h"

namespace kiv {

// What an error is about.
enum class ErrorSubject {
  content,   // the data of a file, or the listing of a directory
  metadata,  // ACL, extended attributes and the like
  plan,      // what the plan says about a folder; nothing in it failed to be read
  run,       // the storage location, the set, its index: no item in particular
  agent,     // the agent's own database or files
};

struct ErrorContext {
  ErrorSubject subject = ErrorSubject::run;
  bool itemHasVanished = false;
  bool ignoresDatalessFiles = false;  // as the plan says
  bool isPremiumStorage = false;
  bool runIsStopping = false;      // then broken-off work is no error
  bool backupIsDue = false;        // then the agent soon starts it again if the run is broken off
  bool itemHasTextName = true;     // UTF-8, as the format needs it
  bool itemIsClosedMount = false;  // a file system of another user's program, which lets nobody else in
};

// What a run does about an error.
struct ErrorTreatment {
  enum Kind {
    drop,             // nothing was wrong
    skippedDataless,  // only counted
    stopped,          // the run is stopping, which its log says once
    log,              // a line in the activity log
    keep,             // logged and noted in the backup record, so that the next run reads the whole folder
  };
  Kind kind = keep;
  Error error;                            // reported in place of the original
  std::optional<std::string> stopReason;  // set if the run can't go on
  bool maySucceedLater = false;           // then: a new try may, since a disk or a server is only away
  std::optional<std::string> line;        // one more for the activity log
  // Whether nothing may be thinned or removed, because only an older backup may have what failed. False for items that
  // no backup can hold: there is no such copy, and the error would never go away.
  bool holdsUpRemoval = true;
  bool indexIsCorrupt = false;
  bool removedFromSubscription = false;
};

ErrorTreatment treatmentOfError(const Error& error, const ErrorContext& context);

// Whether a server can't be found, or keeps no connection, which its client reports only after many tries. Time-outs of
// requests that were sent are not among these errors: a single object may be the reason.
bool isServerAway(const Error& error);

}  // namespace kiv
