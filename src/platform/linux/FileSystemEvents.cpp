#include "platform/FileSystemEvents.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/fanotify.h>
#include <sys/ioctl.h>
#include <sys/statfs.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <map>
#include <set>
#include <unordered_map>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/Descriptor.h"
#include "platform/FileStatus.h"
#include "platform/MountTable.h"

namespace kiv {

namespace {

constexpr uint64_t kEvents =
    FAN_CREATE | FAN_DELETE | FAN_MOVED_FROM | FAN_MOVED_TO | FAN_ATTRIB | FAN_MODIFY | FAN_CLOSE_WRITE | FAN_ONDIR;

// Only this computer writes to these.
const std::set<std::string, std::less<>> kWatchedTypes = {
    "bcachefs", "btrfs", "exfat", "ext2",   "ext3", "ext4", "f2fs",     "fuseblk", "hfsplus", "iso9660",
    "jfs",      "msdos", "ntfs3", "nilfs2", "udf",  "vfat", "squashfs", "xfs",     "zfs"};

class FanotifyEvents final : public FileSystemEvents {
 public:
  explicit FanotifyEvents(Descriptor group) : group_(std::move(group)) {
    FileSystemChanges ignored;
    followMounts(ignored);
  }

  FileSystemChanges read() override {
    FileSystemChanges changes;
    pollfd table{readTable_.get(), POLLPRI, 0};
    if (::poll(&table, 1, 0) > 0) followMounts(changes);
    readEvents(changes);
    changes.subtrees.insert(changes.subtrees.end(), unwatched_.begin(), unwatched_.end());
    return changes;
  }

  bool waitForEvents(std::stop_token stop) override {
    const Descriptor wake(::eventfd(0, EFD_CLOEXEC));
    const std::stop_callback callback(stop, [&] { ::eventfd_write(wake.get(), 1); });
    while (!stop.stop_requested()) {
      pollfd events[] = {{group_.get(), POLLIN, 0}, {waitTable_.get(), POLLPRI, 0}, {wake.get(), POLLIN, 0}};
      if (::poll(events, std::size(events), -1) > 0 && (events[0].revents || events[1].revents)) return true;
    }
    return false;
  }

 private:
  using FileSystemId = uint64_t;

  // What was found during one reading: by file system and handle, the path of a directory, or nothing for one that is
  // gone.
  struct Lookup {
    std::map<FileSystemId, Descriptor> roots;
    std::unordered_map<std::string, std::optional<std::string>> paths;
    std::set<FileSystemId> changedThroughLinks;
  };

  static Descriptor openMountTable() { return Descriptor(::open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC)); }

  void followMounts(FileSystemChanges& changes) {
    auto before = std::exchange(watched_, {});
    // A mount hides what was there, and shows it again when it goes.
    changes.subtrees.insert(changes.subtrees.end(), unwatched_.begin(), unwatched_.end());
    unwatched_.clear();
    const auto table = readMountTable();
    if (!table) {
      LOG_ERROR("failed to read mount table; every directory counts as changed: {}", table.error());
      unwatched_ = {"/"};
      return;
    }
    for (const MountedFileSystem& mounted : *table)
      if (!watch(mounted, before, changes)) unwatched_.push_back(mounted.mountPoint);
    // After chroot the table may lack the mount that holds everything else.
    const auto isRoot = [](const MountedFileSystem& mounted) { return mounted.mountPoint == "/"; };
    if (std::ranges::none_of(*table, isRoot)) unwatched_.push_back("/");
    for (auto& [id, mountPoint] : before) changes.subtrees.push_back(std::move(mountPoint));
  }

  bool watch(const MountedFileSystem& mounted, std::map<FileSystemId, std::string>& before,
             FileSystemChanges& changes) {
    const char* const path = mounted.mountPoint.c_str();
    struct statfs status;
    if (mounted.root != "/" || !kWatchedTypes.contains(mounted.type) || ::statfs(path, &status) != 0) return false;
    FileSystemId id;
    static_assert(sizeof id == sizeof status.f_fsid);
    std::memcpy(&id, &status.f_fsid, sizeof id);
    if (watched_.contains(id)) return false;  // mounted a second time, or a copy of that disk

    // Removing an event that was never asked for tells whether the file system stayed mounted since the last look.
    const bool isWatched =
        ::fanotify_mark(group_.get(), FAN_MARK_REMOVE | FAN_MARK_FILESYSTEM, FAN_ACCESS, 0, path) == 0;
    if (::fanotify_mark(group_.get(), FAN_MARK_ADD | FAN_MARK_FILESYSTEM, kEvents, 0, path) != 0) {
      LOG_INFO("{}", posixError(errno, "changes can't be watched on " + mounted.mountPoint));
      return false;
    }
    watched_[id] = mounted.mountPoint;
    const auto old = before.find(id);
    if (isWatched && old != before.end() && old->second == mounted.mountPoint)
      before.erase(old);
    else
      changes.subtrees.push_back(mounted.mountPoint);
    return true;
  }

