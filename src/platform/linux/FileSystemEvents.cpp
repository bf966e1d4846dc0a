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
#include <thread>
#include <unordered_map>
#include <unordered_set>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/Descriptor.h"
#include "platform/FileStatus.h"
#include "platform/MountTable.h"
#include "platform/linux/OpenFiles.h"

namespace kiv {

namespace {

constexpr uint64_t kEvents =
    FAN_CREATE | FAN_DELETE | FAN_MOVED_FROM | FAN_MOVED_TO | FAN_ATTRIB | FAN_MODIFY | FAN_CLOSE_WRITE | FAN_ONDIR;

// File systems to which only this computer writes. FAT is missing: it soon forgets what a handle stands for, and a
// changed directory would look like a deleted one.
const std::set<std::string, std::less<>> kWatchedTypes = {"bcachefs", "btrfs",   "exfat",    "ext2",    "ext3", "ext4",
                                                          "f2fs",     "fuseblk", "hfsplus",  "iso9660", "jfs",  "ntfs3",
                                                          "nilfs2",   "udf",     "squashfs", "xfs",     "zfs"};

std::string keyOf(uint64_t fileSystem, const file_handle& handle) {
  std::string key(reinterpret_cast<const char*>(&fileSystem), sizeof fileSystem);
  return key.append(reinterpret_cast<const char*>(&handle), sizeof handle + handle.handle_bytes);
}

// The item's present path. Fails for paths that are too long.
Result<std::string> pathOf(const Descriptor& item) {
  char path[PATH_MAX];
  const ssize_t length = ::readlink(heldPath(item.get()).c_str(), path, sizeof path);
  if (length < 0) return fail(posixError(errno, "failed to find the path of a changed item"));
  return std::string(path, length);
}

class FanotifyEvents final : public FileSystemEvents {
 public:
  explicit FanotifyEvents(Descriptor group) : group_(std::move(group)) {
    FileSystemChanges ignored;
    followMounts(ignored);
  }

  FileSystemChanges read() override {
    FileSystemChanges changes;
    followMounts(changes);
    readEvents(changes);
    changes.subtrees.insert(changes.subtrees.end(), unwatched_.begin(), unwatched_.end());
    return changes;
  }

  FileSystemChanges openFiles() override {
    // The time is limited, because all plans wait for this.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(3);
    const auto giveUp = [] {
      LOG_INFO("too many files are open or mapped; every directory counts as changed");
      return FileSystemChanges{.subtrees = {"/"}};
    };
    const auto files = filesOpenForWriting(deadline, 64'000'000);
    if (!files) return giveUp();
    FileSystemChanges changes;
    Lookup lookup;
    for (const OpenFile& open : *files) {
      if (std::chrono::steady_clock::now() > deadline) return giveUp();
      const auto mounted =
          std::ranges::find(watched_, open.device, [](const auto& entry) { return entry.second.device; });
      if (mounted == watched_.end()) continue;  // an unwatched disk counts as changed anyway, or has no path here
      struct {
        file_handle handle{.handle_bytes = MAX_HANDLE_SZ, .handle_type = 0};
        char bytes[MAX_HANDLE_SZ];
      } found;
      int mountId = 0;
      const Descriptor file(::open(open.path.c_str(), O_PATH | O_CLOEXEC));
      if (file && ::name_to_handle_at(file.get(), "", &found.handle, &mountId, AT_EMPTY_PATH) == 0)
        addFile(mounted->first, found.handle, "", lookup, changes);
      else if (!open.path.starts_with("/proc/") && !open.path.ends_with(" (deleted)"))
        changes.subtrees.push_back(mounted->second.mountPoint);  // the path is valid in a container only
      // Otherwise the file was closed meanwhile, which is an event.
    }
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

  // What was found out while reading one batch of events. `paths` has the paths of directories by file system and
  // handle, and nothing for those that are gone.
  struct Lookup {
    std::map<FileSystemId, Descriptor> roots;
    std::unordered_map<std::string, std::optional<std::string>> paths;
    std::unordered_set<std::string> files;  // files already looked at, by the same key
    std::set<FileSystemId> whollyChanged;   // file systems that need no more lookups
  };

  static Descriptor openMountTable() { return Descriptor(::open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC)); }

