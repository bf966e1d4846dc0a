#include "platform/ShareMounter.h"

#include <fmt/format.h>
#include <sys/mount.h>

#include <cerrno>

#include "core/base/ZoLog.h"
#include "platform/Task.h"

namespace kiv {

namespace {

// The options of the mount, but for the password.
Result<std::string> optionsFor(const NetworkShare& share) {
  std::string options = "nosuid,nodev,noexec,file_mode=0600,dir_mode=0700";
  const std::string username = share.username.value_or("");
  if (username.empty()) {
    options += ",guest";
  } else {
    const size_t backslash = username.find('\\');
    if (backslash != username.rfind('\\'))
      return fail(ShareMounter::errorDomain, -1, "unexpected username: " + username);
    if (backslash != username.npos) options += ",domain=" + username.substr(0, backslash);
    options += ",username=" + username.substr(backslash + 1);  // npos + 1 is 0
  }
  // A comma or line end in these texts would let the user add mount options.
  for (const std::string& text : {username, share.uncPath})
    if (text.find_first_of(std::string_view(",\n\r\0", 4)) != text.npos)
      return fail(ShareMounter::errorDomain, -1,
                  fmt::format("a network share can't be mounted with a comma or line end in {:?}", text));
  return options;
}

// The mount program writes lines such as "mount error(13): Permission denied", and advice to read its manual.
Error errorOf(const Task& task) {
  constexpr std::string_view kStart = "mount error";
  const std::string_view output = textOf(task.stderrData());
  LOG_ERROR("mount output: {}", output);
  const size_t start = output.find(kStart);
  const size_t colon = output.find(": ", start);
  if (start == output.npos || colon == output.npos)
    return {ShareMounter::errorDomain, task.exitCode(),
            output.empty() ? "(no error information available)" : std::string(output)};
  const std::string text(output.substr(colon + 2, output.find('\n', colon) - colon - 2));
  if (output.substr(start + kStart.size()).starts_with(fmt::format("({})", EACCES)))
    return {kPosixErrorDomain, posix::kEAUTH, text};
  const bool isSilent = output.substr(start + kStart.size()).starts_with(fmt::format("({})", EINPROGRESS));
  return {ShareMounter::errorDomain, task.exitCode(), isSilent ? "The server doesn't answer" : text};
}

}  // namespace

Result<> ShareMounter::unmount(const std::string& mountPoint, bool force) {
  if (::umount2(mountPoint.c_str(), force ? MNT_FORCE | MNT_DETACH : 0) == 0) return {};
  return fail(posixError(errno, "failed to unmount " + mountPoint));
}

Result<> SystemShareMounter::mount(const NetworkShare& share, const std::string& mountPoint) {
  if (share.protocol == "afp") return fail(errorDomain, -1, "AFP shares can't be mounted on this system; use SMB");
  if (share.protocol != "smb") return fail(errorDomain, -1, "unknown protocol: " + share.protocol);
  const std::string options = TRY(optionsFor(share));
  Task task(program_, {share.uncPath, mountPoint, "-o", options});
  // Arguments can be read by every user of the computer. Without any password the program would ask for one.
  task.addEnvironment("PASSWD", share.password.value_or(""));
  TRY(task.execute());
  if (task.exitCode() != 0) return fail(errorOf(task));
  return {};
}

}  // namespace kiv
