#include "kivagent/restore/NodeRestoreItem.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "core/io/FDOutputStream.h"
#include "kivagent/restore/RestoreItemWorker.h"
#include "kivagent/restore/TemporaryName.h"
#include "kivagent/restore/TreeRestoreItem.h"
#include "platform/FileACL.h"
#include "platform/MountTable.h"

namespace kiv {
namespace {

constexpr uint64_t kLeastCloned = 65'536;   // smaller files are not worth being remembered
constexpr uint64_t kLargeBlob = 4'000'000;  // a worker gives the memory for larger ones back

bool isZero(ByteView bytes) {
  return bytes.empty() || (bytes[0] == 0 && std::memcmp(bytes.data(), bytes.data() + 1, bytes.size() - 1) == 0);
}

// Writes a file from its start to its end. The recorded holes are hints: zeros in them take no space on the disk.
class SparseWriter {
 public:
  SparseWriter(int file, const Node& node) : file_(file), hole_(node.holes->begin()), end_(node.holes->end()) {}

  Result<> append(ByteView bytes) {
    while (!bytes.empty()) {
      while (hole_ != end_ && position_ >= hole_->offset && position_ - hole_->offset >= hole_->length) ++hole_;
      const bool isInHole = hole_ != end_ && position_ >= hole_->offset;
      uint64_t count = bytes.size();
      if (hole_ != end_)
        count = std::min(count, isInHole ? hole_->length - (position_ - hole_->offset) : hole_->offset - position_);
      const ByteView part = bytes.first(count);
      endsInHole_ = isInHole && isZero(part);
      if (endsInHole_) {
        if (::lseek(file_, static_cast<off_t>(count), SEEK_CUR) < 0) return fail(posixError(errno, "failed to seek"));
      } else {
        TRY(FDOutputStream(file_).writeFully(part));
      }
      position_ += count;
      bytes = bytes.subspan(count);
    }
    return {};
  }
  Result<uint64_t> finish() {
    if (endsInHole_ && ::ftruncate(file_, static_cast<off_t>(position_)) != 0)
      return fail(posixError(errno, "failed to set length"));
    return position_;
  }

 private:
  const int file_;
  std::vector<Hole>::const_iterator hole_;  // the hole at position_, or the next one
  const std::vector<Hole>::const_iterator end_;
  uint64_t position_ = 0;
  bool endsInHole_ = false;
};

// Restores one file or link.
class Writer {
 public:
  Writer(RestoreItemWorker& worker, const NodeRestoreItem& item)
      : worker_(worker),
        restore_(worker.pass.restore),
        node_(item.node()),
        directory_(*item.directory),
        name_(item.name().c_str()),
        path_(item.path()),
        isLink_(S_ISLNK(node_.mac_st_mode)),
        hasOtherNames_(!isLink_ && node_.mac_st_nlink > 1 && node_.mac_st_ino != 0) {
    if (hasOtherNames_) inodeKey_ = RestoredFiles::keyForInode(node_);
  }

  void process() {
    if (const auto done = restoreUnlessKept(); !done) restore_.errorOccurred(done.error(), path_);
  }

 private:
  void log(const std::string& line) { restore_.log(line); }

  Result<> restoreUnlessKept() {
    if (directory_.wasThere() && TRY(keepsWhatIsThere())) return {};

    if (const auto first = hasOtherNames_ ? restore_.hardLinks.find(inodeKey_) : std::nullopt; !first || !link(*first))
      TRY(write());
    ++restore_.filesProcessed;
    return {};
  }

  Result<bool> keepsWhatIsThere() {
    const auto existing = FileStatus::ofItem(directory_.descriptor(), name_);
    if (!existing && !existing.error().isNotFound()) return fail(existing.error());
    if (existing) existing_ = *existing;
    return existing && keepsExisting();
  }

  bool keepsExisting() {
    if (!restore_.overwriteExistingFiles) {
      log(fmt::format("Not overwriting {} {}", existing_->isDirectory() ? "directory" : "file", path_));
      return true;
    }
    const bool isSameKind = isLink_ ? existing_->isSymbolicLink() : existing_->isRegularFile();
    // A damaged file may have kept its time, so a file that the user has selected by its name is always written.
    if (!isSameKind || existing_->size != node_.itemSize || directory_.holdsSelection() ||
        !matchesTimespec(dateFromTimespec(existing_->modificationTime), node_.modificationTime))
      return false;
    // Content that another user may have written must not pass for the owner's. A file of root's that has another name
    // elsewhere must not be given away.
    const Owner owner = worker_.ownerOf(node_);
    if (existing_->uid != owner.uid && (existing_->uid != ::geteuid() || existing_->nlink > 1)) return false;
    if (!setMetadata(owner)) return false;
    if (hasOtherNames_) {
      const auto first = restore_.hardLinks.add(inodeKey_, {path_, *existing_});
      if (first && first->status.ino != existing_->ino) return false;
    }
    log(fmt::format("Not overwriting {} because existing file's modification date and size match", path_));
    return true;
  }

