#include "backupset/loader/BackupRecordSaver.h"

#include "backupset/loader/BackupSetDBLoader.h"

namespace kiv {

std::string BackupRecordSaver::pathOfChild(std::string_view name) const {
  std::string path = backupRecord_.localPath.value_or("") + ":";
  if (parents_.size() == 1) return path;
  for (size_t i = 2; i < parents_.size(); ++i) path.append("/").append(parents_[i].name);
  return path.append("/").append(name);
}

Result<> BackupRecordSaver::beginTree(std::string name, BlobLoc treeBlobLoc, size_t childCount) {
  if (!places_.emplace(*treeBlobLoc.relativePath, treeBlobLoc.offset).second)
    return fail(BackupSetDBLoader::errorDomain, -1, pathOfChild(name) + " contains itself");
  parents_.push_back({std::move(name), std::move(treeBlobLoc), childCount + 1, {}});
  return {};
}

Result<> BackupRecordSaver::didFinishNode(const std::string& name, int64_t treeDbId, DBLWorkItem::Context& context) {
  const auto nameDbId = TRY(context.rowIds.selectOrInsertDbIdForName(context.db, name));
  references().trees.push_back({nameDbId, treeDbId});
  return didFinishNode(context);
}

Result<> BackupRecordSaver::didFinishNode(DBLWorkItem::Context& context) {
  // A loop, since trees can be deeper than stacks.
  while (--parents_.back().remainingNodes == 0) {
    const Parent parent = std::move(parents_.back());
    parents_.pop_back();
    if (parents_.empty()) return saveRecord(parent.references, context);
    const std::string& path = *parent.treeBlobLoc.relativePath;
    places_.erase({path, parent.treeBlobLoc.offset});
    const auto packFileDbId = TRY(context.rowIds.dbIdForNamedPackFileWithRelativePath(context.db, path));
    const auto dbId = TRY(insertTreeWithBlobLoc(context.db, parent.treeBlobLoc, packFileDbId,
                                                backupRecord_.backupFolderUUID, parent.references));
    const auto nameDbId = TRY(context.rowIds.selectOrInsertDbIdForName(context.db, parent.name));
    references().trees.push_back({nameDbId, dbId});
  }
  return {};
}

Result<> BackupRecordSaver::saveRecord(const References& references, DBLWorkItem::Context& context) {
  // An earlier load may have entered the record as unreadable.
  TRY(context.db.execute("DELETE FROM backup_records WHERE relative_path = ? AND unreadable = 1",
                         backupRecord_.relativePath()));
  TRY(context.db.execute("DELETE FROM given_up WHERE path = ?", backupRecord_.relativePath()));  // it is back
  TRY(insertBackupRecord(context.db, backupRecord_, {}, references));
  return {};
}

}  // namespace kiv