  void followMounts(FileSystemChanges& changes) {
    // Neither the table nor its mark is enough: a disk that went and came back leaves the table as it was, and renaming
    // a directory above a mount point changes the table without a mark.
    pollfd mark{readTable_.get(), POLLPRI, 0};
    const bool isMarked = ::poll(&mark, 1, 0) > 0;
    auto table = readMountTable();
    if (!isMarked && table && *table == table_) return;
    table_ = table.value_or(std::vector<MountedFileSystem>());

    auto before = std::exchange(watched_, {});
    // A mount hides what was there, and shows it again when it goes.
    changes.subtrees.insert(changes.subtrees.end(), unwatched_.begin(), unwatched_.end());
    unwatched_.clear();
    if (!table) {
      LOG_ERROR("failed to read mount table; every directory counts as changed: {}", table.error());
      unwatched_ = {"/"};
      return;
    }
    for (const MountedFileSystem& mounted : table_) {
      // On ZFS, a rollback or a received snapshot changes files without an event.
      if (!watch(mounted, before, changes) || mounted.type == "zfs") unwatched_.push_back(mounted.mountPoint);
      // Many kernels send no events for what is written to this directory through the overlay, as containers do.
      if (mounted.upperDirectory) unwatched_.push_back(*mounted.upperDirectory);
    }
    // After chroot the table may lack the mount that holds everything else.
    const auto isRoot = [](const MountedFileSystem& mounted) { return mounted.mountPoint == "/"; };
    if (std::ranges::none_of(table_, isRoot)) unwatched_.push_back("/");
    for (const auto& [id, mounted] : before) changes.subtrees.push_back(mounted.mountPoint);
    gone_ = std::move(before);
  }

  bool watch(const MountedFileSystem& mounted, std::map<FileSystemId, MountedFileSystem>& before,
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
    watched_[id] = mounted;
    const auto old = before.find(id);
    if (isWatched && old != before.end() && old->second.mountPoint == mounted.mountPoint)
      before.erase(old);
    else
      changes.subtrees.push_back(mounted.mountPoint);
    return true;
  }

  void readEvents(FileSystemChanges& changes) {
    alignas(fanotify_event_info_fid) char buffer[65536];
    Lookup lookup;
    // Only the events until now are read: while others write without a pause, the queue never runs empty. The kernel's
    // count of bytes includes only the fixed part of each event.
    int queued = 0;
    if (::ioctl(group_.get(), FIONREAD, &queued) != 0) queued = INT_MAX;
    for (int left = queued / static_cast<int>(sizeof(fanotify_event_metadata)); left > 0;) {
      const ssize_t length = ::read(group_.get(), buffer, sizeof buffer);
      if (length < 0 && errno == EAGAIN) return;
      if (length < 0) {
        LOG_ERROR("{}", posixError(errno, "error reading file system events; every directory counts as changed"));
        changes.subtrees.emplace_back("/");
        changes.moved.emplace_back("/");
        return;
      }
      for (const char* next = buffer; next < buffer + length;) {
        fanotify_event_metadata event;
        std::memcpy(&event, next, sizeof event);  // events are aligned to 4 bytes, but this struct to 8
        if ((event.mask & FAN_Q_OVERFLOW) || event.event_len == sizeof event) {
          LOG_INFO("file system events were lost; every directory counts as changed");
          changes.subtrees.emplace_back("/");
          changes.moved.emplace_back("/");
        } else {
          add(event, next, lookup, changes);
        }
        next += event.event_len;
        --left;
        ++changes.countOfEvents;
      }
    }
  }

  // An event names the directory and the item in it, and has the item's own handle. Either may be missing.
  void add(const fanotify_event_metadata& event, const char* bytes, Lookup& lookup, FileSystemChanges& changes) {
    const bool isMovedDirectory = (event.mask & FAN_ONDIR) && (event.mask & FAN_MOVED_TO);
    std::string place;
    bool isNamed = false;
    for (const char* next = bytes + sizeof event; next < bytes + event.event_len;) {
      const auto& info = *reinterpret_cast<const fanotify_event_info_fid*>(next);
      const auto& handle = *reinterpret_cast<const file_handle*>(info.handle);
      FileSystemId id;
      std::memcpy(&id, &info.fsid, sizeof id);
      if (lookup.whollyChanged.contains(id) && !isMovedDirectory) return;
      if (info.hdr.info_type == FAN_EVENT_INFO_TYPE_DFID_NAME) {
        isNamed = true;
        const char* const name = reinterpret_cast<const char*>(handle.f_handle) + handle.handle_bytes;
        if (const auto directory = addDirectory(id, handle, lookup, changes)) place = slashed(*directory) + name;
        // Another directory may have had this name before, and this one may have changed at its former place.
        if (!place.empty() && (event.mask & FAN_ONDIR) && (event.mask & (FAN_CREATE | FAN_MOVED_TO)))
          changes.subtrees.push_back(place);
        if (isMovedDirectory) {
          if (!place.empty())
            changes.moved.push_back(place);
          else if (const auto gone = gone_.find(id); gone != gone_.end() && !watched_.contains(id))
            changes.moved.push_back(gone->second.mountPoint);  // where on the disk it was can't be found any more
        }
      } else if (!(event.mask & FAN_ONDIR) &&
                 (event.mask & (FAN_MODIFY | FAN_CLOSE_WRITE | (isNamed ? FAN_ATTRIB : 0)))) {
        // Without a name, a changed attribute can only be the number of links.
        addFile(id, handle, place, lookup, changes);
      }
      next += info.hdr.len;
    }
  }

