#pragma once

#include <functional>

#include "backupset/loader/BackupRecordSaver.h"

namespace kiv {

// Loads records of an earlier format, which have a kiv5TreeBlobKey in place of a root node. Made for one loader. This
// base class is for sets that have no such records.
class LegacyTreeSource {
 public:
  static constexpr std::string_view errorDomain = "LegacyTreeSourceErrorDomain";

  virtual ~LegacyTreeSource() = default;
  // Returns the step that enters the record's root, with all below it, and tells the saver. This call may take long:
  // the index is free meanwhile, and `didProcess` is told how many packs were looked at.
  virtual Result<std::unique_ptr<DBLWorkItem>> rootWorkItem(const BackupRecord& /*record*/,
                                                            const std::function<void(uint64_t count)>& /*didProcess*/,
                                                            OpDelegate* /*opDelegate*/) {
    return fail(errorDomain, -1, "this backup set has no records of version 5");
  }
  // To be asked when an object that the record needs was not found. True if another attempt will look more closely.
  virtual bool canLookAgain(const BackupRecord& /*record*/) { return false; }
};

}  // namespace kiv
