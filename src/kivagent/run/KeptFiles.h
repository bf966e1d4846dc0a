#pragma once

#include "backupset/format/Tree.h"
#include "kivagent/run/PreparedRun.h"

// The deleted files that a plan keeps: each record takes them over from the one before. What can't be had from there is
// an error, and the backup goes on without it. For some days the next ones look for it again, in all records since it
// was last there, which stay so long. Then it is given up, with another error.
namespace kiv {

class BackupItemWorker;

// What the records have in one place, newest first: a file, or all that a directory has been.
using NodeVersions = std::vector<std::shared_ptr<const Node>>;
void addOlderVersion(NodeVersions& versions, std::shared_ptr<const Node> node);

// Gives a folder that knows its latest record its keptRoots.
Result<> findKeptFiles(Run& run, const PreparedRun& prepared, BackupRunnerFolder& folder);

// The listings of a directory in all versions that can be read.
std::vector<std::shared_ptr<const Tree>> keptTrees(BackupItemWorker& worker, BackupRunnerFolder& folder,
                                                   const std::string& path, const NodeVersions& versions);

// The node by which a new record may have a deleted item: of a directory, with all in it that can be had. Null when
// there is nothing.
std::shared_ptr<const Node> keptNode(BackupItemWorker& worker, BackupRunnerFolder& folder, const std::string& directory,
                                     const std::string& name, NodeVersions versions);

}  // namespace kiv
