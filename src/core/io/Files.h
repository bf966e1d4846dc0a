#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/io/Descriptor.h"
#include "core/io/InputStream.h"
#include "core/io/OutputStream.h"

// Files and directories as wholes. Any thread may call these.
namespace kiv {

struct Owner {
  uid_t uid;
  gid_t gid;
};

// Puts a new file in the place of what is there, or leaves that as it was. Nobody ever sees it half-written or with
// another mode (exactly this one, whatever the umask) or owner, and on return it outlasts a power cut. The directory
// must exist. Only when the last step fails, that of making the new name durable, is the new file in place after an
// error.
Result<> writeAtomically(const std::string& path, ByteView bytes, mode_t mode, std::optional<Owner> owner = {});
// The same with all that a stream gives. Answers its length.
Result<uint64_t> writeAtomically(const std::string& path, InputStream& from, mode_t mode,
                                 std::optional<Owner> owner = {});
// The same without waiting for the disk, for what can be had again: after a power cut the file may be short.
Result<> writeCopyAtomically(const std::string& path, ByteView bytes, mode_t mode);
// A power cut can leave a file behind that was never put in place. Its name begins with this: skip it in a directory
// where every file counts.
inline constexpr std::string_view kTemporaryPrefix = ".kivtmp-";

// Copies up to the end, and answers how much that was.
Result<uint64_t> transfer(InputStream& from, OutputStream& to);

// A missing file is -2.
Result<Bytes> contentsOfFile(const std::string& path);
// The names in a directory, in no particular order.
Result<std::vector<std::string>> contentsOfDirectory(const std::string& path);

// Makes the directory with all that are missing above it; those made get the owner. Where the desktop mounts volumes
// none is made: it would take the place of a volume that is not there (-35).
Result<> ensureDirectoryExists(const std::string& path, std::optional<Owner> owner = {});
Result<> ensureParentPathExists(const std::string& path, std::optional<Owner> owner = {});
// Answers whether to follow a link that this user made. Nobody made those of root on a volume without set-user-id: a
// user may have brought it, links and all.
using FollowsLinkOf = std::function<bool(std::optional<uid_t> maker)>;
// Opens whatever the path leads to (O_PATH), as the kernel would, but asks about each link.
Result<Descriptor> openItem(const std::string& path, const FollowsLinkOf& followsLinkOf);
// Opens a directory, given by its full path, in places where other users may have put links to what is not theirs: one
// on the way or at the end is followed only when root or this process's own user made it. With an owner the directory
// is made as above when it is missing.
Result<Descriptor> openDirectory(const std::string& path, std::optional<Owner> owner = {});
// Replaces the X characters at the end, and answers the path.
Result<std::string> createUniqueTempDirectory(std::string pathTemplate);

// Sets the file's times to now; a missing file is created empty.
Result<> touchFile(const std::string& path);

// Waits until what was written is on the disk. A file system that can't tell is taken at its word. The path is for
// messages.
Result<> syncToDisk(int descriptor, const std::string& path);
// Waits until the directory's entries are on the disk: new, renamed and deleted ones.
Result<> syncDirectory(const std::string& path);

}  // namespace kiv