  std::optional<std::string> addDirectory(FileSystemId id, const file_handle& handle, Lookup& lookup,
                                          FileSystemChanges& changes) const {
    const auto [found, isNew] = lookup.paths.try_emplace(keyOf(id, handle));
    if (!isNew) return found->second;
    const Descriptor directory = open(id, handle, lookup, changes);
    if (!directory) return std::nullopt;  // deleted, which is an event of the directory above
    if (auto path = pathOf(directory)) {
      changes.directories.push_back(*path);
      found->second = *std::move(path);
    } else {
      addWhole(id, path.error(), lookup, changes);
    }
    return found->second;
  }

  // Adds the directory of a changed file. The event may name a link that is gone since, so the file's path is looked
  // up.
  void addFile(FileSystemId id, const file_handle& handle, const std::string& place, Lookup& lookup,
               FileSystemChanges& changes) const {
    if (lookup.whollyChanged.contains(id) || !lookup.files.insert(keyOf(id, handle)).second) return;
    const Descriptor file = open(id, handle, lookup, changes);
    if (!file) return;
    for (int tries = 0; tries < 3; ++tries) {  // again if the file is renamed just now
      const auto status = FileStatus::ofDescriptor(file.get());
      if (status && status->nlink == 0) return;
      if (!status || status->nlink > 1) break;
      const auto isAt = [&](const std::string& path) {
        const auto found = FileStatus::ofPath(path);
        return found && found->ino == status->ino && found->dev == status->dev;
      };
      if (!place.empty() && isAt(place)) return;
      const auto path = pathOf(file);  // "/" when the kernel doesn't know it
      if (path && isAt(*path)) return changes.directories.push_back(stringByDeletingLastPathComponent(*path));
    }
    addWhole(id, "a file with several links changed", lookup, changes);
  }

  // Gives no descriptor for an item that is gone, or whose whole file system counts as changed.
  Descriptor open(FileSystemId id, const file_handle& handle, Lookup& lookup, FileSystemChanges& changes) const {
    const auto mounted = watched_.find(id);
    if (mounted == watched_.end()) return Descriptor();  // no longer mounted there, which counts as a change
    const std::string& mountPoint = mounted->second.mountPoint;
    // The root is kept open for one batch of events only: longer, it would keep the disk from being unmounted.
    Descriptor& root = lookup.roots[id];
    if (!root) root = Descriptor(::open(mountPoint.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    Descriptor item;
    for (int tries = 0; tries < 10; ++tries) {
      item = Descriptor(::open_by_handle_at(root.get(), const_cast<file_handle*>(&handle), O_PATH | O_CLOEXEC));
      if (item || errno != ENOMEM) break;
      // The number of a deleted file is just being given to a new one.
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    if (!item && errno != ESTALE) addWhole(id, posixError(errno, "failed to find a changed item"), lookup, changes);
    return item;
  }

  template <class Reason>
  void addWhole(FileSystemId id, const Reason& reason, Lookup& lookup, FileSystemChanges& changes) const {
    if (!lookup.whollyChanged.insert(id).second) return;
    const std::string& mountPoint = watched_.at(id).mountPoint;
    LOG_INFO("all of {} counts as changed: {}", mountPoint, reason);
    changes.subtrees.push_back(mountPoint);
  }

  const Descriptor group_;
  // Two descriptors, because the kernel tells each of them only once of a change.
  const Descriptor waitTable_ = openMountTable(), readTable_ = openMountTable();
  // Not touched by waitForEvents(), which runs beside the other functions:
  std::vector<MountedFileSystem> table_;  // at the last look
  std::map<FileSystemId, MountedFileSystem> watched_, gone_;
  std::vector<std::string> unwatched_;  // mount points
};

}  // namespace

Result<std::unique_ptr<FileSystemEvents>> systemFileSystemEvents() {
  Descriptor group(::fanotify_init(
      FAN_CLASS_NOTIF | FAN_CLOEXEC | FAN_NONBLOCK | FAN_UNLIMITED_QUEUE | FAN_REPORT_DFID_NAME_TARGET, O_RDONLY));
  if (!group) return fail(posixError(errno, "file system events are not available"));
  return std::make_unique<FanotifyEvents>(std::move(group));
}

}  // namespace kiv
