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

// Replaces a file as a whole, or leaves the old one as it was. Nobody ever sees the new file half-written, or with
// another mode (exactly this one, whatever the umask) or owner, and on return it survives a power cut. The directory
// must exist. After an error the old file is still there, unless only the last step failed, which makes the new name
// durable.
Result<> writeAtomically(const std::string& path, ByteView bytes, mode_t mode, std::optional<Owner> owner = {});
// Does the same with the content of a stream, and returns its length.
Result<uint64_t> writeAtomically(const std::string& path, InputStream& from, mode_t mode,
                                 std::optional<Owner> owner = {});
// Does the same without waiting for the disk: after a power cut the file may be short, or still the old one. For data
// that can be had again.
Result<> writeCopyAtomically(const std::string& path, ByteView bytes, mode_t mode);
// The names of new files begin with this until they are in place. A power cut can leave such a file behind: skip it in
// a directory where every file counts.
inline constexpr std::string_view kTemporaryPrefix = ".kivtmp-";

// Copies a stream up to its end, and returns how many bytes that were.
Result<uint64_t> transfer(InputStream& from, OutputStream& to);

// A missing file is -2.
Result<Bytes> contentsOfFile(const std::string& path);
// The names in a directory, in no particular order.
Result<std::vector<std::string>> contentsOfDirectory(const std::string& path);

// Makes a directory and all that are missing above it, and gives the new ones to the owner. Where the desktop mounts
// volumes this fails with code::kNotMounted: a new directory would take the place of a volume that is not mounted.
Result<> ensureDirectoryExists(const std::string& path, std::optional<Owner> owner = {});
Result<> ensureParentPathExists(const std::string& path, std::optional<Owner> owner = {});
// Decides whether to follow a symbolic link, given the user who made it. Root's links on a volume mounted with "nosuid"
// have no known maker: a user may have brought that volume, links and all.
using FollowsLinkOf = std::function<bool(std::optional<uid_t> maker)>;
// Opens whatever the path leads to (O_PATH), as the kernel would, but asks about each link.
Result<Descriptor> openItem(const std::string& path, const FollowsLinkOf& followsLinkOf);
// Opens a directory, given by its full path, in places where other users may have put links to what is not theirs: a
// link on the way or at the end is followed only when root or this process's own user made it. With an owner, a missing
// directory is made as by ensureDirectoryExists.
Result<Descriptor> openDirectory(const std::string& path, std::optional<Owner> owner = {});
// Replaces the X characters at the template's end, makes the directory and returns its path.
Result<std::string> createUniqueTempDirectory(std::string pathTemplate);

// Sets the file's times to now; a missing file is created empty.
Result<> touchFile(const std::string& path);

// Waits until what was written is on the disk. A file system that can't tell is taken at its word. The path is for
// messages.
Result<> syncToDisk(int descriptor, const std::string& path);
// Waits until the directory's entries are on the disk: new, renamed and deleted ones.
Result<> syncDirectory(const std::string& path);

}  // namespace kiv
