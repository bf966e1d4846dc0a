#pragma once

#include "backupset/read/CachedFile.h"
#include "kivagent/run/PreparedRun.h"

// The JSON files that a run keeps in its backup set, encrypted if the set is.
namespace kiv {

// Fails with code::kWrongPassword when the content is encrypted though the set is not.
Result<Bytes> decryptSetFile(const PreparedRun& prepared, Bytes content);
Result<> writeSetFile(Run& run, const PreparedRun& prepared, CachedFile& file, const Json& json);

// Keeps a copy of the plan in the backup set, by which the set can be recognised later. Runs that back up nothing don't
// write the copy, but fail, too, if it shows that the set can't be read.
Result<> storeBackupPlan(Run& run, const PreparedRun& prepared);

}  // namespace kiv
