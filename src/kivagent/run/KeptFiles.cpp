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
bool reportNotKept(Run& run, BackupRunnerFolder& folder, const std::string& relativePath, const Error& cause) {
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

// Puts a deleted item together for a new record. A directory that can't be kept as it is gets opened, its entries are
// kept one by one, and when it is closed, a new tree is stored with them. Directories can be tens of thousands of
// levels deep: no recursion.
class DeletedItem final {
 public:
  DeletedItem(BackupItemWorker& worker, BackupRunnerFolder& folder, const std::string& directory)
      : worker_(worker), folder_(folder), path_(slashed(directory)) {}

  std::shared_ptr<const Node> assemble(const std::string& name, NodeVersions versions) {
    directories_.emplace_back().left.emplace(name, std::move(versions));
    while (!worker_.runState().control.stopRequested()) {
      Directory& innermost = directories_.back();
      if (!innermost.left.empty()) {
        const auto entry = innermost.left.extract(innermost.left.begin());
        keepOrOpen(entry.key(), entry.mapped());
      } else if (directories_.size() > 1) {
        closeInnermost();
      } else {
        return innermost.kept.empty() ? nullptr : innermost.kept.front().node;
      }
    }
    return nullptr;
  }

 private:
  struct Directory {  // that is open
    std::string name;
    std::shared_ptr<const Node> newest;
    std::map<std::string, NodeVersions> left;  // entries that are still to be looked at
    std::vector<Tree::Child> kept;
  };

  void keepOrOpen(const std::string& name, const NodeVersions& versions) {
    const auto& newest = versions.front();
    if (!newest->isTree()) return keep(name, newest);
    // The directory can be kept as it is if no record has another version of it, and nothing in it is known to be lost.
    const std::string& identifier = newest->treeBlobLoc->blobIdentifier;
    const auto isSame = [&](const auto& older) { return older->treeBlobLoc->blobIdentifier == identifier; };
    if (std::ranges::all_of(versions, isSame) && !folder_.treesThatLackData.contains(identifier) &&
        keepIfStored(name, newest))
      return;
    const auto trees = keptTrees(worker_, folder_, path_ + name, versions);
    if (trees.empty()) return;
    Directory& opened = directories_.emplace_back(Directory{.name = name, .newest = newest});
    for (const auto& tree : trees)
      for (const auto& [child, node] : tree->children()) addOlderVersion(opened.left[child], node);
    path_ += name + "/";
  }

  void closeInnermost() {
    Directory closed = std::move(directories_.back());
    directories_.pop_back();
    path_.resize(path_.size() - closed.name.size() - 1);
    if (const auto node = store(*closed.newest, std::move(closed.kept)))
      keep(closed.name, *node);
    else
      reportNotKept(worker_.runState(), folder_, path_ + closed.name, node.error());
  }

  Result<std::shared_ptr<const Node>> store(Node directory, std::vector<Tree::Child> children) {
    const Tree tree(std::move(children));
    directory.treeBlobLoc = TRY(worker_.putTree(tree, folder_));
    directory.itemSize = tree.itemSize();
    directory.containedFilesCount = tree.containedFilesCount();
    return std::make_shared<const Node>(std::move(directory));
  }

  void keep(const std::string& name, const std::shared_ptr<const Node>& node) {
    auto kept = keepIfStored(name, node);
    if (!kept && enterBlobs(worker_, *node)) kept = keepIfStored(name, node);
    if (kept || !reportNotKept(worker_.runState(), folder_, path_ + name, kept.error())) return;
    Node bare = *node;  // perhaps only its attributes are missing
    bare.aclBlobLoc = {};
    bare.xattrsBlobLocs.clear();
    (void)keepIfStored(name, std::make_shared<const Node>(std::move(bare)));
  }

  // Fails if the index lacks some of the node's data, or knows that they are lost.
  Result<> keepIfStored(const std::string& name, const std::shared_ptr<const Node>& node) {
    TRY(worker_.checkIndexed(name, node, folder_));
    if (worker_.prepared().writer->hasLostData(*node))
      return fail(RunControl::errorDomain, code::kNotFound, "some of its data are gone from the storage location");
    directories_.back().kept.push_back({name, node});
    return {};
  }

  BackupItemWorker& worker_;
  BackupRunnerFolder& folder_;
  // Each is in the one before. The first is the directory around the item, and has no other entry here.
  std::vector<Directory> directories_;
  std::string path_;  // of the last of them, with a slash at the end
};

}  // namespace

void addOlderVersion(NodeVersions& versions, std::shared_ptr<const Node> node) {
  const auto isSame = [&](const auto& newer) { return newer->treeBlobLoc == node->treeBlobLoc; };
  if (versions.empty() || (versions.front()->isTree() && node->isTree() && std::ranges::none_of(versions, isSame)))
    versions.push_back(std::move(node));
}

Result<> findKeptFiles(Run& run, const PreparedRun& prepared, BackupRunnerFolder& folder) {
  folder.treesThatLackData = TRY(prepared.index->identifiersOfTreesThatLackData());
  // The storage location is asked for the records, because the index lacks those that it could not load. But a listing
  // may lack the newest one.
  const BackupRecordReader& reader = *prepared.backupRecordReader;
  auto paths = TRY(reader.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder.uuid(), &run.control));
  if (const auto& latest = folder.latestBackupRecord)
    if (std::ranges::find(paths, latest->relativePath()) == paths.end())
      paths.insert(paths.begin(), latest->relativePath());

  for (const std::string& path : paths) {
    const auto record = reader.backupRecordWithRelativePath(path, &run.control, BackupRecord::Errors::listed);
    if (!record) {
      TRY(run.control.opShouldContinue());
      if (!record.error().isNotFound()) reportNotKept(run, folder, "/", record.error());
      continue;
    }
    if (!record->node) {  // of version 5; if it was converted, the new record comes first
      if (folder.keptRoots.empty() || !folder.notKeptSince.empty())
        reportNotKept(run, folder, "/", Error(RunControl::errorDomain, -1, path + " could not be converted"));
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
    if (error) reportNotKept(worker.runState(), folder, path, *error);
  return trees;
}

std::shared_ptr<const Node> keptNode(BackupItemWorker& worker, BackupRunnerFolder& folder, const std::string& directory,
                                     const std::string& name, NodeVersions versions) {
  return DeletedItem(worker, folder, directory).assemble(name, std::move(versions));
}

}  // namespace kiv
