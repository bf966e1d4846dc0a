#include "kivagent/run/BackupItemWorker.h"

#include "core/base/ZoLog.h"
#include "kivagent/run/FileContent.h"
#include "platform/XattrSet.h"
#include "storage/PassingTrouble.h"

namespace kiv {

BackupItemWorker::BackupItemWorker(BackupPass& pass, size_t number)
    : pass_(pass),
      buffers_(fmt::format("{} backup item worker {}", pass.prepared.plan.planUUID, number)),
      transfer_(pass.run),
      uploadOptions_(pass.prepared.uploadOptions(&transfer_, &pass.run.control)),
      iterationsBetweenSleeps_(pass.prepared.plan.iterationsBetweenSleeps(pass.run.request.cpuUsageFactor)) {}

void BackupItemWorker::run(const std::stop_token& stop) {
  const RunControl& control = runState().control;
  while (control.waitWhilePaused(stop)) {
    if (!pass_.freeSpace.isEnough()) return pass_.stack.finish();
    auto work = pass_.stack.pop(stop);
    if (!work) return;
    if (const auto* node = std::get_if<NodeBackupItem>(&*work))
      node->process(*this);
    else if (TreeBackupItem* const* tree = std::get_if<TreeBackupItem*>(&*work))
      (*tree)->process(*this);
    else
      // After a stop, the run waits for the files in hand, so this worker helps with the file to its end.
      while (std::get<std::shared_ptr<FileContent>>(*work)->help(*this) && stop.stop_requested()) {
      }
    if (iterationsBetweenSleeps_ > 0 && ++iterations_ % iterationsBetweenSleeps_ == 0)
      control.wait(std::chrono::milliseconds(100));
  }
}

Result<BackupSetWriter::PutBlob> BackupItemWorker::putBlob(ByteView blob, const std::string& path,
                                                           const BackupRunnerFolder& folder,
                                                           MemoryAllowance::Chunk* memory) {
  return prepared().writer->putBlob(blob, path, folder.uuid(), buffers_, uploadOptions_, memory);
}

Result<BlobLoc> BackupItemWorker::putTree(const Tree& tree, const BackupRunnerFolder& folder) {
  return prepared().writer->putTree(tree, folder.uuid(), buffers_, uploadOptions_);
}

Result<std::shared_ptr<const Tree>> BackupItemWorker::tree(const Node& node) {
  const BlobLoc& blobLoc = *node.treeBlobLoc;
  const StorageLocationFS& slfs = *prepared().slfs;
  RunControl& control = runState().control;
  auto tree = prepared().blobLocReader->treeWithBlobLoc(blobLoc, buffers_, &control);
  // The copy of a pack on this computer may outlive the pack.
  if (tree && slfs.cachesPacksLocally() && !prepared().writer->isStored(*blobLoc.relativePath, &control).value_or(true))
    tree = fail(BackupSetWriter::errorDomain, code::kNotFound,
                *blobLoc.relativePath + " is gone from the storage location");
  if (tree) return std::make_shared<const Tree>(*std::move(tree));

  // If the storage location answers, the pack is damaged or lost. No directory must get a tree from it again, so that
  // all of them are stored anew.
  if (!control.stopRequested() && !isPassingTrouble(tree.error()) &&
      slfs.itemExistsAtRelativePath(*blobLoc.relativePath, &control).has_value()) {
    LOG_INFO("replacing invalid tree {}", blobLoc.description());
    if (const auto marked = prepared().index->setInvalidForPackFileWithRelativePath(*blobLoc.relativePath); !marked)
      LOG_ERROR("error setting trees of {} valid=false: {}", *blobLoc.relativePath, marked.error());
  }
  return fail(tree.error());
}

Result<> BackupItemWorker::checkIndexed(const std::string& name, std::shared_ptr<const Node> node,
                                        const BackupRunnerFolder& folder) {
  TRY(prepared().index->referencesOfTree(Tree({{name, std::move(node)}}), folder.storageClass()));
  return {};
}

void BackupItemWorker::describe(Node& node, const FileStatus& status, const Node* last) {
  auto userName = userNames_.find(status.uid);
  if (userName == userNames_.end())
    userName = userNames_.emplace(status.uid, runState().names.userNameForUID(status.uid)).first;
  auto groupName = groupNames_.find(status.gid);
  if (groupName == groupNames_.end())
    groupName = groupNames_.emplace(status.gid, runState().names.groupNameForGID(status.gid)).first;

  node.computerOSType = Node::kMacOS;
  node.deleted = false;
  node.modificationTime = status.modificationTime;
  node.changeTime = status.changeTime;
  node.creationTime = status.creationTime;
  node.userName = userName->second;
  node.groupName = groupName->second;
  // A directory service that is down knows no names. Then those of the last backup stay.
  if (last && !node.userName && last->mac_st_uid == status.uid) node.userName = last->userName;
  if (last && !node.groupName && last->mac_st_gid == status.gid) node.groupName = last->groupName;
  node.mac_st_dev = static_cast<int32_t>(status.dev);
  node.mac_st_ino = status.ino;
  node.mac_st_mode = static_cast<uint16_t>(status.mode);
  node.mac_st_nlink = static_cast<uint16_t>(std::min<uint32_t>(status.nlink, UINT16_MAX));
  node.mac_st_uid = status.uid;
  node.mac_st_gid = status.gid;
  node.mac_st_rdev = static_cast<int32_t>(status.rdev);
  node.mac_st_flags = status.flags;
}

Result<> BackupItemWorker::putAttributes(Node& node, const FileStatus& status, const Source::Attributes& attributes,
                                         BackupRunnerFolder& folder, const std::string& path) {
  node.aclBlobLoc = {};
  node.xattrsBlobLocs.clear();
  const auto report = [&](const Error& error) {
    if (!error.isNotFound()) runState().errors.errorOccurred(error, folder, path, status, ErrorSubject::metadata);
  };
  if (!attributes.aclText)
    report(attributes.aclText.error());
  else if (const auto& text = *attributes.aclText; text && !text->empty())
    node.aclBlobLoc = TRY(putBlob(bytesOf(*text), path + "/acl", folder)).blobLoc;
  if (!attributes.xattrs)
    report(attributes.xattrs.error());
  else if (attributes.xattrs->count() > 0)
    node.xattrsBlobLocs = {TRY(putBlob(attributes.xattrs->toData(), path + "/xattrs", folder)).blobLoc};
  return {};
}

}  // namespace kiv
