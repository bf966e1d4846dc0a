#include "kivagent/run/KeptFiles.h"

#include <algorithm>
#include <map>

#include "backupset/index/BlobIndex.h"
#include "core/base/Text.h"
#include "kivagent/run/BackupItemWorker.h"

namespace kiv {
namespace {

constexpr std::chrono::days kPatience{7};

// Reports that a deleted file can't be kept. Returns true when it is given up for good. Any thread.
bool failedToKeep(Run& run, BackupRunnerFolder& folder, const std::string& relativePath, const Error& cause) {
  if (run.control.stopRequested()) return false;  // there will be no record
  const auto since = folder.notKeptSince.find(folder.realLocalPath(relativePath));
  const bool isGivenUp = since != folder.notKeptSince.end() && run.startDate - since->second > kPatience;
  const Error error(
      BackupRecordError::kKeptFilesDomain, isGivenUp ? BackupRecordError::kGivenUp : BackupRecordError::kToTryAgain,
      fmt::format("Unable to keep deleted files from the previous backup record; {}: {}",
                  isGivenUp ? "only earlier records have them" : "the next run tries again", cause.description()));
  run.errors.errorOccurred(error, folder, relativePath, fail(error));
  return isGivenUp;
}

// Enters the node's blobs into the index. An index that was built while a pack was away lacks all blobs that only
// records with data in that pack need, also blobs in other packs.
Result<> enterBlobs(BackupItemWorker& worker, const Node& node) {
  std::vector<BlobLoc> blobLocs = node.dataBlobLocs;
  blobLocs.insert(blobLocs.end(), node.xattrsBlobLocs.begin(), node.xattrsBlobLocs.end());
  if (node.aclBlobLoc) blobLocs.push_back(*node.aclBlobLoc);
  std::erase_if(blobLocs, [](const BlobLoc& blobLoc) { return !blobLoc.isPacked; });
  auto entered = worker.prepared().index->inTransaction([&](Connection& db) -> Result<> {
    for (const BlobLoc& blobLoc : blobLocs) {
      if (selectDbIdForNewestPackedBlobLoc(db, blobLoc)) continue;
      const int64_t packFileDbId = TRY(selectDbIdForPackFileWithRelativePath(db, *blobLoc.relativePath));
      TRY(insertPackedBlobLoc(db, blobLoc, packFileDbId));
    }
    return {};
  });
  if (entered || !entered.error().isNotFound()) return entered;
  // If all packs are back, the next run makes a new index, which knows them. Until then, a new one would be no better.
  const auto isStored = [&](const BlobLoc& blobLoc) {
    return worker.prepared().writer->isStored(*blobLoc.relativePath, &worker.runState().control).value_or(false);
  };
  if (std::ranges::all_of(blobLocs, isStored)) worker.runState().errors.distrustIndex();
  return entered;
}

// A deleted directory that is put together for a new record.
struct DeletedDirectory {
  std::string name;
  std::shared_ptr<const Node> newest;
  std::map<std::string, NodeVersions> left;  // entries that are still to be looked at
  std::vector<Tree::Child> kept;
};

Result<std::shared_ptr<const Node>> store(BackupItemWorker& worker, const BackupRunnerFolder& folder,
                                          DeletedDirectory directory) {
  const Tree tree(std::move(directory.kept));
  Node node = *directory.newest;
  node.treeBlobLoc = TRY(worker.putTree(tree, folder));
  node.itemSize = tree.itemSize();
  node.containedFilesCount = tree.containedFilesCount();
  return std::make_shared<const Node>(std::move(node));
}

}  // namespace

void addOlderVersion(NodeVersions& versions, std::shared_ptr<const Node> node) {
  const auto isSame = [&](const auto& newer) { return newer->treeBlobLoc == node->treeBlobLoc; };
  if (versions.empty() || (versions.front()->isTree() && node->isTree() && std::ranges::none_of(versions, isSame)))
    versions.push_back(std::move(node));
}

Result<> findKeptFiles(Run& run, const PreparedRun& prepared, BackupRunnerFolder& folder) {
  folder.treesAboveAbsentOnes = TRY(prepared.index->identifiersOfTreesAboveAbsentOnes());
  // The storage location is asked for the records, because the index lacks those that it could not load. But a listing
  // may lack the newest one.
  const BackupRecordReader& reader = *prepared.backupRecordReader;
  auto paths = TRY(reader.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder.uuid(), &run.control));
  if (const auto& latest = folder.latestBackupRecord)
    if (std::ranges::find(paths, latest->relativePath()) == paths.end())
      paths.insert(paths.begin(), latest->relativePath());

