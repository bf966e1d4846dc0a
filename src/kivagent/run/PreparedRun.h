#pragma once

#include <map>
#include <memory>
#include <vector>

#include "backupset/format/BackupConfig.h"
#include "backupset/index/BackupSetDB.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/BlobLocReader.h"
#include "backupset/write/BackupSetCleaner.h"
#include "backupset/write/BackupSetWriter.h"
#include "kivagent/run/BackupRunnerFolder.h"
#include "kivagent/run/Run.h"
#include "kivagent/source/APFSSnapshot.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// All that a run works with, once it is open. Workers only read these fields.
struct PreparedRun {
  BackupPlan plan;                  // as saved by now; part of each record
  BackupPlan expandedPlan;          // the same, with a folder for each drive in place of "all drives"
  StorageLocation storageLocation;  // opening it may have completed its path
  std::unique_ptr<const StorageLocationFS> slfs;
  std::unique_ptr<const Encryptor> encryptor;  // null, like the decryptor, for a set that is not encrypted
  std::unique_ptr<const Decryptor> decryptor;
  BackupConfig config;
  std::unique_ptr<BlobLocReader> blobLocReader;
  std::unique_ptr<BackupRecordReader> backupRecordReader;
  std::unique_ptr<BackupSetDB> index;
  bool othersWrite = false;     // another agent has written to the set in the last week, so backups thin nothing
  bool othersWriteNow = false;  // since the last run here, so that nothing at all may be removed
  std::unique_ptr<BackupSetWriter> writer;
  std::map<std::string, std::shared_ptr<APFSSnapshot>> snapshots;  // by mount point; null where there can't be one
  std::vector<std::unique_ptr<BackupRunnerFolder>> folders;

  BackupSetCleaner cleaner() const { return {*slfs, plan, decryptor.get(), *index}; }
  UploadOptions uploadOptions(DataTransferDelegate* dtd, OpDelegate* opDelegate) const {
    return {plan.objectLockDays, plan.objectLockUpdateIntervalDays, dtd, opDelegate};
  }
};

// Opens the storage location and its backup set, which it makes if it is new, and finds the folders of the plan. A
// folder that can't be opened is an error of the run, and is left out.
Result<> prepareRun(Run& run, PreparedRun& prepared);

// Opens the storage location and the keys, if they are not open yet: what it takes to store the log of a run that could
// not be prepared.
Result<> openForLog(Run& run, PreparedRun& prepared);

}  // namespace kiv