  // Sets the metadata of a file that keeps its content: `chmod -R` or `chown -R` may have changed them by accident.
  bool setMetadata(Owner owner) {
    const Descriptor file(
        ::openat(directory_.descriptor(), name_, O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC | (isLink_ ? O_PATH : O_RDONLY)));
    const auto status = FileStatus::ofDescriptor(file.get());
    if (!status || status->ino != existing_->ino || status->dev != existing_->dev) return false;
    const bool isSame = status->uid == owner.uid && status->gid == owner.gid &&
                        (isLink_ || (status->mode & 07777) == worker_.modeOf(node_));
    const RestoredItem item{node_, file.get(), path_, true};
    if (isSame && !node_.aclBlobLoc && ::fgetxattr(file.get(), FileACL::kOwn, nullptr, 0) <= 0 &&
        !worker_.lacksCapabilities(item))
      return true;
    worker_.applyMetadata(item);
    applyFlags(item);
    return true;
  }

  // --- Making the item ---

  Result<> write() {
    TemporaryName temporary(directory_.descriptor());
    const Descriptor file = TRY(isLink_ ? makeLink(temporary) : makeFile(temporary));
    const RestoredItem item{node_, file.get(), path_, false};
    worker_.applyMetadata(item);
    TRY(worker_.pass.opShouldContinue());  // after a stop, attributes may be missing
    if (!TRY(moveToPlace(temporary, file.get()))) return {};
    if (!isLink_) registerFile(file.get());
    applyFlags(item);
    return {};
  }

  void applyFlags(const RestoredItem& item) {
    if (!hasOtherNames_) return worker_.applyFlags(item);
    const auto status = FileStatus::ofDescriptor(item.descriptor);
    if (!status || (node_.mac_st_flags == 0 && !item.wasThere)) return;
    const std::lock_guard lock(restore_.flagsMutex);
    restore_.flagsToSet.push_back({{path_, *status}, node_});
  }

  Result<Descriptor> makeLink(const TemporaryName& temporary) {
    if (node_.dataBlobLocs.empty()) return fail(RestorePass::errorDomain, -1, "link without a target");
    const ByteView target = TRY(worker_.readBlob(node_.dataBlobLocs.front()));
    if (::symlinkat(std::string(textOf(target)).c_str(), directory_.descriptor(), temporary.text()) != 0)
      return fail(posixError(errno, "failed to create symlink " + path_));
    return open(temporary, O_PATH);
  }

  Result<Descriptor> makeFile(const TemporaryName& temporary) {
    Descriptor file = TRY(open(temporary, O_RDWR | O_CREAT | O_EXCL));
    if (directory_.handsOnACL()) ::fremovexattr(file.get(), FileACL::kOwn);
    if (node_.itemSize >= kLeastCloned && clone(file.get())) return file;
    if (restore_.diskWasFull) TRY(checkRoom(file.get()));

    SparseWriter writer(file.get(), node_);
    uint64_t largest = 0;
    for (const BlobLoc& blobLoc : node_.dataBlobLocs) {
      const ByteView blob = TRY(worker_.readBlob(blobLoc, node_.itemSize));
      TRY(writer.append(blob));
      restore_.bytesProcessed += blob.size();
      largest = std::max(largest, blob.size());
    }
    if (largest > kLargeBlob) worker_.buffers.release(kLargeBlob);
    const uint64_t length = TRY(writer.finish());
    if (length != node_.itemSize) log(fmt::format("{} has {} bytes; {} were recorded", path_, length, node_.itemSize));
    return file;
  }

  // Reading a file that the disk can't hold would take time, and may cost money.
  Result<> checkRoom(int file) {
    struct statvfs volume;
    if (::fstatvfs(file, &volume) != 0) return {};
    const uint64_t free = (::geteuid() == 0 ? volume.f_bfree : volume.f_bavail) * volume.f_frsize;
    uint64_t needed = node_.itemSize;
    for (const Hole& hole : *node_.holes) needed -= std::min(needed, hole.length);
    if (needed > free) return fail(posixError(ENOSPC, "failed to write " + path_));
    return {};
  }

