#pragma once

#include <optional>
#include <string>

#include "core/base/Result.h"

namespace kiv {

// Access control lists as text, one entry a line. Lines that begin with "default:" are the entries that a directory
// hands on to new items in it.
struct FileACL {
  // The extended attributes that hold an item's own list, and the one that it hands on.
  static constexpr const char *kOwn = "system.posix_acl_access", *kInherited = "system.posix_acl_default";

  // Absent for an item that has only its mode, such as every symbolic link, and where the file system has no ACLs.
  static Result<std::optional<std::string>> aclTextForPath(const std::string& path);
  // The same for an item that is held open, for which O_PATH is enough; the path is for messages.
  static Result<std::optional<std::string>> aclText(int item, const std::string& path);

  // Replaces the item's whole ACL. A final symbolic link is not followed, and cannot have one. A missing item is -2;
  // text written on macOS is refused as not supported (POSIX ENOTSUP). If users or groups are missing here, this fails,
  // too, but all other entries are set.
  static Result<> writeACLText(const std::string& text, const std::string& path);
  static Result<> writeACLText(const std::string& text, int item, const std::string& path);
};

}  // namespace kiv
