#pragma once

#include <memory>

#include "kivagent/source/APFSSnapshot.h"
#include "kivagent/source/LocalSource.h"

namespace kiv {

// A folder of this computer, as it was when the snapshot of its volume was taken. Other volumes mounted in the folder,
// and subvolumes in it, are not in the snapshot and are read live.
class SnapshotSource final : public Source {
 public:
  // Gives a live source when the folder itself is not in the snapshot, for instance behind a link to another volume.
  static std::unique_ptr<Source> open(const std::string& folder, std::shared_ptr<const APFSSnapshot> snapshot);

  Result<FileStatus> statusOf(const std::string& name) override;
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) override;
  Result<std::unique_ptr<File>> openFile(const std::string& name) override;
  Result<Link> readLink(const std::string& name) override;

 private:
  class FrozenDirectory;
  class FrozenFile;
  using MountPoints = std::vector<std::string>;  // slashed, below a directory

  SnapshotSource(const std::string& folder, std::shared_ptr<const APFSSnapshot> snapshot, const FileStatus& volume);
  Result<bool> isFrozen();  // false when the folder is newer than the snapshot
  FileStatus asLive(FileStatus status) const;

  const std::shared_ptr<const APFSSnapshot> snapshot_;
  const FileStatus volume_;
  LocalSource live_, frozen_;
  MountPoints mountPoints_;  // of other volumes, in the folder
  std::mutex mutex_;         // guards what FrozenDirectory opened of the live folder
};

}  // namespace kiv
