#pragma once

#include <sys/types.h>

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/io/Descriptor.h"

namespace kiv {

// One mounted file system, or a directory of one that is mounted by itself.
struct MountedFileSystem {
  uint64_t id = 0;  // of the mount
  std::string mountPoint;
  std::string root = "/";  // the directory of the file system that is mounted there
  std::string source;      // the path of a device, the address of a share, or just a word
  std::string type;        // "smbfs" and "nfs", whatever their version
  dev_t device = 0;
  std::optional<std::string> uuid;
  std::optional<std::string> label;
  std::optional<std::string> upperDirectory;  // where an overlay keeps what is written to it
  uid_t owner = 0;                            // not 0: the user who mounted it, and mostly nobody else can read it
  bool isLocal = true;
  bool isDiskImage = false;
  bool isHidden = false;  // not meant for users: parts of the system, or marked so
  bool readOnly = false;
  bool ignoresSetuid = false;

  bool operator==(const MountedFileSystem&) const = default;
  bool isPseudo() const;  // keeps nothing of its own that would outlast a restart
};

// All file systems that can be reached, even pseudo ones, in the order in which they were mounted. Asks no disk, so
// `uuid` and `label` are absent.
Result<std::vector<MountedFileSystem>> readMountTable(const std::string& table = "/proc/self/mountinfo");
Result<bool> isMountPoint(const std::string& path);
// The mount point of the file system that holds the path now. A disk that is mounted only on its first use doesn't
// count before.
Result<std::string> mountPointOf(const std::string& path);
// All paths of the directory, since its file system may be mounted in several places.
Result<std::vector<std::string>> pathsOfDirectory(const std::string& path);
// Whether a mounted file system hides an item that was at this path before. Only root can know; for others it is false.
bool isHiddenByMount(const std::string& path);
// Whether the disk at a mount point comes back as soon as somebody uses it.
bool isAutomounted(const std::string& mountPoint);
// The disk that is mounted there. Null where there is none, as with a share, and where its device may not be opened.
std::unique_ptr<const MountedFileSystem> diskAt(const std::string& mountPoint);
// A disk that was pulled out or has failed may stay mounted, and what is in memory can still be read. False for null.
bool wasPulledOut(const MountedFileSystem* disk);

class MountTable {
 public:
  virtual ~MountTable() = default;
  // The file systems that can be reached, in the order in which they were mounted.
  virtual Result<std::vector<MountedFileSystem>> read() = 0;
  // Returns when the table changed since the last call (at the first: since the object was made). False when stopped.
  virtual bool waitForChange(std::stop_token stop) = 0;
};

// This computer's mount table, without pseudo file systems. Asks local disks for their names, but no share: a dead
// server would block the caller. One thread may wait while another reads.
class SystemMountTable final : public MountTable {
 public:
  struct Files {
    std::string table = "/proc/self/mountinfo";
    std::string fstab = "/etc/fstab";
    std::string disks = "/dev/disk";
  };
  explicit SystemMountTable(Files files);
  SystemMountTable() : SystemMountTable(Files()) {}

  Result<std::vector<MountedFileSystem>> read() override;
  bool waitForChange(std::stop_token stop) override;

 private:
  const Files files_;
  const Descriptor table_;  // kept open: the kernel tells each descriptor once of a change
};

}  // namespace kiv
