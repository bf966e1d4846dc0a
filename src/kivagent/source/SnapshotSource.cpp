/*
 * Reads a folder from a snapshot of its volume, and from the live folder what the snapshot lacks.
 * open() decides whether the snapshot can serve and notes the mount points below the folder.
 * FrozenDirectory hands this list down, cut to its own part of the tree, and crosses over to the
 * live folder at a mount point or a nested subvolume; from there on, plain live directories are
 * handed out. What comes from the snapshot has its status adjusted by asLive(), so that it
 * compares with that of the live volume.
 */
#include "kivagent/source/SnapshotSource.h"

#include <fcntl.h>

#include <algorithm>
#include <filesystem>
#include <ranges>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "platform/MountTable.h"

namespace kiv {
namespace {

// The first is the top directory of a subvolume or snapshot, the second the empty directory that a
// snapshot shows in place of a subvolume nested in it.
constexpr uint64_t kSubvolume = 256, kEmptySubvolume = 2;  // inode numbers of btrfs

}  // namespace

class SnapshotSource::FrozenFile final : public File {
 public:
  FrozenFile(const SnapshotSource& source, std::unique_ptr<File> file) : source_(source), file_(std::move(file)) {}

  Result<size_t> read(ByteSpan into) override { return file_->read(into); }
  std::string description() const override { return file_->description(); }
  Result<FileStatus> status() override {
    const FileStatus status = TRY(file_->status());
    return source_.asLive(status);
  }
  std::vector<Hole> holes() override { return file_->holes(); }
  Attributes attributes() override { return file_->attributes(); }

 private:
  const SnapshotSource& source_;
  const std::unique_ptr<File> file_;
};

class SnapshotSource::FrozenDirectory final : public Directory {
 public:
  FrozenDirectory(SnapshotSource& source, FrozenDirectory* parent, const std::string& name,
                  std::unique_ptr<Directory> directory)
      : Directory(parent, name), source_(source), directory_(std::move(directory)) {
    if (!parent) {
      mountPoints_ = source.mountPoints_;
      return;
    }
    // Keeps the mount points below this directory, relative to it. From "/a/b/" and "/c/", the
    // directory "a" takes over "/b/". The closing slash keeps "/ab/" from matching "a".
    const std::string place = "/" + name;
    for (const std::string& other : parent->mountPoints_)
      if (other.starts_with(slashed(place))) mountPoints_.push_back(other.substr(place.size()));
  }

  FileStatus status() override { return source_.asLive(directory_->status()); }
  Result<std::vector<std::string>> names() override { return directory_->names(); }
  Attributes attributes() override { return directory_->attributes(); }

  Result<FileStatus> statusOf(const std::string& name) override {
    if (!isMountPoint(name)) {
      // An error ends the search here, even when the item exists in the live folder: what is newer
      // than the snapshot stays out.
      const FileStatus status = TRY(directory_->statusOf(name));
      if (status.ino != kEmptySubvolume) return source_.asLive(status);
    }
    return TRY(live())->statusOf(name);
  }
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) override {
    if (!isMountPoint(name)) {
      auto directory = TRY(directory_->openDirectory(name));
      // Judged by the opened directory itself, so that the answer belongs to what would be
      // wrapped.
      if (directory->status().ino != kEmptySubvolume)
        return std::make_unique<FrozenDirectory>(source_, this, name, std::move(directory));
    }
    // The result has the live counterpart of this directory as its parent, so this directory must
    // outlive it.
    return TRY(live())->openDirectory(name);
  }
  Result<std::unique_ptr<File>> openFile(const std::string& name) override {
    // A single file can be a mount point too, when another is bound over it.
    if (isMountPoint(name)) return TRY(live())->openFile(name);
    auto file = TRY(directory_->openFile(name));
    return std::make_unique<FrozenFile>(source_, std::move(file));
  }
  Result<Link> readLink(const std::string& name) override {
    Link link = TRY(directory_->readLink(name));
    link.status = source_.asLive(link.status);
    return link;
  }

 private:
  bool isMountPoint(const std::string& name) const {
    // "b" matches "/b/" but not "/b/c/", which lies deeper.
    return !mountPoints_.empty() && std::ranges::count(mountPoints_, "/" + name + "/");
  }

  // The same directory in the live folder, opened when it is first needed.
  Result<Directory*> live() {
    const std::lock_guard lock(source_.mutex_);
    // Collects the directories up to the nearest one with an open counterpart, then opens theirs
    // from the top down. If only that of "/a" is open, "/a/b/c" collects c and b, and opens b,
    // then c. A loop does this because recursion could exhaust the stack in deep trees. After a
    // failure, those already opened are kept, and the next call goes on from there.
    std::vector<FrozenDirectory*> closed;
    for (auto* directory = this; directory && !directory->live_;
         directory = static_cast<FrozenDirectory*>(directory->parent_))
      closed.push_back(directory);
    for (FrozenDirectory* directory : std::views::reverse(closed)) {
      const auto* parent = static_cast<FrozenDirectory*>(directory->parent_);
      Source& above = parent ? static_cast<Source&>(*parent->live_) : source_.live_;
      directory->live_ = TRY(above.openDirectory(directory->name_));
    }
    return live_.get();
  }

