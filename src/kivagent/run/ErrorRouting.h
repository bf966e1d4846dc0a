#pragma once

#include <optional>
#include <string>

#include "core/base/Result.h"

namespace kiv {

// What an error is about.
enum class ErrorSubject {
  content,   // the data of a file, or the listing of a directory
  metadata,  // ACL, extended attributes and the like
  run,       // the storage location, the set, its index: no item in particular
  agent,     // the agent's own database or files
};

struct ErrorContext {
  ErrorSubject subject = ErrorSubject::run;
  bool itemHasVanished = false;
  bool ignoresDatalessFiles = false;  // as the plan says
  bool isPremiumStorage = false;
  bool runIsStopping = false;      // else it goes on without what was broken off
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
    keep,             // that, and it belongs to the backup record: the folder is read in full next time
  };
  Kind kind = keep;
  Error error;                            // to be told in its place
  std::optional<std::string> stopReason;  // the run can't go on
  std::optional<std::string> line;        // one more for the activity log
  // What failed may be whole in an older backup only, so nothing is thinned or removed. Of an item that no backup can
  // hold there is no such copy, and it would never be mended.
  bool holdsUpRemoval = true;
  bool indexIsCorrupt = false;
  bool removedFromSubscription = false;
};

ErrorTreatment treatmentOfError(const Error& error, const ErrorContext& context);

}  // namespace kiv
