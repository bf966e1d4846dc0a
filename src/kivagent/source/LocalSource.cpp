#include "kivagent/source/LocalSource.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>

#include <ranges>

#include "core/base/ZoLog.h"
#include "core/io/FDInputStream.h"
#include "core/io/Files.h"
#include "platform/FileACL.h"

namespace kiv {
namespace {

constexpr int kItem = O_PATH | O_NOFOLLOW | O_CLOEXEC;
constexpr int kDirectory = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
constexpr size_t kMostOpen = 256;

// A path that is short enough for system calls. If the original is too long, this one begins at a directory that is
// held open.
struct Place {
  Descriptor start;
  std::string path;

  static Result<Place> of(std::string path) {
    Place place;
    place.path = std::move(path);
    while (place.path.size() >= PATH_MAX) {
      const size_t slash = place.path.rfind('/', PATH_MAX - 1);
      Descriptor next(::open(place.path.substr(0, slash).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
      if (!next) return fail(posixError(errno, "Failed to open a directory on the way to " + place.path));
      place.path = heldPath(next.get()) + place.path.substr(slash);
      place.start = std::move(next);
    }
    return place;
  }
};

bool givesNoRights(int item) {
  struct statvfs volume;
  return ::fstatvfs(item, &volume) != 0 || volume.f_flag & ST_NOSUID;
}

Result<FileStatus> statusOfItem(int item) {
  FileStatus status = TRY(FileStatus::ofDescriptor(item));
  if (!status.isDirectory() && status.mode & Source::kModeForRights && givesNoRights(item))
    status.mode &= ~Source::kModeForRights;
  return status;
}

Source::Attributes attributesOfItem(int item, const std::string& name) {
  // Nearly no item has extended attributes, of which ACLs are a kind: then one call is enough.
  const ssize_t size = ::flistxattr(item, nullptr, 0);
  if (size == 0 || (size < 0 && errno == ENOTSUP)) return {};
  Source::Attributes attributes{.aclText = FileACL::aclText(item, name), .xattrs = XattrSet::fromItem(item, name)};
  auto& xattrs = attributes.xattrs;
  if (xattrs && xattrs->valueForName(Source::kAttributeForRights) && givesNoRights(item))
    xattrs = (*std::move(xattrs)).without(Source::kAttributeForRights);
  return attributes;
}

class LocalFile final : public Source::File {
 public:
  LocalFile(Descriptor descriptor, const std::string& name)
      : name_(name), descriptor_(std::move(descriptor)), stream_(descriptor_.get(), name) {}

  Result<size_t> read(ByteSpan into) override { return stream_.read(into); }
  std::string description() const override { return stream_.description(); }
  Result<FileStatus> status() override { return statusOfItem(descriptor_.get()); }
  Source::Attributes attributes() override { return attributesOfItem(descriptor_.get(), name_); }

  std::vector<Hole> holes() override {
    const int fd = descriptor_.get();
    const off_t position = ::lseek(fd, 0, SEEK_CUR), size = ::lseek(fd, 0, SEEK_END);
    std::vector<Hole> holes;
    for (off_t end = 0; end < size;) {
      const off_t start = ::lseek(fd, end, SEEK_HOLE);
      if (start < 0 || start >= size) break;
      end = ::lseek(fd, start, SEEK_DATA);
      if (end < 0) end = size;  // the hole reaches to the end of the file
      if (end > start) holes.push_back({static_cast<uint64_t>(start), static_cast<uint64_t>(end - start)});
    }
    ::lseek(fd, position, SEEK_SET);
    return holes;
  }

 private:
  const std::string name_;
  const Descriptor descriptor_;
  FDInputStream stream_;
};

// Opens a file in an open directory, or at a path.
Result<std::unique_ptr<Source::File>> openFileAt(int directory, const std::string& name) {
  constexpr int kFile = O_RDONLY | O_NOFOLLOW | O_CLOEXEC | O_NOCTTY;
  // What was a file when it was listed may be a pipe by now, on which opening would wait.
  Descriptor descriptor(::openat(directory, name.c_str(), kFile | O_NONBLOCK));
  // Only a regular file gives EAGAIN: a file server has leased it, and gives it back while the second call waits.
  if (!descriptor && errno == EAGAIN) descriptor = Descriptor(::openat(directory, name.c_str(), kFile));
  if (!descriptor) return fail(posixError(errno, "Failed to open file"));
  const FileStatus status = TRY(FileStatus::ofDescriptor(descriptor.get()));
  if (!status.isRegularFile()) return fail("LocalSourceErrorDomain", -1, "Not a regular file any more");
  // A backup is no use of the file: mail would no longer be new. Only root and the file's owner may ask for this, and
  // for others nothing changes.
  ::fcntl(descriptor.get(), F_SETFL, O_NOATIME);
  return std::make_unique<LocalFile>(std::move(descriptor), name);
}

Result<Source::Link> readLinkAt(int directory, const std::string& name) {
  const Descriptor link(::openat(directory, name.c_str(), kItem));
  std::string target(PATH_MAX, '\0');
  const ssize_t length = link ? ::readlinkat(link.get(), "", target.data(), target.size()) : -1;
  if (length < 0) return fail(posixError(errno, "Failed to read symbolic link"));
  target.resize(static_cast<size_t>(length));
  const FileStatus status = TRY(statusOfItem(link.get()));
  return Source::Link{std::move(target), status, attributesOfItem(link.get(), name)};
}

}  // namespace

class LocalSource::LocalDirectory final : public Directory {
 public:
  static Result<std::unique_ptr<Directory>> create(LocalSource& source, LocalDirectory* parent, const std::string& name,
                                                   const Handle& open) {
    const FileStatus status = TRY(FileStatus::ofDescriptor(open->descriptor.get()));
    return std::make_unique<LocalDirectory>(source, parent, name, open, status);
  }
  LocalDirectory(LocalSource& source, LocalDirectory* parent, const std::string& name, const Handle& open,
                 const FileStatus& status)
      : Directory(parent, name), source_(source), open_(open), mount_(open->mount), status_(status) {}
  ~LocalDirectory() override {
    if (const Handle open = open_.lock()) source_.close(open);
  }

