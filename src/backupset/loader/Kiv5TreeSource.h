#pragma once

#include <map>
#include <set>

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/loader/LegacyTreeSource.h"

namespace kiv {

// Loads the records that a set has from version 5. Each names a tree, which is still where that version stored it.
class Kiv5TreeSource final : public LegacyTreeSource {
 public:
  // The keys are those of the set: version 5 had the same. All that is lent must outlive the source.
  Kiv5TreeSource(const StorageLocationFS& slfs, StorageLocation location, KeySet keySet, Kiv5CacheJobManager& indexes)
      : slfs_(slfs), location_(std::move(location)), keySet_(std::move(keySet)), indexes_(indexes) {}

  Result<std::unique_ptr<DBLWorkItem>> rootWorkItem(const BackupRecord& record,
                                                    const std::function<void(uint64_t count)>& didProcess,
                                                    OpDelegate* opDelegate) override;

  bool canLookAgain(const BackupRecord& record) override;

  struct Folder {
    std::unique_ptr<Kiv5Repo> repo;  // only finds places; the loader's reader reads the objects
    std::optional<Error> packError;  // some pack has no index, so objects that seem to be missing may be in it
    bool indexesAreNew = false;      // they were made for this load, and are not left from an earlier day
  };

 private:
  const StorageLocationFS& slfs_;
  const StorageLocation location_;
  const KeySet keySet_;
  Kiv5CacheJobManager& indexes_;
  std::map<std::string, std::shared_ptr<const Folder>> folders_;  // by UUID
  std::set<std::string> foldersToLookAgain_;
};

}  // namespace kiv
