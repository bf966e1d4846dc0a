#include "backupset/loader/Savers.h"

namespace kiv {

Result<> ParentSaver::didFinishChildNode(const std::string& name, int64_t treeDbId, DBLWorkItem::Context& context) {
  const auto nameDbId = TRY(context.rowIds.selectOrInsertDbIdForName(context.db, name));
  references_.trees.push_back({nameDbId, treeDbId});
  return didFinishChildNode(context);
}

Result<> TreeDBLSaver::didFinishChildNode(DBLWorkItem::Context& context) {
  return --remainingChildNodes_ == 0 ? save(context) : Result<>();
}

Result<> TreeDBLSaver::save(DBLWorkItem::Context& context) {
  const auto packFileDbId = TRY(context.rowIds.dbIdForPackFileWithRelativePath(context.db, *treeBlobLoc_.relativePath));
  const auto dbId =
      TRY(insertTreeWithBlobLoc(context.db, treeBlobLoc_, packFileDbId, backupRecord().backupFolderUUID, references_));
  return parent_->didFinishChildNode(name_, dbId, context);
}

Result<> BackupRecordSaver::didFinishChildNode(DBLWorkItem::Context& context) {
  // An earlier load may have failed to read it.
  TRY(context.db.execute("DELETE FROM backup_records WHERE relative_path = ? AND unreadable = 1",
                         backupRecord().relativePath()));
  TRY(insertBackupRecord(context.db, backupRecord(), {}, references_));
  return {};
}

}  // namespace kiv