  FileStatus status() override {
    const std::lock_guard lock(mutex_);
    return status_;
  }
  Result<std::vector<std::string>> names() override {
    const Handle open = TRY(opened());
    return contentsOfDirectory(heldPath(open->descriptor.get()));
  }
  Attributes attributes() override {
    const auto open = opened();
    if (!open) return {.aclText = fail(open.error()), .xattrs = fail(open.error())};
    return attributesOfItem((*open)->descriptor.get(), name_);
  }

  Result<FileStatus> statusOf(const std::string& name) override {
    const Handle open = TRY(opened());
    return FileStatus::ofItem(open->descriptor.get(), name);
  }
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) override {
    const Handle open = TRY(openItem(TRY(opened()), name));
    return create(source_, this, name, open);
  }
  Result<std::unique_ptr<File>> openFile(const std::string& name) override {
    const Handle open = TRY(opened());
    return openFileAt(open->descriptor.get(), name);
  }
  Result<Link> readLink(const std::string& name) override {
    const Handle open = TRY(opened());
    return readLinkAt(open->descriptor.get(), name);
  }

 private:
  Result<Handle> openItem(const Handle& directory, const std::string& name) {
    return source_.keepOpen(Descriptor(::openat(directory->descriptor.get(), name.c_str(), kDirectory)),
                            directory->mount);
  }

  Result<Handle> opened() {
    std::vector<LocalDirectory*> closed;
    Handle open;
    for (auto* directory = this; directory && !(open = directory->openHandle());
         directory = static_cast<LocalDirectory*>(directory->parent_))
      closed.push_back(directory);
    for (LocalDirectory* directory : std::views::reverse(closed)) open = TRY(directory->openAgain(open));
    return open;
  }
  Handle openHandle() {
    const std::lock_guard lock(mutex_);
    Handle open = open_.lock();
    return open && open->mount == source_.mount_ ? open : nullptr;
  }
  Result<Handle> openAgain(const Handle& parent) {
    Handle open = TRY(parent ? openItem(parent, name_) : source_.openFolder());
    const FileStatus status = TRY(FileStatus::ofDescriptor(open->descriptor.get()));
    const std::lock_guard lock(mutex_);
    // Device numbers are compared within one mount only: each mount of a share has another one. The error is not "not
    // found", because what was still to be read must not be left out in silence.
    if (!status.isSameItemAs(status_) || (status.dev != status_.dev && open->mount == mount_))
      return fail("LocalSourceErrorDomain", -1, "Another directory has taken the place of " + name_);
    open_ = open;
    mount_ = open->mount;
    status_ = status;
    return open;
  }

  LocalSource& source_;
  std::mutex mutex_;  // guards all below
  std::weak_ptr<OpenDirectory> open_;
  uint64_t mount_;  // in which status_ was read
  FileStatus status_;
};

Result<LocalSource::Handle> LocalSource::openFolder() {
  const uint64_t mount = mount_;
  const Place place = TRY(Place::of(folder_));
  return keepOpen(Descriptor(::open(place.path.c_str(), kDirectory)), mount);
}

Result<LocalSource::Handle> LocalSource::keepOpen(Descriptor descriptor, uint64_t mount) {
  if (!descriptor) return fail(posixError(errno, "Failed to open directory"));
  auto open = std::make_shared<OpenDirectory>(std::move(descriptor), mount);
  Handle oldest;  // to be closed without the lock
  const std::lock_guard lock(mutex_);
  if (mount != mount_) return open;
  if (open_.size() == kMostOpen) {
    oldest = std::move(open_.front());
    open_.erase(open_.begin());
  }
  open_.push_back(open);
  return open;
}

void LocalSource::close(const Handle& directory) {
  const std::lock_guard lock(mutex_);
  std::erase(open_, directory);
}

void LocalSource::closeDirectories() {
  decltype(open_) closed;  // without the lock: a server that is gone may keep us waiting
  const std::lock_guard lock(mutex_);
  ++mount_;
  open_.swap(closed);
}

Result<FileStatus> LocalSource::statusOf(const std::string&) {
  const Place place = TRY(Place::of(folder_));
  return FileStatus::ofPath(place.path);
}

Result<std::unique_ptr<Source::Directory>> LocalSource::openDirectory(const std::string& name) {
  const Handle open = TRY(openFolder());
  return LocalDirectory::create(*this, nullptr, name, open);
}

Result<std::unique_ptr<Source::File>> LocalSource::openFile(const std::string&) {
  const Place place = TRY(Place::of(folder_));
  return openFileAt(AT_FDCWD, place.path);
}

Result<Source::Link> LocalSource::readLink(const std::string&) {
  const Place place = TRY(Place::of(folder_));
  return readLinkAt(AT_FDCWD, place.path);
}

}  // namespace kiv