  Result<Descriptor> open(const TemporaryName& temporary, int flags) {
    Descriptor file(::openat(directory_.descriptor(), temporary.text(), flags | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (!file) return fail(posixError(errno, "failed to open " + path_));
    return file;
  }

  // --- Putting it in its place ---

  // Returns false when another program or restore has put an item there meanwhile, and that is kept.
  Result<bool> moveToPlace(TemporaryName& temporary, int file) {
    while (!existing_) {
      if (temporary.moveTo(name_, RENAME_NOREPLACE)) return true;
      if (errno == EINVAL && temporary.moveTo(name_, 0)) return true;
      if (errno != EEXIST) return fail(posixError(errno, "failed to replace " + path_));
      if (TRY(keepsWhatIsThere())) return false;
    }
    // The old item must not go before the new data are on the disk.
    if (!isLink_) TRY(syncToDisk(file, path_));
    if (existing_->isDirectory()) {
      TRY(replaceDirectory(temporary));
      return true;
    }
    if (temporary.moveTo(name_, 0)) return true;
    return fail(posixError(errno, "failed to replace " + path_));
  }

  // Deleting the directory would also delete the files of volumes that are mounted in it.
  Result<> checkNothingIsMountedInDirectory() {
    std::error_code error;
    const auto directory =
        std::filesystem::canonical(fmt::format("{}/{}", heldPath(directory_.descriptor()), name_), error);
    if (error) return fail(posixError(error.value(), "failed to look at " + path_));
    for (const MountedFileSystem& mounted : TRY(readMountTable()))
      if (mounted.mountPoint.starts_with(slashed(directory.string())))
        return fail(RestorePass::errorDomain, -1,
                    fmt::format("Not replacing the directory with a file: {} is mounted in it", mounted.mountPoint));
    return {};
  }

  Result<> replaceDirectory(TemporaryName& temporary) {
    TRY(checkNothingIsMountedInDirectory());
    log(fmt::format("Deleting existing directory {} so we can replace it with a file", path_));
    const int directory = directory_.descriptor();
    std::string aside = temporary.text();
    if (!temporary.moveTo(name_, RENAME_EXCHANGE)) {
      if (errno != EINVAL) return fail(posixError(errno, "failed to replace directory " + path_));
      aside = fmt::format("{}.{}", name_, stringWithRandomCharacters(6));  // to be found if this is interrupted
      if (::renameat(directory, name_, directory, aside.c_str()) != 0)
        return fail(posixError(errno, "failed to replace directory " + path_));
      if (!temporary.moveTo(name_, 0)) {
        const int number = errno;
        ::renameat(directory, aside.c_str(), directory, name_);
        return fail(posixError(number, "failed to replace directory " + path_));
      }
    }
    std::error_code error;
    std::filesystem::remove_all(fmt::format("{}/{}", heldPath(directory), aside), error);
    if (error)  // the new file is restored all the same
      restore_.errorOccurred(
          posixError(error.value(), fmt::format("Failed to delete existing directory {}, now {}", path_, aside)),
          path_);
    return {};
  }

  // --- Using what was restored before ---

  // Links the item to a file that was restored before. Returns false when the item must be written instead.
  bool link(const RestoredFiles::File& first) {
    const Descriptor file = first.open();
    if (!file) return false;
    const int directory = directory_.descriptor();
    TemporaryName temporary(directory);
    const std::string held = heldPath(file.get());
    if (::linkat(AT_FDCWD, held.c_str(), directory, temporary.text(), AT_SYMLINK_FOLLOW) == 0)
      return moveToPlace(temporary, file.get()).has_value();
    LOG_WARN("failed to create hard link; restoring file contents of {}: {}", path_, ::strerrordesc_np(errno));
    return false;
  }

  bool clone(int file) {
    if (!restore_.canClone) return false;
    std::call_once(restore_.clonesWereTried, [&] {  // cloning a file onto itself shows whether the volume can clone
      if (::ioctl(file, FICLONE, file) != 0 && (errno == EOPNOTSUPP || errno == ENOTTY)) restore_.canClone = false;
    });
    if (!restore_.canClone) return false;
    cloneKey_ = RestoredFiles::keyForClone(node_, worker_.ownerOf(node_));
    const auto source = restore_.clones.find(*cloneKey_);
    if (!source) return false;
    const Descriptor from = source->open();
    const auto status = FileStatus::ofDescriptor(from.get());
    // Whoever writes to a file can set back its modification time, but not its change time.
    const bool isUnchanged = status && status->changeTime == source->status.changeTime;
    if (isUnchanged && ::ioctl(file, FICLONE, from.get()) == 0) return true;
    restore_.clones.remove(*cloneKey_);
    return false;
  }

  void registerFile(int file) {
    if (!hasOtherNames_ && !cloneKey_) return;
    const auto status = FileStatus::ofDescriptor(file);
    if (!status) return;
    if (cloneKey_) restore_.clones.add(*cloneKey_, {path_, *status});
    if (!hasOtherNames_) return;
    // Another worker may have written the same file under another name. Where linking fails, both stay.
    existing_ = *status;
    if (const auto first = restore_.hardLinks.add(inodeKey_, {path_, *status})) link(*first);
  }

  RestoreItemWorker& worker_;
  Restore& restore_;
  const Node& node_;
  TreeRestoreItem& directory_;
  const char* const name_;
  const std::string path_;
  const bool isLink_, hasOtherNames_;
  RestoredFiles::Key inodeKey_{};
  std::optional<RestoredFiles::Key> cloneKey_;
  std::optional<FileStatus> existing_;  // the item that has the name now
};

}  // namespace

const Node& NodeRestoreItem::node() const {
  return *directory->child(index).node;
}

const std::string& NodeRestoreItem::name() const {
  return directory->nameOfChild(index);
}

std::string NodeRestoreItem::path() const {
  return name() == "." ? directory->path() : slashed(directory->path()) + name();  // "." is a selected directory
}

void NodeRestoreItem::process(RestoreItemWorker& worker) const {
  if (node().isTree()) return TreeRestoreItem::process(*this, worker);
  if (worker.pass.requestsArchivedObjects)
    worker.requestArchivedObjects(node());
  else
    Writer(worker, *this).process();
  directory->childDidFinish(worker);
}

}  // namespace kiv
