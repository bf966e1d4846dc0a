#pragma once

#include <fmt/format.h>

#include <filesystem>

#include "backupset/index/BackupSetDB.h"
#include "backupset/read/PlanKeySet.h"
#include "backupset/write/BackupSetCleaner.h"
#include "backupset/write/BackupSetInitializer.h"
#include "backupset/write/BackupSetWriter.h"
#include "backupset/write/Chunker.h"
#include "core/base/TestRoot.h"
#include "core/io/FileInputStream.h"
#include "platform/FileACL.h"
#include "platform/FileStatus.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {

// A backup set in a folder, its index, and the least that a backup of a directory takes: one thread, all files each
// time. Everything lies in one directory and can be copied with it.
class TestBackupSet final : private PlanStore {
 public:
  static constexpr std::string_view kPlanUUID = "01234567-89AB-CDEF-0123-456789ABCDEF";

  // Without a password the set is not encrypted.
  explicit TestBackupSet(const std::string& directory, const std::string& password = {}, bool isInitialized = false)
      : directory_(directory), password_(password) {
    plan_.planDbId = dbId_;
    plan_.planUUID = kPlanUUID;
    plan_.isEncrypted = !password.empty();
    plan_.backupSetIsInitialized = isInitialized;
    plan_.backupFolderPlansByUUID["FOLDER"] = {.backupFolderUUID = "FOLDER", .blobStorageClass = "STANDARD"};
    std::filesystem::create_directories(directory + "/location");
  }

  std::string path() const { return directory_ + "/location/" + plan_.planUUID; }
  std::unique_ptr<ItemFS> itemFS() const { return std::make_unique<LocalItemFS>("/", directory_, "/temp"); }

  // Makes one whole backup. Afterwards the set holds only its record and what that needs.
  Result<> backUp(const std::string& source, std::unique_ptr<ItemFS> itemFS) {
    const StorageLocationFS slfs({std::move(itemFS), directory_ + "/location", true, false}, Provider::ofType("folder"),
                                 dbId_);
    if (plan_.isEncrypted) TRY(secrets_.save(Secret::encryptionPasswordForBackupPlanDbId(dbId_), password_));
    TRY(BackupSetInitializer(plan_, slfs, secrets_, {}).initializeBackupSet(*this, nullptr));
    std::unique_ptr<Encryptor> encryptor;
    std::unique_ptr<Decryptor> decryptor;
    if (plan_.isEncrypted)
      std::tie(encryptor, decryptor) = TRY(cryptorsFor(openPlanKeySet(slfs, plan_.planUUID, dbId_, secrets_, nullptr)));
    const auto index = TRY(BackupSetDB::open(directory_ + "/index", "folder"));
    TRY(index->setUncommittedInvalid());
    BackupSetWriter writer(slfs, plan_, encryptor.get(), decryptor.get(), 2, *index, false);

    Node root = TRY(node(source, writer));
    auto earlier = TRY(index->reverseChronoBackupRecordRelativePathsForBackupFolderUUID("FOLDER", WhichRecords::all));
    BackupRecord record{.isComplete = true,
                        .version = BackupRecord::kCurrentVersion,
                        .computerOSType = Node::kMacOS,
                        .backupFolderUUID = "FOLDER",
                        .backupPlanUUID = plan_.planUUID,
                        .backupRecordErrors = std::vector<BackupRecordError>(),
                        .storageClass = "STANDARD",
                        .node = std::make_shared<const Node>(std::move(root))};
    do record.creationDate = dateFromSeconds(static_cast<double>(++lastSecond_));
    while (TRY(slfs.itemExistsAtRelativePath(record.relativePath(), nullptr)));
    TRY(writer.putBackupRecord(record, {}));
    std::erase(earlier, record.relativePath());  // a killed job may have entered the path without storing its record
    BackupSetCleaner cleaner(slfs, plan_, decryptor.get(), *index);
    for (const auto& relativePath : earlier) TRY(cleaner.deleteBackupRecordWithRelativePath(relativePath, nullptr));
    TRY(cleaner.deleteUnreferencedData(BackupSetCleaner::UnknownObjects::stay, {}, nullptr, 0));
    return {};
  }

 private:
  Result<BackupPlan> saveBackupPlan(const BackupPlan& plan) override { return plan_ = plan; }

  Result<Node> node(const std::string& path, BackupSetWriter& writer) {
    const auto status = TRY(FileStatus::ofPath(path));
    Node node{.itemSize = status.size,
              .containedFilesCount = 1,
              .modificationTime = status.modificationTime,
              .changeTime = status.changeTime,
              .creationTime = status.creationTime,
              .mac_st_ino = status.ino,
              .mac_st_mode = static_cast<uint16_t>(status.mode),
              .mac_st_uid = status.uid,
              .mac_st_gid = status.gid};
    const auto put = [&](ByteView blob) -> Result<BlobLoc> {
      auto stored = TRY(writer.putBlob(blob, path, "FOLDER", buffers_, {}));
      return std::move(stored.blobLoc);
    };
    const auto xattrs = TRY(XattrSet::fromPath(path));
    if (xattrs.count()) node.xattrsBlobLocs.push_back(TRY(put(xattrs.toData())));
    const auto acl = TRY(FileACL::aclTextForPath(path));
    if (acl) node.aclBlobLoc = TRY(put(bytesOf(*acl)));

    if (status.isDirectory()) {
      std::vector<Tree::Child> children;
      for (const auto& entry : std::filesystem::directory_iterator(path)) {
        Node child = TRY(this->node(entry.path(), writer));
        children.push_back({entry.path().filename(), std::make_shared<const Node>(std::move(child))});
      }
      const Tree tree(std::move(children));
      node.itemSize = tree.itemSize();
      node.containedFilesCount = tree.containedFilesCount();
      node.treeBlobLoc = TRY(writer.putTree(tree, "FOLDER", buffers_, {}));
    } else if (status.isSymbolicLink()) {
      node.dataBlobLocs.push_back(TRY(put(bytesOf(std::filesystem::read_symlink(path).string()))));
    } else {
      FileInputStream stream(path, 0, status.size);
      const auto chunker = ChunkerFactory::chunkerForInputStream(stream, 3, Provider::ofType("folder"), status.size);
      while (chunker->hasMoreChunks()) {
        const uint64_t length = TRY(chunker->readChunkIntoBuffer(buffers_.plaintextBuffer));
        node.dataBlobLocs.push_back(TRY(put(buffers_.plaintextBuffer.first(length))));
      }
    }
    return node;
  }

  inline static int64_t lastDbId_ = 100;
  inline static int64_t lastSecond_ = 1'700'000'000;
  const int64_t dbId_ = ++lastDbId_;
  const std::string directory_, password_;
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  BackupPlan plan_;
  BufferSet buffers_{"test"};
};

}  // namespace kiv
