#include "kivagent/source/LocalSource.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>

#include <algorithm>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/FDInputStream.h"
#include "core/io/Files.h"
#include "platform/FileACL.h"

namespace kiv {
namespace {

constexpr int kDirectory = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;

// A path that system calls take. One that is too long begins at a directory that is held open.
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
      place.path = fmt::format("/proc/self/fd/{}{}", next.get(), place.path.substr(slash));
      place.start = std::move(next);
    }
    return place;
  }
};

bool givesNoRights(const std::string& path) {
  struct statvfs volume;
  return ::statvfs(path.c_str(), &volume) != 0 || volume.f_flag & ST_NOSUID;
}

Result<FileStatus> statusOf(int descriptor) {
  FileStatus status = TRY(FileStatus::ofDescriptor(descriptor));
  if (!status.isDirectory() && status.mode & Source::kModeForRights &&
      givesNoRights(fmt::format("/proc/self/fd/{}", descriptor)))
    status.mode &= ~Source::kModeForRights;
  return status;
}

Source::Attributes attributesOfPath(const std::string& path) {
  Source::Attributes attributes{.aclText = FileACL::aclTextForPath(path), .xattrs = XattrSet::fromPath(path)};
  auto& xattrs = attributes.xattrs;
  if (xattrs && xattrs->valueForName(Source::kAttributeForRights) && givesNoRights(path))
    xattrs = (*std::move(xattrs)).without(Source::kAttributeForRights);
  return attributes;
}

// Nearly no item has any, and then one call says so. ACLs are among them.
Source::Attributes attributesOf(int descriptor, const std::string& path) {
  const ssize_t size = ::flistxattr(descriptor, nullptr, 0);
  if (size == 0 || (size < 0 && errno == ENOTSUP)) return {};
  return attributesOfPath(path);
}

class LocalDirectory final : public Source::Directory {
 public:
  LocalDirectory(Place place, Descriptor descriptor, const FileStatus& status)
      : place_(std::move(place)), descriptor_(std::move(descriptor)), status_(status) {}

  const FileStatus& status() const override { return status_; }
  Result<std::vector<std::string>> names() override {
    return contentsOfDirectory(fmt::format("/proc/self/fd/{}", descriptor_.get()));
  }
  Result<FileStatus> statusOf(const std::string& name) override { return FileStatus::ofItem(descriptor_.get(), name); }
  Source::Attributes attributes() override { return attributesOf(descriptor_.get(), place_.path); }

 private:
  const Place place_;
  const Descriptor descriptor_;
  const FileStatus status_;
};

class LocalFile final : public Source::File {
 public:
  LocalFile(Place place, Descriptor descriptor)
      : place_(std::move(place)), descriptor_(std::move(descriptor)), stream_(descriptor_.get(), place_.path) {}

  Result<size_t> read(ByteSpan into) override { return stream_.read(into); }
  std::string description() const override { return stream_.description(); }
  Result<FileStatus> status() override { return statusOf(descriptor_.get()); }
  Source::Attributes attributes() override { return attributesOf(descriptor_.get(), place_.path); }

  std::vector<Hole> holes() override {
    const int fd = descriptor_.get();
    const off_t position = ::lseek(fd, 0, SEEK_CUR), size = ::lseek(fd, 0, SEEK_END);
    std::vector<Hole> holes;
    for (off_t end = 0; end < size;) {
      const off_t start = ::lseek(fd, end, SEEK_HOLE);
      if (start < 0 || start >= size) break;
      end = ::lseek(fd, start, SEEK_DATA);
      if (end < 0) end = size;  // it reaches to the end of the file
      if (end > start) holes.push_back({static_cast<uint64_t>(start), static_cast<uint64_t>(end - start)});
    }
    ::lseek(fd, position, SEEK_SET);
    return holes;
  }

 private:
  const Place place_;
  const Descriptor descriptor_;
  FDInputStream stream_;
};

}  // namespace

Result<FileStatus> LocalSource::status(const std::string& path) {
  const Place place = TRY(Place::of(stringByAppendingPathComponent(folder_, path)));
  const Descriptor item(::open(place.path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!item) return fail(posixError(errno, "Failed to read file status"));
  return statusOf(item.get());
}

Result<std::unique_ptr<Source::Directory>> LocalSource::openDirectory(const std::string& path) {
  Place place = TRY(Place::of(stringByAppendingPathComponent(folder_, path)));
  Descriptor descriptor(::open(place.path.c_str(), kDirectory));
  if (!descriptor) return fail(posixError(errno, "Failed to open directory"));
  const FileStatus status = TRY(FileStatus::ofDescriptor(descriptor.get()));
  return std::make_unique<LocalDirectory>(std::move(place), std::move(descriptor), status);
}

Result<std::unique_ptr<Source::File>> LocalSource::openFile(const std::string& path) {
  Place place = TRY(Place::of(stringByAppendingPathComponent(folder_, path)));
  constexpr int kFile = O_RDONLY | O_NOFOLLOW | O_CLOEXEC | O_NOCTTY;
  // What was a file when it was listed may be a pipe by now, on which opening would wait.
  Descriptor descriptor(::open(place.path.c_str(), kFile | O_NONBLOCK));
  // Only a regular file says so: a file server has leased it, and gives it back when asked to wait.
  if (!descriptor && errno == EAGAIN) descriptor = Descriptor(::open(place.path.c_str(), kFile));
  if (!descriptor) return fail(posixError(errno, "Failed to open file"));
  const FileStatus status = TRY(FileStatus::ofDescriptor(descriptor.get()));
  if (!status.isRegularFile()) return fail("LocalSourceErrorDomain", -1, "Not a regular file any more");
  return std::make_unique<LocalFile>(std::move(place), std::move(descriptor));
}

Result<std::string> LocalSource::readLink(const std::string& path) {
  const Place place = TRY(Place::of(stringByAppendingPathComponent(folder_, path)));
  std::string target(PATH_MAX, '\0');
  const ssize_t length = ::readlink(place.path.c_str(), target.data(), target.size());
  if (length < 0) return fail(posixError(errno, "Failed to read symbolic link"));
  target.resize(static_cast<size_t>(length));
  return target;
}

Source::Attributes LocalSource::attributes(const std::string& path) {
  const auto place = Place::of(stringByAppendingPathComponent(folder_, path));
  if (!place) return {.aclText = fail(place.error()), .xattrs = fail(place.error())};
  return attributesOfPath(place->path);
}

}  // namespace kiv
