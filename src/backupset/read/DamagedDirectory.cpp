#include "backupset/read/DamagedDirectory.h"

#include "backupset/format/BackupSetPaths.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"

namespace kiv {

bool isReadErrorOfDisk(const Error& error) {
  return error.isErrorWithDomain(kPosixErrorDomain, posix::kEIO) ||
         error.isErrorWithDomain(kPosixErrorDomain, posix::kEBADMSG);  // of file systems that find a wrong checksum
}

Result<> blameDirectory(const std::string& directory, const Error& error, const StorageLocationFS& slfs,
                        const std::string& backupSetUUID, OpDelegate* opDelegate) {
  if (!isReadErrorOfDisk(error)) return fail(error);
  TRY(shouldContinue(opDelegate));
  // What was read before can still be read from a disk that was pulled out, and one that wakes up may fail everywhere
  // for a moment. Only a new file tells that the disk works. It is longer than what file systems keep beside its name.
  const std::string file = BackupSetPaths(backupSetUUID).temp() + "/" + stringWithRandomUUID();
  const auto created = slfs.createFile(Bytes(10'000, 'x'), file, {}, {}, nullptr, opDelegate);
  const bool isReadable = created && slfs.contentsOfFileAtRelativePath(file, nullptr, opDelegate);
  if (!slfs.removeFileAtRelativePath(file, {}, opDelegate) || !isReadable) return fail(error);
  if (slfs.itemsByNameIfPresent(directory, opDelegate)) return fail(error);  // it was a moment's failure
  LOG_ERROR("{} is damaged: {}", directory, error);
  return {};
}

}  // namespace kiv
