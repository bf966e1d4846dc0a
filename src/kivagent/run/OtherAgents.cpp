#include "kivagent/run/OtherAgents.h"

#include "core/base/KivAgentConstants.h"
#include "core/base/LocalFormats.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/HMAC.h"
#include "platform/Computer.h"

namespace kiv {

std::string ownAgentMark() {
  const std::string hardware = Computer::hardwareNumber();
  const auto mark = hmacSHA256(bytesOf(hardware), {bytesOf(KivAgentConstants::shared().applicationSupportDir)});
  return hexStringWithData(ByteView(mark).first(16));
}

Result<> lookForOtherAgents(Run& run, PreparedRun& prepared, const std::set<std::string>& known, bool wasComplete) {
  const auto lasts = run.environment.lasts.load(run.planDbId());
  if (!lasts) LOG_ERROR("failed to load lasts: {}", lasts.error());
  if (!lasts || !lasts->lastSessionEndDate) return {};  // the set may have been taken over from another computer
  // The other agent may back up less often than this one. A run that only removes was asked for, and does so.
  prepared.othersWrite = run.request.backsUp() &&
                         std::chrono::abs(now() - lasts->lastOtherAgentDate.value_or(Date())) < std::chrono::days(7);
  const std::string own = ownAgentMark();
  for (const std::string& path : TRY(prepared.index->relativePathsOfBackupRecords())) {
    const Date created = BackupRecordReader::creationDate(path).value_or(Date());
    if (known.contains(path) || (!wasComplete && created <= *lasts->lastSessionEndDate)) continue;
    // Of two disks that take turns, each still has what was thinned on the other, perhaps by an earlier computer.
    if (TRY(prepared.index->hadBackupRecord(path))) continue;
    const auto record = prepared.backupRecordReader->backupRecordWithRelativePath(path, &run.control);
    if (!record || record->agentMark.value_or(own) == own || record->agentMark == BackupRecord::kTestMark) continue;
    prepared.othersWrite = prepared.othersWriteNow = true;
    const auto saved =
        run.environment.lasts.change(run.planDbId(), [](PlanLasts& lasts) { lasts.lastOtherAgentDate = now(); });
    if (!saved) LOG_ERROR("failed to save lasts: {}", saved.error());
    run.errors.errorOccurred(
        Error(RunControl::errorDomain, -1,
              fmt::format("Another computer, which may be a copy of this one, has written the backup record of {} to "
                          "this backup set. Nothing is thinned or removed. If both go on with their backups, one of "
                          "them needs a backup plan of its own.",
                          localText(created))));
    break;
  }
  return {};
}

}  // namespace kiv
