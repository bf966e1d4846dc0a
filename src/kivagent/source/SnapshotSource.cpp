#include "kivagent/source/SnapshotSource.h"

#include <fcntl.h>

#include <algorithm>
#include <filesystem>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "platform/MountTable.h"

namespace kiv {
namespace {

constexpr uint64_t kSubvolume = 256, kEmptySubvolume = 2;  // inode numbers of btrfs

}  // namespace

class SnapshotSource::FrozenDirectory final : public Directory {
 public:
  FrozenDirectory(SnapshotSource& source, std::string path, std::unique_ptr<Directory> directory)
      : source_(source),
        path_(std::move(path)),
        directory_(std::move(directory)),
        status_(source.asLive(directory_->status())),
        holdsMountPoints_(std::ranges::any_of(source.slashedMountPoints_,
                                              [&](const auto& place) { return place.starts_with(slashed(path_)); })) {}

  const FileStatus& status() const override { return status_; }
  Result<std::vector<std::string>> names() override { return directory_->names(); }
  Result<FileStatus> statusOf(const std::string& name) override {
    if (!holdsMountPoints_) {
      const FileStatus status = TRY(directory_->statusOf(name));
      if (status.ino != kEmptySubvolume) return source_.asLive(status);
    }
    return source_.status(slashed(path_) + name);
  }
  Attributes attributes() override { return directory_->attributes(); }

 private:
  SnapshotSource& source_;
  const std::string path_;
  const std::unique_ptr<Directory> directory_;
  const FileStatus status_;
  const bool holdsMountPoints_;
};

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

std::unique_ptr<Source> SnapshotSource::open(const std::string& folder, std::shared_ptr<const APFSSnapshot> snapshot) {
  const std::string& mountPoint = snapshot->underlyingVolumeMountPoint();
  const auto volume = FileStatus::ofPath(mountPoint);
  const auto mounted = readMountTable();
  // A link on the way to the folder may lead out of the snapshot.
  const Descriptor item(::open(folder.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  std::error_code error;
  const std::string path = std::filesystem::read_symlink(fmt::format("/proc/self/fd/{}", item.get()), error);
  const auto status = FileStatus::ofDescriptor(item.get());
  // Each subvolume has a device number of its own.
  if (!volume || !mounted || !status || error || status->dev != volume->dev ||
      !slashed(path).starts_with(slashed(mountPoint)))
    return std::make_unique<LocalSource>(folder);

  std::unique_ptr<SnapshotSource> source(new SnapshotSource(path, std::move(snapshot), *volume));
  const std::string start = slashed(path);
  for (const MountedFileSystem& other : *mounted)
    if (other.mountPoint != path && other.mountPoint.starts_with(start))
      source->slashedMountPoints_.push_back(slashed(other.mountPoint.substr(start.size() - 1)));
  return source;
}

SnapshotSource::SnapshotSource(const std::string& folder, std::shared_ptr<const APFSSnapshot> snapshot,
                               const FileStatus& volume)
    : snapshot_(std::move(snapshot)),
      volume_(volume),
      live_(folder),
      frozen_(stringByAppendingPathComponent(
          snapshot_->path(), slashed(folder).substr(slashed(snapshot_->underlyingVolumeMountPoint()).size()))) {}

std::optional<FileStatus> SnapshotSource::frozenStatus(const std::string& path) {
  const std::string inside = slashed(path);
  if (std::ranges::any_of(slashedMountPoints_, [&](const auto& place) { return inside.starts_with(place); }))
    return std::nullopt;
  const auto status = frozen_.status(path);
  if (!status || status->ino == kEmptySubvolume) return std::nullopt;
  return asLive(*status);
}

// The numbers of a snapshot are others each time, and would make everything look changed.
FileStatus SnapshotSource::asLive(FileStatus status) const {
  status.dev = volume_.dev;
  status.mountId = volume_.mountId;
  // That of the top directory is the time when the last snapshot was deleted.
  if (status.ino == kSubvolume) status.changeTime = status.modificationTime;
  return status;
}

Result<FileStatus> SnapshotSource::status(const std::string& path) {
  if (const auto status = frozenStatus(path)) return *status;
  return live_.status(path);
}

Result<std::unique_ptr<Source::Directory>> SnapshotSource::openDirectory(const std::string& path) {
  if (!frozenStatus(path)) return live_.openDirectory(path);
  auto directory = TRY(frozen_.openDirectory(path));
  return std::make_unique<FrozenDirectory>(*this, path, std::move(directory));
}

Result<std::unique_ptr<Source::File>> SnapshotSource::openFile(const std::string& path) {
  if (!frozenStatus(path)) return live_.openFile(path);
  auto file = TRY(frozen_.openFile(path));
  return std::make_unique<FrozenFile>(*this, std::move(file));
}

Result<std::string> SnapshotSource::readLink(const std::string& path) {
  return frozenStatus(path) ? frozen_.readLink(path) : live_.readLink(path);
}

Source::Attributes SnapshotSource::attributes(const std::string& path) {
  return frozenStatus(path) ? frozen_.attributes(path) : live_.attributes(path);
}

}  // namespace kiv
