#include "kivagent/upkeep/LostFiles.h"

#include <fmt/format.h>

namespace kiv {

Result<std::string> adviceOnLostFiles(BackupSetDB& index, int64_t planDbId) {
  const auto lost = TRY(index.relativePathsOfLostFiles());
  if (lost.empty()) return "";
  return fmt::format(
      "{}{} missing or damaged at the storage location, so that data which may belong to it can't be removed. If it "
      "won't come back, give it up for good:  kivapi POST /api/v1/backups/giveUpLostFiles '{{\"backupPlanId\": {}}}'",
      lost.front(), lost.size() == 1 ? " is" : fmt::format(" and {} more are", lost.size() - 1), planDbId);
}

}  // namespace kiv