  void readEvents(FileSystemChanges& changes) {
    alignas(fanotify_event_info_fid) char buffer[65536];
    Lookup lookup;
    // Those until now. While others write without a pause, the queue never runs empty, and this would have no end. The
    // kernel counts only the fixed part of each event.
    int queued = 0;
    if (::ioctl(group_.get(), FIONREAD, &queued) != 0) queued = INT_MAX;
    for (int left = queued / static_cast<int>(sizeof(fanotify_event_metadata)); left > 0;) {
      const ssize_t length = ::read(group_.get(), buffer, sizeof buffer);
      if (length < 0 && errno == EAGAIN) return;
      if (length < 0) {
        LOG_ERROR("{}", posixError(errno, "error reading file system events; every directory counts as changed"));
        changes.subtrees.emplace_back("/");
        return;
      }
      for (const char* next = buffer; next < buffer + length;) {
        fanotify_event_metadata event;
        std::memcpy(&event, next, sizeof event);  // aligned to 4 bytes, but this takes 8
        if ((event.mask & FAN_Q_OVERFLOW) || event.event_len == sizeof event) {
          LOG_INFO("file system events were lost; every directory counts as changed");
          changes.subtrees.emplace_back("/");
        } else {
          add(event.mask, *reinterpret_cast<const fanotify_event_info_fid*>(next + sizeof event), lookup, changes);
        }
        next += event.event_len;
        --left;
      }
    }
  }

  void add(uint64_t mask, const fanotify_event_info_fid& info, Lookup& lookup, FileSystemChanges& changes) {
    const auto* handle = reinterpret_cast<const file_handle*>(info.handle);
    const char* const name = reinterpret_cast<const char*>(handle->f_handle) + handle->handle_bytes;
    const char* const key = reinterpret_cast<const char*>(&info.fsid);
    FileSystemId id;
    std::memcpy(&id, &info.fsid, sizeof id);

    const auto [found, isNew] = lookup.paths.try_emplace(std::string(key, name));
    std::optional<std::string>& path = found->second;
    if (isNew) {
      path = pathOf(id, *handle, lookup, changes);
      if (path) changes.directories.push_back(*path);
    }
    // The directory may be another one than was known under this name, and changed where it was before.
    if (path && (mask & FAN_ONDIR) && (mask & (FAN_CREATE | FAN_MOVED_TO)))
      changes.subtrees.push_back(stringByAppendingPathComponent(*path, name));
    if (path && !(mask & FAN_ONDIR) && (mask & (FAN_ATTRIB | FAN_MODIFY | FAN_CLOSE_WRITE)) &&
        !lookup.changedThroughLinks.contains(id)) {
      const auto file = FileStatus::ofPath(*path + "/" + name);
      if (!file || file->nlink < 2) return;
      lookup.changedThroughLinks.insert(id);
      changes.subtrees.push_back(watched_[id]);
    }
  }

  std::optional<std::string> pathOf(FileSystemId id, const file_handle& handle, Lookup& lookup,
                                    FileSystemChanges& changes) const {
    const auto mountPoint = watched_.find(id);
    if (mountPoint == watched_.end()) return std::nullopt;  // no longer mounted there, which counts as a change
    // Not kept open for long: it would keep the disk from being unmounted.
    Descriptor& root = lookup.roots[id];
    if (!root) root = Descriptor(::open(mountPoint->second.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const Descriptor directory(::open_by_handle_at(root.get(), const_cast<file_handle*>(&handle), O_PATH | O_CLOEXEC));
    if (!directory && errno == ESTALE) return std::nullopt;  // deleted, which is an event of the directory above
    char path[PATH_MAX];
    const ssize_t length = ::readlink(fmt::format("/proc/self/fd/{}", directory.get()).c_str(), path, sizeof path);
    if (length > 0) return std::string(path, length);
    LOG_INFO("{}", posixError(errno, "failed to find a changed directory on " + mountPoint->second));
    changes.subtrees.push_back(mountPoint->second);
    return std::nullopt;
  }

  const Descriptor group_;
  const Descriptor waitTable_ = openMountTable(), readTable_ = openMountTable();  // each has a change mark of its own
  // Touched only by the thread that reads the events:
  std::map<FileSystemId, std::string> watched_;  // where they are mounted
  std::vector<std::string> unwatched_;           // mount points
};

}  // namespace

Result<std::unique_ptr<FileSystemEvents>> systemFileSystemEvents() {
  Descriptor group(::fanotify_init(
      FAN_CLASS_NOTIF | FAN_CLOEXEC | FAN_NONBLOCK | FAN_UNLIMITED_QUEUE | FAN_REPORT_DFID_NAME, O_RDONLY));
  if (!group) return fail(posixError(errno, "file system events are not available"));
  return std::make_unique<FanotifyEvents>(std::move(group));
}

}  // namespace kiv
