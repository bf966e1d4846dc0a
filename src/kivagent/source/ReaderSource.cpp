/*
 * Reads a folder by sending requests to a KivReaderExecutor, most of them by path. ReaderDirectory
 * builds the paths of what lies below the folder, and the helper functions at the top serve both
 * it and the source. As a path may lead to another item from one request to the next, an open file
 * compares inode numbers before it takes over newer results. The objects handed out refer to the
 * executor that the source owns, so they must be destroyed before the source.
 */
#include "kivagent/source/ReaderSource.h"

#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

// Bits that give a program rights are not believed: the user may have answered in the helper's place.
Result<FileStatus> statusOfPath(KivReaderExecutor& executor, const std::string& path) {
  FileStatus status = TRY(executor.lstat(path));
  // A file's mode 06755 becomes 0755. A directory keeps 02755, as there the bit passes the group
  // on to new files and gives no program any rights.
  if (!status.isDirectory()) status.mode &= ~Source::kModeForRights;
  return status;
}

Source::Attributes attributesOfPath(KivReaderExecutor& executor, const std::string& path) {
  Source::Attributes attributes{.aclText = executor.aclTextForPath(path), .xattrs = executor.xattrSetForPath(path)};
  auto& xattrs = attributes.xattrs;
  // If the attributes could not be read, the error stays in place for the caller.
  if (xattrs) xattrs = (*std::move(xattrs)).without(Source::kAttributeForRights);
  return attributes;
}

// Owns the helper's open file and closes it at the end. Contents come through that handle, while
// status and holes are asked for by path and so have to be compared with status_.
class KivReaderInputStream final : public Source::File {
 public:
  // The status is one from before the file was opened.
  KivReaderInputStream(KivReaderExecutor& executor, std::string path, KivReaderExecutor::OpenFile file,
                       const FileStatus& status)
      : executor_(executor), path_(std::move(path)), file_(file), status_(status) {}
  ~KivReaderInputStream() override {
    if (const auto closed = executor_.close(file_); !closed)
      LOG_ERROR("error closing remote file descriptor: {}", closed.error());
  }

  Result<size_t> read(ByteSpan into) override { return executor_.read(file_, into); }
  std::string description() const override { return path_; }

  // The helper tells the status of paths only. If another file is at the path by now, the older status makes sure that
  // the next run sees a difference.
  Result<FileStatus> status() override {
    const auto now = statusOfPath(executor_, path_);
    // An accepted status replaces the older one, so holes() compares with the latest. A failed
    // request gives the older status, not an error.
    if (now && now->ino == status_.ino) status_ = *now;
    return status_;
  }
  std::vector<Hole> holes() override {
    auto holes = executor_.holeMapForPath(path_);
    // Asked for after the hole map: if inode number and change time still match now, the map was
    // not made from a changed file. The other way round, a change between the two requests would
    // go unnoticed. An outdated map could call a range a hole that holds data by now, so it is
    // dropped.
    const auto now = statusOfPath(executor_, path_);
    const bool isSame = now && now->ino == status_.ino && now->changeTime == status_.changeTime;
    return holes && isSame ? *std::move(holes) : std::vector<Hole>();
  }
  Source::Attributes attributes() override { return attributesOfPath(executor_, path_); }

 private:
  KivReaderExecutor& executor_;
  const std::string path_;
  const KivReaderExecutor::OpenFile file_;
  FileStatus status_;
};

Result<std::unique_ptr<Source::File>> openFileAt(KivReaderExecutor& executor, const std::string& path) {
  const FileStatus status = TRY(statusOfPath(executor, path));
  // Opened last, so that no failing request after it can leave the handle unclosed.
  const auto file = TRY(executor.openPath(path));
  return std::make_unique<KivReaderInputStream>(executor, path, file, status);
}

Result<Source::Link> readLinkAt(KivReaderExecutor& executor, const std::string& path) {
  // With the status taken first, a link replaced meanwhile gets its new target with the older
  // status, never the reverse.
  const FileStatus status = TRY(statusOfPath(executor, path));
  std::string target = TRY(executor.readlinkAtPath(path));
  return Source::Link{std::move(target), status, attributesOfPath(executor, path)};
}

}  // namespace

// The helper knows paths only.
class ReaderSource::ReaderDirectory final : public Directory {
 public:
  ReaderDirectory(ReaderSource& source, ReaderDirectory* parent, const std::string& name, const FileStatus& status)
      : Directory(parent, name), source_(source), executor_(*source.executor_), status_(status) {}

  FileStatus status() override { return status_; }
  Result<std::vector<std::string>> names() override { return executor_.contentsOfDirectoryAtPath(at(path())); }
  Attributes attributes() override { return attributesOfPath(executor_, at(path())); }

  Result<FileStatus> statusOf(const std::string& name) override { return statusOfPath(executor_, at(pathOf(name))); }
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) override {
    const FileStatus status = TRY(statusOf(name));
    // The new directory keeps a bare pointer to this one, which must outlive it: paths are made by
    // walking up the parents.
    return std::make_unique<ReaderDirectory>(source_, this, name, status);
  }
  Result<std::unique_ptr<File>> openFile(const std::string& name) override {
    return openFileAt(executor_, at(pathOf(name)));
  }
  Result<Link> readLink(const std::string& name) override { return readLinkAt(executor_, at(pathOf(name))); }

 private:
  std::string at(const std::string& path) const { return stringByAppendingPathComponent(source_.folder_, path); }

  ReaderSource& source_;
  KivReaderExecutor& executor_;
  const FileStatus status_;
};

// The name is ignored here and below, because a source holds a single item, its folder.
Result<FileStatus> ReaderSource::statusOf(const std::string&) {
  return statusOfPath(*executor_, folder_);
}

Result<std::unique_ptr<Source::Directory>> ReaderSource::openDirectory(const std::string& name) {
  const FileStatus status = TRY(statusOf(name));
  return std::make_unique<ReaderDirectory>(*this, nullptr, name, status);
}

Result<std::unique_ptr<Source::File>> ReaderSource::openFile(const std::string&) {
  return openFileAt(*executor_, folder_);
}

Result<Source::Link> ReaderSource::readLink(const std::string&) {
  return readLinkAt(*executor_, folder_);
}

}  // namespace kiv
