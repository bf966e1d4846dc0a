#pragma once

#include <functional>

#include "backupset/loader/BackupRecordSaver.h"

namespace kiv {

// Knows the records of an earlier format: those that have a kiv5TreeBlobKey in place of a root node. Made for one
// loader. This one knows none.
class LegacyTreeSource {
 public:
  static constexpr std::string_view errorDomain = "LegacyTreeSourceErrorDomain";

  virtual ~LegacyTreeSource() = default;
  // The step that enters the record's root, with all below it, and tells the saver. May take its time before it
  // answers: the index is free until then, and `didProcess` hears how many packs were looked at.
  virtual Result<std::unique_ptr<DBLWorkItem>> rootWorkItem(const BackupRecord& /*record*/,
                                                            const std::function<void(uint64_t count)>& /*didProcess*/,
                                                            OpDelegate* /*opDelegate*/) {
    return fail(errorDomain, -1, "this backup set has no records of version 5");
  }
  // After something that the record needs was not found: whether another attempt will look more closely.
  virtual bool canLookAgain(const BackupRecord& /*record*/) { return false; }
};

}  // namespace kiv