  for (const std::string& path : paths) {
    const auto record = reader.backupRecordWithRelativePath(path, true, &run.control);
    if (!record) {
      TRY(run.control.opShouldContinue());
      if (!record.error().isNotFound()) failedToKeep(run, folder, "/", record.error());
      continue;
    }
    if (!record->node) {  // of version 5; if it was converted, the new record comes first
      if (folder.keptRoots.empty() || !folder.notKeptSince.empty())
        failedToKeep(run, folder, "/", Error(RunControl::errorDomain, -1, path + " could not be converted"));
      break;
    }
    addOlderVersion(folder.keptRoots, record->node);
    if (!record->isComplete) continue;
    if (!record->needsEarlierRecords()) break;
    for (const BackupRecordError& error : *record->backupRecordErrors)
      if (error.needsEarlierRecords())
        folder.notKeptSince[error.localPath.value_or("")] = record->creationDate.value_or(run.startDate);
  }
  return {};
}

std::vector<std::shared_ptr<const Tree>> keptTrees(BackupItemWorker& worker, BackupRunnerFolder& folder,
                                                   const std::string& path, const NodeVersions& versions) {
  std::vector<std::shared_ptr<const Tree>> trees;
  std::map<std::string, std::optional<Error>> outcomes;  // by identifier: of one tree there may be several copies
  for (const auto& node : versions) {
    if (!node->isTree()) continue;
    const auto [outcome, isNew] = outcomes.try_emplace(node->treeBlobLoc->blobIdentifier);
    if (!isNew && !outcome->second) continue;
    auto tree = worker.tree(*node);
    outcome->second = tree ? std::nullopt : std::optional(tree.error());
    if (tree) trees.push_back(*std::move(tree));
  }
  for (const auto& [identifier, error] : outcomes)
    if (error) failedToKeep(worker.runState(), folder, path, *error);
  return trees;
}

std::shared_ptr<const Node> keptNode(BackupItemWorker& worker, BackupRunnerFolder& folder, const std::string& directory,
                                     const std::string& name, NodeVersions versions) {
  Run& run = worker.runState();
  // Directories can be tens of thousands of levels deep: no recursion. The first is the one around the item.
  std::vector<DeletedDirectory> directories(1);
  directories.back().left.emplace(name, std::move(versions));
  std::string path = slashed(directory);  // of directories.back()
  const auto keepIfKnown = [&](const std::string& child, const std::shared_ptr<const Node>& node) -> Result<> {
    TRY(worker.checkIndexed(child, node, folder));
    if (worker.prepared().writer->hasLostData(*node))
      return fail(RunControl::errorDomain, code::kNotFound, "some of its data are gone from the storage location");
    directories.back().kept.push_back({child, node});
    return {};
  };
  const auto keep = [&](const std::string& child, const std::shared_ptr<const Node>& node) {
    auto kept = keepIfKnown(child, node);
    if (!kept && enterBlobs(worker, *node)) kept = keepIfKnown(child, node);
    if (kept || !failedToKeep(run, folder, path + child, kept.error())) return;
    Node bare = *node;  // perhaps only its attributes are missing
    bare.aclBlobLoc = {};
    bare.xattrsBlobLocs.clear();
    (void)keepIfKnown(child, std::make_shared<const Node>(std::move(bare)));
  };

  while (!run.control.stopRequested()) {
    if (directories.back().left.empty()) {
      if (directories.size() == 1) {
        const auto& kept = directories.back().kept;
        return kept.empty() ? nullptr : kept.front().node;
      }
      const std::string child = directories.back().name;
      const auto node = store(worker, folder, std::move(directories.back()));
      directories.pop_back();
      path.resize(path.size() - child.size() - 1);
      if (node)
        keep(child, *node);
      else
        failedToKeep(run, folder, path + child, node.error());
      continue;
    }
    auto& left = directories.back().left;
    const auto entry = left.extract(left.begin());
    const std::string& child = entry.key();
    const auto& newest = entry.mapped().front();
    if (!newest->isTree()) {
      keep(child, newest);
      continue;
    }
    const std::string& identifier = newest->treeBlobLoc->blobIdentifier;
    const auto isSame = [&](const auto& older) { return older->treeBlobLoc->blobIdentifier == identifier; };
    if (std::ranges::all_of(entry.mapped(), isSame) && !folder.treesAboveAbsentOnes.contains(identifier) &&
        keepIfKnown(child, newest))
      continue;
    const auto trees = keptTrees(worker, folder, path + child, entry.mapped());
    if (trees.empty()) continue;
    DeletedDirectory below{.name = child, .newest = newest};
    for (const auto& tree : trees)
      for (const auto& [grandchild, node] : tree->children()) addOlderVersion(below.left[grandchild], node);
    directories.push_back(std::move(below));
    path += child + "/";
  }
  return nullptr;
}

}  // namespace kiv