  SnapshotSource& source_;
  const std::unique_ptr<Directory> directory_;
  MountPoints mountPoints_;
  std::unique_ptr<Directory> live_;  // null until it is needed
};

std::unique_ptr<Source> SnapshotSource::open(const std::string& folder, std::shared_ptr<const APFSSnapshot> snapshot) {
  const std::string& mountPoint = snapshot->underlyingVolumeMountPoint();
  const auto volume = FileStatus::ofPath(mountPoint);
  const auto mounted = readMountTable();
  // A link on the way to the folder may lead out of the snapshot.
  const Descriptor item(::open(folder.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  std::error_code error;
  // Asked through the held descriptor, so that path and status belong to the same item even if
  // names change meanwhile.
  const std::string path = std::filesystem::read_symlink(heldPath(item.get()), error);
  // Two conditions must hold below: the device number rules out other volumes, and the path must
  // begin with the mount point, which the constructor cuts off. If something can't be found out,
  // the folder is read live.
  const auto status = FileStatus::ofDescriptor(item.get());
  // Each subvolume has a device number of its own.
  if (!volume || !mounted || !status || error || status->dev != volume->dev || !isAtOrBelow(path, mountPoint))
    return std::make_unique<LocalSource>(folder);

  std::unique_ptr<SnapshotSource> source(new SnapshotSource(path, std::move(snapshot), *volume));
  // For the folder "/home/a", start has 8 characters, and the mount point "/home/a/b/c" is cut at
  // 7 and noted as "/b/c/".
  const std::string start = slashed(path);
  for (const MountedFileSystem& other : *mounted)
    if (other.mountPoint != path && other.mountPoint.starts_with(start))
      source->mountPoints_.push_back(slashed(other.mountPoint.substr(start.size() - 1)));
  return source;
}

// With a volume at "/home", the folder "/home/a" becomes "a/" below the snapshot's path. Both are
// slashed before the cut, so that a folder which is the mount point itself leaves an empty rest.
// open() has made sure that the folder is at or below the mount point.
SnapshotSource::SnapshotSource(const std::string& folder, std::shared_ptr<const APFSSnapshot> snapshot,
                               const FileStatus& volume)
    : snapshot_(std::move(snapshot)),
      volume_(volume),
      live_(folder),
      frozen_(stringByAppendingPathComponent(
          snapshot_->path(), slashed(folder).substr(slashed(snapshot_->underlyingVolumeMountPoint()).size()))) {}

// A snapshot has another device number and mount id each time, which would make everything look changed.
FileStatus SnapshotSource::asLive(FileStatus status) const {
  status.dev = volume_.dev;
  status.mountId = volume_.mountId;
  // The top directory's change time is when the last snapshot was deleted.
  if (status.ino == kSubvolume) status.changeTime = status.modificationTime;
  return status;
}

Result<bool> SnapshotSource::isFrozen() {
  // A snapshot that is gone must be an error. Otherwise the failing status below would pass for a
  // folder newer than the snapshot, and the run would go on with live files.
  TRY(snapshot_->checkExists());
  const auto status = frozen_.statusOf("/");
  return status && status->ino != kEmptySubvolume;
}

Result<FileStatus> SnapshotSource::statusOf(const std::string& name) {
  if (!TRY(isFrozen())) return live_.statusOf(name);
  const FileStatus status = TRY(frozen_.statusOf(name));
  return asLive(status);
}

Result<std::unique_ptr<Source::Directory>> SnapshotSource::openDirectory(const std::string& name) {
  if (!TRY(isFrozen())) return live_.openDirectory(name);
  auto directory = TRY(frozen_.openDirectory(name));
  // Without a parent, the directory takes the source's whole list of mount points.
  return std::make_unique<FrozenDirectory>(*this, nullptr, name, std::move(directory));
}

Result<std::unique_ptr<Source::File>> SnapshotSource::openFile(const std::string& name) {
  if (!TRY(isFrozen())) return live_.openFile(name);
  auto file = TRY(frozen_.openFile(name));
  return std::make_unique<FrozenFile>(*this, std::move(file));
}

Result<Source::Link> SnapshotSource::readLink(const std::string& name) {
  if (!TRY(isFrozen())) return live_.readLink(name);
  Link link = TRY(frozen_.readLink(name));
  link.status = asLive(link.status);
  return link;
}

}  // namespace kiv
