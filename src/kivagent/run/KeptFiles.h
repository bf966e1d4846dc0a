#pragma once

#include "kivagent/run/PreparedRun.h"

// The deleted files that a plan keeps: each record takes them over from the one before. Where that can't be read, the
// backup goes on without them and has an error, and the next run looks at the record before once more. Then they are
// given up, with another error.
namespace kiv {

// Gives a folder that knows its latest record its keptRoots.
Result<> findKeptFiles(Run& run, const PreparedRun& prepared, BackupRunnerFolder& folder);

// Any thread.
void failedToKeepFiles(Run& run, BackupRunnerFolder& folder, const std::string& relativePath, const Error& cause);

}  // namespace kiv
