#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "backupset/loader/RowIds.h"
#include "backupset/read/BlobLocReader.h"

namespace kiv {

class BackupRecordSaver;

// One step in loading a backup record. All steps of a record run one after the other on the loader's thread, in one
// transaction.
class DBLWorkItem {
 public:
  struct Context {
    Connection& db;  // in the transaction
    BackupRecordSaver& saver;
    RowIds& rowIds;
    DBLStats& stats;
    BlobLocReader& blobLocReader;
    BufferSet& buffers;
    OpDelegate* opDelegate;
    bool objectsAreListed;                                 // so that one that is new to the index is lost, or away
    const std::set<std::string>& damagedFiles;             // and those that were given up
    std::vector<std::unique_ptr<DBLWorkItem>>& workItems;  // add the steps that follow; the last one is taken first
  };

  virtual ~DBLWorkItem() = default;
  virtual Result<> process(Context& context) = 0;
};

}  // namespace kiv
