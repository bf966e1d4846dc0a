/*
 * Turns what is known of a plan and its latest backup into the texts and the sign of one menu
 * item. A backup without a finished date counts as running.
 */
#include "KivMonitor/PlanEntry.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/base/LocalFormats.h"
#include "core/base/Text.h"

namespace kiv {
namespace {

std::string finishedText(const Activity& activity, const std::string& errors) {
  // Dereferences the date, so call this for finished activities only.
  if (!activity.aborted) return fmt::format("Finished {}{}", localText(*activity.finishedDate), errors);
  const std::string reason = activity.abortReason.value_or("");
  return reason.empty() ? "Aborted" : "Aborted: " + reason;
}

void describeRunning(const Activity& activity, BackupMenuItem& item) {
  const uint64_t done = activity.countOfBytes, total = activity.totalBytes.value_or(0);
  // An unknown or zero total gives 0. More bytes than the total, such as 4000 of 3000, give 100.
  const double percent = total ? std::min(100.0, static_cast<double>(done) * 100 / static_cast<double>(total)) : 0;
  item.progress = percent / 100;
  // The reason replaces the texts, but the progress above is kept.
  if (activity.pauseReason) {
    item.status = activity.pauseReason;
    return;
  }
  if (done && total)
    item.status = fmt::format("Scanned {} of {} ({}%)", descriptionForSize(done), descriptionForSize(total),
                              static_cast<int>(percent));
  else if (done)
    item.status = "Scanned " + descriptionForSize(done);
  if (activity.countOfBytesUploaded) item.secondLine = "Uploaded " + descriptionForSize(activity.countOfBytesUploaded);
}

}  // namespace

BackupMenuItem PlanEntry::menuItem() const {
  using Sign = BackupMenuItem::Sign;
  const std::string name = plan.name.value_or("");
  // For two errors " (2 errors)", for none "". It goes behind the name and behind "Finished …",
  // but not behind "Aborted".
  const std::string errors = errorCount() ? fmt::format(" ({} error{})", errorCount(), plural(errorCount())) : "";
  BackupMenuItem item{.planDbId = plan.planDbId.value_or(0), .name = name, .title = name + errors};
  if (!activity) {
    item.status = "Not started yet";
  } else if (activity->finishedDate) {
    item.status = finishedText(*activity, errors);
    item.secondLine = nextBackup;
    item.sign = errorCount() || activity->aborted ? Sign::errors : Sign::fine;
  } else {
    item.canStop = true;
    item.sign = Sign::running;
    describeRunning(*activity, item);
  }
  return item;
}

}  // namespace kiv
