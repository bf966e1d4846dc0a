#pragma once

#include <memory>

#include "kivagent/source/APFSSnapshot.h"
#include "kivagent/source/LocalSource.h"

namespace kiv {

// A folder of this computer, as it was when the snapshot of its volume was taken. Other volumes that are mounted in it,
// and subvolumes of their own, are not in the snapshot and are read live.
class SnapshotSource final : public Source {
 public:
  // A live source when the folder is not in the snapshot itself, as behind a link to another volume.
  static std::unique_ptr<Source> open(const std::string& folder, std::shared_ptr<const APFSSnapshot> snapshot);

  Result<FileStatus> status(const std::string& path) override;
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& path) override;
  Result<std::unique_ptr<File>> openFile(const std::string& path) override;
  Result<std::string> readLink(const std::string& path) override;
  Attributes attributes(const std::string& path) override;

 private:
  class FrozenDirectory;
  class FrozenFile;

  SnapshotSource(const std::string& folder, std::shared_ptr<const APFSSnapshot> snapshot, const FileStatus& volume);
  std::optional<FileStatus> frozenStatus(const std::string& path);  // nothing for what is read live
  FileStatus asLive(FileStatus status) const;

  const std::shared_ptr<const APFSSnapshot> snapshot_;
  const FileStatus volume_;
  LocalSource live_, frozen_;
  std::vector<std::string> slashedMountPoints_;  // of other volumes, in the folder
};

}  // namespace kiv
