#pragma once

#include "backupset/index/TestIndex.h"
#include "backupset/read/TestLocation.h"
#include "backupset/write/BackupSetWriter.h"

namespace kiv {

// A writer of a set that has a real index and an object store in memory.
class BackupSetWriterTest : public TestLocation, public TestIndex {
 protected:
  BackupSetWriterTest() { start(); }

  // Begins with a new writer, as the next job does.
  void start(bool validate = false, std::optional<int64_t> objectLockDays = {}) {
    BackupPlan plan{.planUUID = uuid_, .objectLockDays = objectLockDays};
    plan.backupFolderPlansByUUID = {{"A", {.backupFolderUUID = "A", .blobStorageClass = "STANDARD"}},
                                    {"B", {.backupFolderUUID = "B", .blobStorageClass = "STANDARD"}},
                                    {"G", {.backupFolderUUID = "G", .blobStorageClass = "GLACIER"}},
                                    {"X", {.backupFolderUUID = "X", .blobStorageClass = "unheard of"}}};
    writer_.emplace(slfs_, plan, encryptor_.get(), decryptor_.get(), 2, *db_, validate);
  }
  Result<BackupSetWriter::PutBlob> put(ByteView blob, const std::string& folder = "A") {
    return writer_->putBlob(blob, "test", folder, buffers_, {});
  }
  Result<BackupSetWriter::PutBlob> put(std::string_view text, const std::string& folder = "A") {
    return put(bytesOf(text), folder);
  }
  BlobLoc putTree(std::string name, Node node, const std::string& folder = "A") {
    const Tree tree({{std::move(name), std::make_shared<const Node>(std::move(node))}});
    return writer_->putTree(tree, folder, buffers_, {}).value();
  }
  BackupRecord record(const BlobLoc& root, int seconds = 0, const std::string& folder = "A") const {
    return {.isComplete = true,
            .backupFolderUUID = folder,
            .backupPlanUUID = uuid_,
            .creationDate = dateFromSeconds(1'700'000'000 + seconds),
            .storageClass = "STANDARD",
            .node = std::make_shared<const Node>(Node{.treeBlobLoc = root})};
  }
  std::string read(const BlobLoc& blobLoc) {
    BlobLocReader reader(slfs_, uuid_, decryptor_.get());
    const auto bytes = reader.readBlob(blobLoc, buffers_, nullptr, nullptr);
    return bytes ? std::string(textOf(*bytes)) : bytes.error().description();
  }
  std::vector<std::string> files() const {
    std::vector<std::string> paths;
    for (const auto& [path, contents] : fs_->files) paths.push_back(path);
    return paths;
  }

  const std::shared_ptr<const KeySet> keySet_ =
      std::make_shared<const KeySet>(KeySet::withRandomKeys(SecretBytes(72, 1)));
  std::unique_ptr<Encryptor> encryptor_ = Encryptor::create(keySet_).value();
  std::unique_ptr<Decryptor> decryptor_ = Decryptor::create(keySet_).value();
  BufferSet buffers_{"test"};
  std::optional<BackupSetWriter> writer_;
};

}  // namespace kiv
