#include "platform/MountTable.h"

#include <blkid/blkid.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <linux/btrfs.h>
#include <mntent.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <memory>
#include <ranges>
#include <set>

#include "core/base/Text.h"
#include "core/io/Files.h"

namespace kiv {

namespace {

using Names = std::set<std::string, std::less<>>;

const Names kPseudoTypes = {"autofs",    "binfmt_misc",     "bpf",       "cgroup",   "cgroup2",    "configfs",
                            "debugfs",   "devpts",          "devtmpfs",  "efivarfs", "fuse.lxcfs", "fuse.portal",
                            "fusectl",   "fuse.gvfsd-fuse", "hugetlbfs", "mqueue",   "nfsd",       "nsfs",
                            "proc",      "pstore",          "ramfs",     "resctrl",  "rpc_pipefs", "securityfs",
                            "selinuxfs", "smackfs",         "sysfs",     "tmpfs",    "tracefs"};
const Names kNetworkTypes = {
    "9p",        "afs",        "ceph",   "fuse.ceph", "fuse.curlftpfs", "fuse.gcsfuse", "fuse.glusterfs", "fuse.rclone",
    "fuse.s3fs", "fuse.sshfs", "lustre", "nfs",       "smbfs"};

// Characters that would break the format are written as "\040" in the mount table, as "\x20" in /dev/disk.
std::string unescaped(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    result += text[i];
    if (text[i] != '\\' || text.size() - i < 4) continue;
    const bool isHex = text[i + 1] == 'x';
    uint8_t character = 0;
    std::from_chars(&text[i + (isHex ? 2 : 1)], &text[i] + 4, character, isHex ? 16 : 8);
    result.back() = static_cast<char>(character);
    i += 3;
  }
  return result;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  for (const auto part : std::views::split(text, separator)) parts.emplace_back(part.begin(), part.end());
  return parts;
}

uint32_t numberIn(std::string_view text) {
  uint32_t number = 0;
  std::from_chars(text.begin(), text.end(), number);
  return number;
}

// 36 35 98:0 /root /mount/point ro,noatime master:1 - ext3 /dev/sda1 rw,errors=continue
std::optional<MountedFileSystem> parse(std::string_view line) {
  const auto fields = split(line, ' ');
  const auto dash = std::ranges::find(fields, "-");
  if (dash - fields.begin() < 6 || fields.end() - dash < 4) return std::nullopt;
  const auto device = split(fields[2], ':');
  MountedFileSystem mounted{.id = numberIn(fields[0]),
                            .mountPoint = unescaped(fields[4]),
                            .root = unescaped(fields[3]),
                            .source = unescaped(dash[2]),
                            .type = std::string(dash[1]),
                            .device = makedev(numberIn(device.front()), numberIn(device.back()))};
  if (mounted.type == "cifs" || mounted.type == "smb3") mounted.type = "smbfs";
  if (mounted.type == "nfs4") mounted.type = "nfs";
  mounted.isLocal = !kNetworkTypes.contains(mounted.type);
  for (const std::string_view options : {fields[5], dash[3]}) {
    for (const std::string_view option : split(options, ',')) {
      if (option == "ro") mounted.readOnly = true;
      if (option == "nosuid") mounted.ignoresSetuid = true;
      if (option.starts_with("user_id=")) mounted.owner = numberIn(option.substr(8));
      if (option.starts_with("upperdir=")) mounted.upperDirectory = unescaped(option.substr(9));
    }
  }
  return mounted;
}

bool isPartOfTheSystem(const MountedFileSystem& mounted) {
  // Overlays show what lies in other directories, such as those of running containers; squashfs images hold programs.
  // Snapper mounts its snapshots of a volume in ".snapshots", ZFS those that somebody looks at in ".zfs".
  return mounted.type == "overlay" || mounted.type == "squashfs" ||
         slashed(mounted.mountPoint).contains("/.snapshots/") || mounted.mountPoint.contains("/.zfs/snapshot/") ||
         (mounted.type == "vfat" && (mounted.mountPoint == "/boot/efi" || mounted.mountPoint == "/efi"));
}

// The option that hides a volume is for desktops, so it stands only in fstab: the kernel, and with it the mount table,
// doesn't know it.
Names mountPointsToHide(const std::string& fstab) {
  Names names;
  const std::unique_ptr<FILE, int (*)(FILE*)> file(::setmntent(fstab.c_str(), "re"), ::endmntent);
  mntent entry;
  char buffer[4096];
  while (file && ::getmntent_r(file.get(), &entry, buffer, sizeof(buffer)))
    if (::hasmntopt(&entry, "x-gvfs-hide")) names.insert(entry.mnt_dir);
  return names;
}

// Any user may mount a FUSE file system, and call its source what they like. "fuseblk" doesn't count: only root may
// mount it, from a disk.
bool isUsersFuse(const MountedFileSystem& mounted) {
  return mounted.type == "fuse" || mounted.type.starts_with("fuse.");
}

// A container mounts single files, such as /etc/hosts.
bool isFile(const MountedFileSystem& mounted) {
  std::error_code error;
  return mounted.root != "/" && mounted.isLocal && !isUsersFuse(mounted) &&
         std::filesystem::is_regular_file(mounted.mountPoint, error);
}

// Reads uuid and label from the disk, which needs root.
bool probeNames(MountedFileSystem& mounted) {
  const std::unique_ptr<std::remove_pointer_t<blkid_probe>, void (*)(blkid_probe)> probe(
      ::blkid_new_probe_from_filename(mounted.source.c_str()), ::blkid_free_probe);
  const bool isDisk = probe && ::blkid_probe_get_devno(probe.get()) != 0;
  if (!isDisk || ::blkid_do_safeprobe(probe.get()) != 0) return false;
  const char* value = nullptr;
  if (::blkid_probe_lookup_value(probe.get(), "UUID", &value, nullptr) == 0) mounted.uuid = value;
  if (::blkid_probe_lookup_value(probe.get(), "LABEL", &value, nullptr) == 0) mounted.label = value;
  return true;
}

// btrfs may lie on several disks, and goes on without one of them if it keeps copies. If it doesn't tell its disks,
// there is just the one of the mount table.
std::vector<std::string> devicesOf(const MountedFileSystem& mounted) {
  std::vector<std::string> devices = {mounted.source};
  if (mounted.type != "btrfs") return devices;
  const Descriptor top(::open(mounted.mountPoint.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  btrfs_ioctl_fs_info_args all{};
  ::ioctl(top.get(), BTRFS_IOC_FS_INFO, &all);
  for (uint64_t id = 1; id <= all.max_id; ++id) {
    btrfs_ioctl_dev_info_args device{.devid = id};
    if (::ioctl(top.get(), BTRFS_IOC_DEV_INFO, &device) == 0)
      devices.emplace_back(reinterpret_cast<const char*>(device.path));
  }
  return devices;
}

// The name of the directory's link that leads to the device.
std::optional<std::string> linkTo(const std::string& device, const std::string& directory) {
  struct stat status, linked;
  if (::stat(device.c_str(), &status) != 0) return std::nullopt;
  for (const std::string& name : contentsOfDirectory(directory).value_or(std::vector<std::string>()))
    if (::stat((directory + "/" + name).c_str(), &linked) == 0 && linked.st_rdev == status.st_rdev)
      return unescaped(name);
  return std::nullopt;
}

}  // namespace

bool MountedFileSystem::isPseudo() const {
  return kPseudoTypes.contains(type);
}

Result<std::vector<MountedFileSystem>> readMountTable(const std::string& table) {
  const Bytes text = TRY(contentsOfFile(table));
  std::vector<MountedFileSystem> all;
  Names seen;
  for (const std::string_view line : split(textOf(text), '\n') | std::views::reverse) {
    auto mounted = parse(line);
    // Of several file systems at one mount point, only the last can be reached.
    if (mounted && seen.insert(mounted->mountPoint).second) all.push_back(*std::move(mounted));
  }
  std::ranges::reverse(all);
  return all;
}

Result<bool> isMountPoint(const std::string& path) {
  if (path == "/") return true;  // after chroot, the table may lack "/"
  const auto table = TRY(readMountTable());
  return std::ranges::count(table, path, &MountedFileSystem::mountPoint) > 0;
}

Result<std::string> mountPointOf(const std::string& path) {
  std::string found = "/";  // after chroot, the table may lack "/"
  const auto table = TRY(readMountTable());
  for (const MountedFileSystem& mounted : table)
    if (mounted.type != "autofs" && mounted.mountPoint.size() > found.size() && isAtOrBelow(path, mounted.mountPoint))
      found = mounted.mountPoint;
  return found;
}

Result<std::vector<std::string>> pathsOfDirectory(const std::string& path) {
  const std::string mountPoint = TRY(mountPointOf(path));
  const auto table = TRY(readMountTable());
  const auto own = std::ranges::find(table, mountPoint, &MountedFileSystem::mountPoint);
  if (own == table.end()) return std::vector{path};
  const auto below = [](const std::string& inner, const std::string& outer) {
    return isAtOrBelow(inner, outer) ? std::optional(slashed(inner).substr(slashed(outer).size())) : std::nullopt;
  };
  const std::string directory = stringByAppendingPathComponent(own->root, *below(path, mountPoint));
  std::vector<std::string> paths;
  for (const MountedFileSystem& mounted : table) {
    if (mounted.device != own->device) continue;
    if (const auto inside = below(directory, mounted.root))
      paths.push_back(stringByAppendingPathComponent(mounted.mountPoint, *inside));
    else if (below(mounted.root, directory))
      paths.push_back(mounted.mountPoint);
  }
  return paths;
}

bool isHiddenByMount(const std::string& path) {
  const std::string mountPoint = mountPointOf(path).value_or("/");
  if (mountPoint == "/") return false;
  // A copy of the file system around the mount point has nothing mounted in it.
  const std::string above = std::filesystem::path(mountPoint).parent_path();
  const Descriptor around(::open_tree(AT_FDCWD, above.c_str(), OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC));
  return around && ::faccessat(around.get(), path.substr(slashed(above).size()).c_str(), F_OK, 0) == 0;
}

bool isAutomounted(const std::string& mountPoint) {
  // While the disk is mounted, it hides the file system that mounts it.
  const Bytes table = contentsOfFile("/proc/self/mountinfo").value_or(Bytes());
  return std::ranges::any_of(split(textOf(table), '\n'), [&](std::string_view line) {
    const auto mounted = parse(line);
    return mounted && mounted->mountPoint == mountPoint && mounted->type == "autofs";
  });
}

std::unique_ptr<const MountedFileSystem> diskAt(const std::string& mountPoint) {
  const auto table = readMountTable().value_or(std::vector<MountedFileSystem>());
  const auto found = std::ranges::find(table, mountPoint, &MountedFileSystem::mountPoint);
  if (found == table.end()) return nullptr;
  auto disk = std::make_unique<const MountedFileSystem>(*found);
  // Of one that is gone already, some file systems still show names or empty directories.
  const auto devices = contentsOfDirectory("/sys/dev/block").value_or(std::vector<std::string>());
  const std::string own = fmt::format("{}:{}", major(disk->device), minor(disk->device));
  if (major(disk->device) != 0 && !devices.empty() && !std::ranges::count(devices, own)) return disk;
  // A volume may have been renamed since it was mounted, and another one may have its name now.
  struct stat status;
  const bool isDevice = ::stat(disk->source.c_str(), &status) == 0 && S_ISBLK(status.st_mode) &&
                        (major(disk->device) == 0 || status.st_rdev == disk->device);
  // The device of a card stays with its reader, and that of a disk that the kernel gave up stays, too.
  const bool mayOpen = isDevice && (Descriptor(::open(disk->source.c_str(), O_RDONLY | O_CLOEXEC)) ||
                                    errno == ENOMEDIUM || errno == ENXIO);
  return mayOpen ? std::move(disk) : nullptr;
}

bool wasPulledOut(const MountedFileSystem* disk) {
  if (!disk) return false;
  const auto answers = [&](const std::string& path) {
    const Descriptor device(::open(path.c_str(), O_RDONLY | O_DIRECT | O_CLOEXEC));
    struct stat status;
    if (!device || ::fstat(device.get(), &status) != 0) return false;
    // A card may be back under its old name. btrfs doesn't tell its device.
    if (major(disk->device) != 0 && status.st_rdev != disk->device) return false;
    alignas(4096) char block[4096];  // reading past the memory needs whole blocks
    const auto canRead = [&](off_t place) { return ::pread(device.get(), block, sizeof block, place) == sizeof block; };
    // A disk may work although its first sectors can't be read any more.
    return canRead(0) || (errno == ENODATA && canRead(::lseek(device.get(), 0, SEEK_END) / 2 & ~4095));
  };
  return std::ranges::none_of(devicesOf(*disk), answers);
}

SystemMountTable::SystemMountTable(Files files)
    : files_(std::move(files)), table_(::open(files_.table.c_str(), O_RDONLY | O_CLOEXEC)) {}

Result<std::vector<MountedFileSystem>> SystemMountTable::read() {
  const Names toHide = mountPointsToHide(files_.fstab);
  std::vector<MountedFileSystem> all;
  for (MountedFileSystem& mounted : TRY(readMountTable(files_.table))) {
    const bool isSystemRoot = mounted.mountPoint == "/";
    if (!isSystemRoot && (mounted.isPseudo() || isFile(mounted))) continue;
    mounted.isHidden = !isSystemRoot && (isPartOfTheSystem(mounted) || toHide.contains(mounted.mountPoint));
    mounted.isDiskImage = mounted.source.starts_with("/dev/loop");
    if (mounted.source.starts_with("/dev/") && !isUsersFuse(mounted) && !probeNames(mounted)) {
      mounted.uuid = linkTo(mounted.source, files_.disks + "/by-uuid");
      mounted.label = linkTo(mounted.source, files_.disks + "/by-label");
    }
    all.push_back(std::move(mounted));
  }
  return all;
}

bool SystemMountTable::waitForChange(std::stop_token stop) {
  const Descriptor wake(::eventfd(0, EFD_CLOEXEC));
  const std::stop_callback callback(stop, [&] { ::eventfd_write(wake.get(), 1); });
  while (!stop.stop_requested()) {
    pollfd events[] = {{table_.get(), POLLPRI, 0}, {wake.get(), POLLIN, 0}};
    if (::poll(events, std::size(events), -1) > 0 && events[0].revents) return true;
  }
  return false;
}

}  // namespace kiv
