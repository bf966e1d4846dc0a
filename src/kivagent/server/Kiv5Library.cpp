/*
 * Copies a directory tree through open descriptors: each entry is opened relative to its parent's
 * descriptor and judged by fstat on what was opened, so a name that is swapped afterwards doesn't
 * change what is read. copyKiv5Library opens the root, copyDirectory calls itself for each level,
 * and copyFile streams one file. Whatever is made must be new, so a copy that fails halfway leaves
 * a partial tree, which has to be removed before the next try.
 */
#include "kivagent/server/Kiv5Library.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "core/io/FDInputStream.h"
#include "core/io/FDOutputStream.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"

namespace kiv {
namespace {

Result<> copyFile(Descriptor file, const std::string& destination) {
  // O_EXCL fails on an existing name, even that of a link, so nothing is written through it.
  const Descriptor copy(::open(destination.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!copy) return callFailed("open", destination, "failed to create " + destination);
  FDInputStream from(std::move(file), destination);
  FDOutputStream to(copy.get());
  TRY(transfer(from, to));
  return {};
}

Result<> copyDirectory(const Descriptor& directory, const std::string& destination, int depth) {
  constexpr int kDeepest = 20;  // each level takes a descriptor
  // The root has depth 0, so 21 nested directories pass and the next one fails the whole copy.
  if (depth > kDeepest) return fail("Kiv5LibraryErrorDomain", -1, destination + " is nested too deeply");
  if (::mkdir(destination.c_str(), 0700) != 0)
    return callFailed("mkdir", destination, "failed to make directory " + destination);
  for (const std::string& name : TRY(contentsOfDirectory(heldPath(directory.get())))) {
    const std::string path = destination + "/" + name;
    // With O_NONBLOCK, opening a pipe doesn't wait for somebody who writes into it.
    Descriptor item(::openat(directory.get(), name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    struct stat status {};
    // O_NOFOLLOW gives ELOOP for a link, and ENXIO comes from a special file with no device behind
    // it. Both leave status zeroed, so the entry matches neither test below and is skipped with a
    // warning. Other errors end the copy.
    if (!item && errno != ELOOP && errno != ENXIO) return callFailed("open", name, "failed to open " + name);
    if (item && ::fstat(item.get(), &status) != 0) return callFailed("fstat", name, "failed to look at " + name);
    if (S_ISDIR(status.st_mode))
      TRY(copyDirectory(item, path, depth + 1));
    else if (S_ISREG(status.st_mode))
      TRY(copyFile(std::move(item), path));
    else
      LOG_WARN("not copying {}: neither a file nor a directory", path);
  }
  return {};
}

}  // namespace

Result<> copyKiv5Library(const std::string& library, const std::string& destination) {
  const Descriptor directory = TRY(openDirectory(library));
  TRY(ensureParentPathExists(destination));
  return copyDirectory(directory, destination, 0);
}

}  // namespace kiv
