#pragma once

#include "backupset/format/Tree.h"
#include "kivagent/run/PreparedRun.h"

// The deleted files that a plan keeps: each record takes them over from the one before. If a file can't be had from
// there, that is an error, and the backup goes on without it. For some days, the next runs look for the file in all
// records since the last one that had it, which are kept so long. Then the file is given up, with another error.
namespace kiv {

class BackupItemWorker;

// The nodes that the records have at one path, newest first: a single file, or all versions of a directory.
using NodeVersions = std::vector<std::shared_ptr<const Node>>;
void addOlderVersion(NodeVersions& versions, std::shared_ptr<const Node> node);

// Finds the folder's keptRoots. Its latest record must be known.
Result<> findKeptFiles(Run& run, const PreparedRun& prepared, BackupRunnerFolder& folder);

// The listings of a directory in all versions that can be read.
std::vector<std::shared_ptr<const Tree>> keptTrees(BackupItemWorker& worker, BackupRunnerFolder& folder,
                                                   const std::string& path, const NodeVersions& versions);

// Returns the node with which a new record keeps a deleted item; for a directory, with all in it that can be had. Null
// when there is nothing.
std::shared_ptr<const Node> keptNode(BackupItemWorker& worker, BackupRunnerFolder& folder, const std::string& directory,
                                     const std::string& name, NodeVersions versions);

}  // namespace kiv
