/*
 * Keeps a yes-or-no message on disk as an empty file, so that it survives the end of the process
 * that leaves it.
 */
#include "KivMonitor/StartKivFlag.h"

#include <unistd.h>

#include "KivMonitor/KivMonitorConstants.h"
#include "core/io/Files.h"

namespace kiv {

std::string StartKivFlag::path() {
  return KivMonitorConstants::shared().kivApplicationSupportDir + "/startKiv.flag";
}

Result<> StartKivFlag::create() {
  TRY(ensureParentPathExists(path()));
  return writeAtomically(path(), {}, 0644);
}

bool StartKivFlag::exists() {
  return ::access(path().c_str(), F_OK) == 0;
}

Result<> StartKivFlag::remove() {
  // A missing file counts as success, so callers needn't ask exists() first.
  if (::unlink(path().c_str()) == 0 || errno == ENOENT) return {};
  return fail(posixError(errno, "failed to delete " + path()));
}

}  // namespace kiv
