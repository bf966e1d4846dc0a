#include "platform/linux/OpenFiles.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <charconv>
#include <fstream>
#include <map>

#include "core/base/Text.h"
#include "core/io/Files.h"
#include "platform/MountTable.h"

namespace kiv {

namespace {

std::string textOfFile(const std::string& path) {
  std::ifstream file(path);
  std::string text;
  std::getline(file, text, '\0');  // fails in silence when the process has ended
  return text;
}

uint64_t number(std::string_view text, int base = 10) {
  uint64_t value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value, base);
  return value;
}

std::vector<MountedFileSystem> tableOf(const std::string& process) {
  return readMountTable("/proc/" + process + "/mountinfo").value_or(std::vector<MountedFileSystem>());
}

std::vector<std::string> namesIn(const std::string& directory) {
  return contentsOfDirectory(directory).value_or(std::vector<std::string>());  // a process that has ended has none
}

struct Allowance {
  std::chrono::steady_clock::time_point deadline;
  uint64_t bytes;

  bool isLeftAfter(uint64_t used = 0) {
    bytes -= std::min(bytes, used);
    return bytes > 0 && std::chrono::steady_clock::now() < deadline;
  }
};

// The devices of mounts by the mounts' ids. A container's mounts are not in this program's table, only in that of its
// processes.
class Mounts {
 public:
  explicit Mounts(const std::vector<MountedFileSystem>& table) { add(table); }

  dev_t deviceOf(uint64_t mountId, const std::string& process) {
    if (!devices_.contains(mountId)) add(tableOf(process));
    return devices_[mountId];  // 0 when it is mounted nowhere any more
  }

 private:
  void add(const std::vector<MountedFileSystem>& table) {
    for (const MountedFileSystem& mounted : table) devices_[mounted.id] = mounted.device;
  }

  std::map<uint64_t, dev_t> devices_;
};

void addDescriptors(const std::string& process, Mounts& mounts, Allowance& allowance, std::vector<OpenFile>& files) {
  const std::string directory = "/proc/" + process + "/fd/";
  for (const std::string& name : namesIn(directory)) {
    if (!allowance.isLeftAfter()) return;
    const std::string link = directory + name;
    struct stat status;
    char first = 0;  // of a path; sockets and the like have none
    if (::lstat(link.c_str(), &status) != 0 || !(status.st_mode & S_IWUSR) ||
        ::readlink(link.c_str(), &first, 1) != 1 || first != '/')
      continue;
    constexpr std::string_view kMount = "mnt_id:\t";
    const std::string info = textOfFile("/proc/" + process + "/fdinfo/" + name);
    const size_t mount = info.find(kMount);
    if (mount != info.npos)
      files.push_back({link, mounts.deviceOf(number(std::string_view(info).substr(mount + kMount.size())), process)});
  }
}

// 7f5c1a000000-7f5c1a001000 rw-s 00000000 fe:00 131 /path
void addMaps(const std::string& process, Allowance& allowance, std::vector<OpenFile>& files) {
  std::ifstream maps("/proc/" + process + "/maps");
  for (std::string text; std::getline(maps, text) && allowance.isLeftAfter(text.size());) {
    const std::string_view line = text;
    const size_t rights = line.find(' ') + 1, device = line.find(' ', rights + 5) + 1;
    if (!device || line[rights + 1] != 'w' || line[rights + 3] != 's') continue;
    const size_t colon = line.find(':', device);
    files.push_back({"/proc/" + process + "/map_files/" + std::string(line.substr(0, rights - 1)),
                     makedev(number(line.substr(device), 16), number(line.substr(colon + 1), 16))});
  }
}

void addLoopDevices(const std::vector<MountedFileSystem>& table, std::vector<OpenFile>& files) {
  for (const std::string& name : namesIn("/sys/block")) {
    const std::string device = "/sys/block/" + name;
    std::string path = textOfFile(device + "/loop/backing_file");
    if (path.empty() || textOfFile(device + "/ro") != "0\n") continue;
    path.pop_back();  // the line feed
    const MountedFileSystem* around = nullptr;
    for (const MountedFileSystem& mounted : table)
      if (path.starts_with(slashed(mounted.mountPoint)) &&
          (!around || mounted.mountPoint.size() > around->mountPoint.size()))
        around = &mounted;
    if (around) files.push_back({path, around->device});
  }
}

}  // namespace

std::optional<std::vector<OpenFile>> filesOpenForWriting(std::chrono::steady_clock::time_point deadline,
                                                         uint64_t mostBytes) {
  Allowance allowance{deadline, mostBytes};
  std::vector<OpenFile> files;
  const auto table = tableOf("self");
  Mounts mounts(table);
  for (const std::string& process : namesIn("/proc")) {
    if (process[0] < '0' || process[0] > '9') continue;
    addDescriptors(process, mounts, allowance, files);
    addMaps(process, allowance, files);
    if (!allowance.isLeftAfter()) return std::nullopt;
  }
  addLoopDevices(table, files);
  return files;
}

}  // namespace kiv
