#include "kivagent/run/PlanScript.h"

#include <unistd.h>

#include <filesystem>
#include <ranges>
#include <set>

#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"
#include "platform/FileACL.h"
#include "platform/FileStatus.h"
#include "platform/MountTable.h"
#include "platform/NameCache.h"
#include "platform/Task.h"

namespace kiv {

namespace {

constexpr std::string_view kAdvice =
    "Make sure only its owner can modify it (for example, chmod 755; for a script that needs root, also sudo chown "
    "root:root) and that the folders above it are owned by root or by the script's owner and aren't writable by other "
    "users. A script owned by root runs as root; a script owned by another user runs as that user.";

std::unexpected<Error> refuse(std::string text, int64_t code = -1) {
  return fail("BackupRunnerErrorDomain", code, std::move(text));
}

// A user or group that may change the script: root, the administrators, or the script's owner.
struct Trusted {
  explicit Trusted(uid_t owner) : owner(owner) {}

  bool user(std::optional<uid_t> uid) const { return uid == 0u || uid == owner; }
  bool group(std::optional<gid_t> gid) {
    return gid == 0u || (gid && gid == names.gidForGroupName(std::string(settings::kAdministratorsGroup)));
  }

  const uid_t owner;
  NameCache names;
};

// How somebody else could change the file or folder, or nothing.
std::optional<std::string_view> problemOf(const std::string& path, const FileStatus& status, Trusted& trusted) {
  constexpr std::string_view kGroup = "is writable by its group";
  if (status.mode & S_IWOTH) return "is writable by all users";
  const auto acl = FileACL::aclTextForPath(path);
  if (!acl) return "has an access control list that can't be read";
  // With an ACL, the group's bits are the mask: the most that any of its entries can give.
  if (!(status.mode & S_IWGRP)) return std::nullopt;
  if (!*acl) return trusted.group(status.gid) ? std::nullopt : std::optional(kGroup);

  for (const auto part : std::views::split(**acl, '\n')) {  // "user:name:rwx"; without a name, the file's own
    const std::string_view line(part.begin(), part.end());
    const size_t first = line.find(':'), last = line.rfind(':');
    if (line.starts_with("default:") || line.starts_with("mask:") || !line.substr(last + 1).contains('w')) continue;
    const std::string_view kind = line.substr(0, first);
    const std::string name(first < last ? line.substr(first + 1, last - first - 1) : "");
    if (kind == "group" && name.empty() && !trusted.group(status.gid)) return kGroup;
    if (name.empty()) continue;
    if (kind == "user" ? !trusted.user(trusted.names.uidForUserName(name))
                       : !trusted.group(trusted.names.gidForGroupName(name)))
      return "has an access control entry that lets other users modify it";
  }
  return std::nullopt;
}

// Fails if root can't rely on the owners that the script's file system shows.
Result<> checkVolume(const std::string& path) {
  static const std::set<std::string, std::less<>> kWithoutOwners = {"exfat", "fuseblk", "hfs", "msdos",
                                                                    "ntfs",  "ntfs3",   "vfat"};
  const auto table = readMountTable();
  if (!table) return refuse(fmt::format("script '{}': cannot check its volume: {}", path, table.error().description()));
  const MountedFileSystem* volume = nullptr;
  for (const MountedFileSystem& mounted : *table)
    if (path.starts_with(slashed(mounted.mountPoint)) &&
        (!volume || mounted.mountPoint.size() > volume->mountPoint.size()))
      volume = &mounted;
  if (!volume) return refuse(fmt::format("script '{}': cannot check its volume: not mounted", path));

  std::string_view reason;
  if (!volume->isLocal)
    reason = "is on a network volume";
  else if (kWithoutOwners.contains(volume->type))
    reason = "is on a volume that ignores ownership";
  else if (volume->ignoresSetuid)
    reason = "is on a volume mounted with nosuid";
  else if (volume->owner != 0)
    reason = "is on a volume mounted by a user other than root";
  else
    return {};
  return refuse(fmt::format("Refusing to run script '{}' as root: it {} ({}). Move it to the startup disk, for example "
                            "/usr/local/sbin, owned by root:root with mode 755.",
                            path, reason, volume->mountPoint));
}

}  // namespace

Result<PlanScript> validatedScript(const std::string& writtenPath) {
  std::set<std::optional<uid_t>> linkMakers;
  const auto item = openItem(writtenPath, [&](auto maker) {
    linkMakers.insert(maker);
    return true;
  });
  if (!item) {
    const bool isMissing = item.error().isNotFound() || item.error().code() == posix::kENOTDIR;
    return refuse(isMissing ? fmt::format("script '{}' does not exist", writtenPath)
                            : fmt::format("script '{}': {}", writtenPath, item.error().description()));
  }
  std::error_code ignored;
  const std::string path = std::filesystem::read_symlink(heldPath(item->get()), ignored);
  const auto file = FileStatus::ofPath(path);
  if (!file) return refuse(fmt::format("script '{}': {}", writtenPath, file.error().description()));
  if (file->isDirectory()) return refuse(fmt::format("script '{}' is not a file", writtenPath));
  if (!file->isRegularFile()) return refuse(fmt::format("script '{}' is not a regular file", writtenPath));

  Trusted trusted(file->uid);
  // Without this check, the owner of a link could choose a script that runs with the rights of another user.
  for (const auto maker : linkMakers)
    if (!trusted.user(maker) && maker != ::geteuid())
      return refuse(
          fmt::format("Refusing to run script '{}': '{}' leads there through a link of another user. Name the "
                      "script itself instead.",
                      path, writtenPath));
  if (const auto problem = problemOf(path, *file, trusted))
    return refuse(fmt::format("Refusing to run script '{}': it {}. {}", path, *problem, kAdvice));
  if (file->uid == 0) TRY(checkVolume(path));

  for (std::string folder = path; folder != "/";) {
    folder = stringByDeletingLastPathComponent(folder);
    const auto status = FileStatus::ofPath(folder);
    if (!status)
      return refuse(fmt::format("script '{}': cannot check folder {}: {}", path, folder, status.error().description()));
    if (!status->isDirectory()) return refuse(fmt::format("script '{}': {} is not a folder", path, folder));
    if (!trusted.user(status->uid))
      return refuse(
          fmt::format("Refusing to run script '{}': folder {} is owned by a different user than the script. {}", path,
                      folder, kAdvice));
    if (const auto problem = problemOf(folder, *status, trusted))
      return refuse(fmt::format("Refusing to run script '{}': folder {} {}. {}", path, folder, *problem, kAdvice));
  }
  return PlanScript{path, file->uid};
}

Result<> runScript(const std::string& writtenPath, const std::function<void(std::string_view line)>& writeLine) {
  const auto [path, ownerUID] = TRY(validatedScript(writtenPath));
  Task task(path);
  task.handleLines([&](std::string_view line) {
    if (!line.empty() && isUTF8(line)) writeLine(line);
  });

  std::optional<std::string> userName;
  if (ownerUID != 0 && ownerUID != ::geteuid()) {
    userName = NameCache().userNameForUID(ownerUID);
    if (!userName)
      return refuse(fmt::format("Refusing to run script '{}': its owner (uid {}) is not a known user", path, ownerUID));
    task.runAsUser(ownerUID);
  }
  writeLine(fmt::format("Executing script {}{}", path, userName ? " as user " + *userName : ""));

  const auto executed = task.execute();
  if (!executed) LOG_ERROR("failed to run script {}: {}", path, executed.error());
  const int32_t status = executed ? task.exitCode() : 127;  // like a shell that can't run a program
  if (!executed && !userName)
    return refuse(fmt::format("failed to run script {}: {}", path, executed.error().description()));
  if (const auto signal = task.terminationSignal())
    return refuse(fmt::format("script {} was terminated by signal {}", path, *signal));
  if (userName && (status == 126 || status == 127))
    return refuse(fmt::format("failed to run script {} as user {} (exit code {})", path, *userName, status), status);
  if (status != 0) return refuse(fmt::format("script returned exit code {}", status), status);
  writeLine(fmt::format("Successfully executed script {}", path));
  return {};
}

}  // namespace kiv
