#include "platform/FileACL.h"

#include <acl/libacl.h>
#include <fcntl.h>
#include <sys/acl.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <sstream>
#include <string_view>

#include "core/io/Descriptor.h"
#include "core/io/SystemCall.h"
#include "platform/FileStatus.h"

namespace kiv {
namespace {

constexpr std::string_view kDefault = "default:";

struct Free {
  void operator()(void* memory) const { acl_free(memory); }
};
using ACL = std::unique_ptr<std::remove_pointer_t<acl_t>, Free>;

// The ACL library finds names and numbers of users and groups with getpwuid() and the like. When two threads do that at
// once, one gets the other's answer.
std::mutex accountsMutex;

Result<> appendLines(const ACL& acl, const char* prefix, const std::string& path, std::string& text) {
  std::unique_lock lock(accountsMutex);
  const std::unique_ptr<char, Free> lines(acl_to_any_text(acl.get(), prefix, '\n', 0));
  lock.unlock();
  if (!lines) return callFailed("acl_to_text", path, fmt::format("failed to convert ACL of {} to text", path));
  if (*lines) text.append(lines.get()).append("\n");
  return {};
}

// An entry whose user or group is missing here can't be read, and is added to `unknown`. The others must be set all the
// same: without an ACL, the file's mode gives its group all that anybody named in the ACL may do.
ACL fromText(const std::string& text, std::string& unknown) {
  const std::lock_guard lock(accountsMutex);
  if (ACL acl(acl_from_text(text.c_str())); acl) return acl;
  std::string known;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);)
    if (ACL(acl_from_text(line.c_str())))
      known += line + '\n';
    else
      unknown += (unknown.empty() ? "" : ", ") + line;
  return ACL(known.empty() ? nullptr : acl_from_text(known.c_str()));
}

}  // namespace

Result<std::optional<std::string>> FileACL::aclTextForPath(const std::string& path) {
  const Descriptor item(open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!item) return fail(posixError(errno, "failed to get ACL of " + path));
  return aclText(item.get(), path);
}

Result<std::optional<std::string>> FileACL::aclText(int item, const std::string& path) {
  const std::string held = heldPath(item);
  const auto failure = [&] { return fail(posixError(errno, "failed to get ACL of " + path)); };
  const int extended = acl_extended_file(held.c_str());
  if (extended == 0 || (extended < 0 && errno == ENOTSUP)) return std::nullopt;
  if (extended < 0) return failure();

  std::string text;
  const ACL access(acl_get_file(held.c_str(), ACL_TYPE_ACCESS));
  if (!access) return failure();
  TRY(appendLines(access, "", path, text));
  const ACL inherited(acl_get_file(held.c_str(), ACL_TYPE_DEFAULT));
  if (!inherited && errno != EACCES) return failure();  // EACCES: not a directory
  if (inherited) TRY(appendLines(inherited, kDefault.data(), path, text));
  return text;
}

Result<> FileACL::writeACLText(const std::string& text, const std::string& path) {
  // The ACL library follows links. Through a descriptor, the item can't be exchanged for a link to another one.
  const Descriptor item(open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!item && errno == ENOENT) return fail("FileACLErrorDomain", code::kNotFound, path + " not found");
  if (!item) return fail(posixError(errno, path));
  return writeACLText(text, item.get(), path);
}

Result<> FileACL::writeACLText(const std::string& text, int item, const std::string& path) {
  LOG_DEBUG("applying ACL {} to {}", text, path);
  const auto notConverted = [](int number, const std::string& entries) {
    errno = number;
    return callFailed("acl_from_text", entries, fmt::format("failed to convert ACL text '{}' to ACL", entries));
  };
  if (text.starts_with("!#acl")) return notConverted(ENOTSUP, text);  // as macOS begins every text

  std::string accessText, defaultText, unknown;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    if (line.starts_with(kDefault))
      defaultText.append(line.substr(kDefault.size())).append("\n");
    else
      accessText.append(line).append("\n");
  }
  const ACL access = fromText(accessText, unknown), inherited = fromText(defaultText, unknown);
  if (!access || !inherited) return notConverted(EINVAL, unknown);

  const FileStatus status = TRY(FileStatus::ofDescriptor(item));
  const std::string held = heldPath(item);

  int result = acl_set_file(held.c_str(), ACL_TYPE_ACCESS, access.get());
  if (result == 0 && status.isDirectory())
    result = defaultText.empty() ? acl_delete_def_file(held.c_str())
                                 : acl_set_file(held.c_str(), ACL_TYPE_DEFAULT, inherited.get());
  if (result != 0) return callFailed("acl_set", path, fmt::format("failed to set ACL '{}' on {}", text, path));
  if (!unknown.empty()) return notConverted(EINVAL, unknown);
  return {};
}

}  // namespace kiv
