#pragma once

#include <functional>

#include "backupset/index/BackupSetDB.h"
#include "backupset/index/SearchResult.h"

namespace kiv {

class BackupSetDBSearchDelegate {
 public:
  virtual ~BackupSetDBSearchDelegate() = default;
  // An error ends the search, which then fails with it.
  virtual Result<> backupSetDBSearchResultFound(SearchResult result) = 0;
};

// Reads a record from storage or the local cache. The errors that the record lists aren't needed.
using RecordReader = std::function<Result<BackupRecord>(const std::string& relativePath)>;

// Reports every file that has data and every directory whose name contains the text, once for each record and each path
// within it. If the root directory of a record also lies in another stored directory, its files are only reported
// there. The case of ASCII letters doesn't matter; "%" and "_" in the text stand for any text and any character. The
// index is free for others while records are read and hits reported.
Result<> searchFor(BackupSetDB& index, const std::string& text, const RecordReader& recordReader,
                   int64_t storageLocationDbId, BackupSetDBSearchDelegate& delegate);

}  // namespace kiv
