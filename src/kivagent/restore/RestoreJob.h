#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "backupset/format/BackupRecord.h"
#include "core/crypto/Decryptor.h"
#include "core/crypto/Encryptor.h"
#include "kivagent/activity/JobManager.h"
#include "kivagent/activity/RecordsInUse.h"
#include "kivagent/restore/RestorePass.h"
#include "kivagent/restore/RestoreSelection.h"
#include "storage/ItemFSRegistry.h"
#include "storage/shares/UNCVolume.h"

namespace kiv {

struct RestoreRequest {
  Activity activity;  // as the agent has stored it
  StorageLocation storageLocation;
  BackupRecord backupRecord;
  std::optional<int64_t> planDbId;                // the set's plan, if this computer has that and its keys
  std::optional<std::string> encryptionPassword;  // when this computer may not know the key
  std::vector<std::string> selectedRelativePaths;
  // "path", the destination; "restoreOption", of which only "original" matters. On a network share also "mountPoint",
  // its UNC path, and "relativePath", the directory above the destination.
  Json destinationParams;
  bool overwriteExistingFiles = false;
  Owner requestor;
};

// What the agent lends to every restore.
struct RestoreServices {
  const StorageServices& storage;
  RecordsInUse& recordsInUse;
  // Returns null for a location without an archive. May be absent.
  std::function<std::unique_ptr<ArchiveRetriever>(const ArchivedBackupSet&)> makeArchiveRetriever = {};
  Kiv5CacheJobManager* kiv5Indexes = nullptr;  // needed for backups of version 5 only
};

// Restores what was selected of one backup record to a directory. All of the selection must be in the record, or
// nothing is written. Errors of single files are reported, and the rest goes on.
class RestoreJob final : public ManagedJob {
 public:
  RestoreJob(RestoreRequest request, const RestoreServices& services, JobHost& host);

  void run() override;
  void requestStop(const std::string& reason) override { job_.requestStop(reason); }
  std::vector<Error> errors() const { return job_.errors(); }

 private:
  void writeHeader();
  void describe(Activity& activity) const;
  Result<> restore();
  Result<> mountDestination(const std::string& uncPath);
  Result<std::unique_ptr<RestoreSource>> openRecord();
  Result<std::unique_ptr<RestoreSource>> openKiv5();
  Result<> runPasses();
  // Returns true when the pass met archived objects that were not requested yet: then another pass must request them.
  Result<bool> runPass(bool requestsArchivedObjects);
  Result<std::vector<std::shared_ptr<const Node>>> selectedNodes(const std::vector<RestoreSelection>& selections);
  bool destinationIsUnfinished(const Node& directory) const;
  Result<std::vector<NodeRestoreItem>> selectedItems(const std::vector<RestoreSelection>& selections,
                                                     const std::vector<std::shared_ptr<const Node>>& nodes,
                                                     bool makesDirectories);
  void saveLog();

  const RestoreRequest request_;
  const RestoreServices services_;
  std::optional<RecordsInUse::Use> recordInUse_;  // until the end of the restore
  std::string destination_;                       // a local path; for a share, once that is mounted
  bool destinationWasThere_ = false;              // as a directory, before the first pass
  std::shared_ptr<UNCVolume> share_;
  ActivityJob job_;
  Restore restore_;
  std::atomic<uint64_t> totalBytes_ = 0, totalFiles_ = 0;

  std::optional<StorageLocationFS> slfs_;
  std::unique_ptr<Decryptor> decryptor_;  // both null for a set that is not encrypted
  std::unique_ptr<Encryptor> encryptor_;
};

}  // namespace kiv
