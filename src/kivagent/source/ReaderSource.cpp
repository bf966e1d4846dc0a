#include "kivagent/source/ReaderSource.h"

#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

// The user may also have answered in the helper's place.
Result<FileStatus> statusOf(KivReaderExecutor& executor, const std::string& path) {
  FileStatus status = TRY(executor.lstat(path));
  if (!status.isDirectory()) status.mode &= ~Source::kModeForRights;
  return status;
}

Source::Attributes attributesOf(KivReaderExecutor& executor, const std::string& path) {
  Source::Attributes attributes{.aclText = executor.aclTextForPath(path), .xattrs = executor.xattrSetForPath(path)};
  auto& xattrs = attributes.xattrs;
  if (xattrs) xattrs = (*std::move(xattrs)).without(Source::kAttributeForRights);
  return attributes;
}

class ReaderDirectory final : public Source::Directory {
 public:
  ReaderDirectory(KivReaderExecutor& executor, std::string path, const FileStatus& status)
      : executor_(executor), path_(std::move(path)), status_(status) {}

  const FileStatus& status() const override { return status_; }
  Result<std::vector<std::string>> names() override { return executor_.contentsOfDirectoryAtPath(path_); }
  Result<FileStatus> statusOf(const std::string& name) override {
    return kiv::statusOf(executor_, slashed(path_) + name);
  }
  Source::Attributes attributes() override { return attributesOf(executor_, path_); }

 private:
  KivReaderExecutor& executor_;
  const std::string path_;
  const FileStatus status_;
};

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

  // Only paths have one. If another file has taken this one's place, the older status makes sure that the next run sees
  // a difference.
  Result<FileStatus> status() override {
    const auto now = statusOf(executor_, path_);
    if (now && now->ino == status_.ino) status_ = *now;
    return status_;
  }
  std::vector<Hole> holes() override {
    auto holes = executor_.holeMapForPath(path_);
    const auto now = statusOf(executor_, path_);
    const bool isSame = now && now->ino == status_.ino && now->changeTime == status_.changeTime;
    return holes && isSame ? *std::move(holes) : std::vector<Hole>();
  }
  Source::Attributes attributes() override { return attributesOf(executor_, path_); }

 private:
  KivReaderExecutor& executor_;
  const std::string path_;
  const KivReaderExecutor::OpenFile file_;
  FileStatus status_;
};

}  // namespace

std::string ReaderSource::at(const std::string& path) const {
  return stringByAppendingPathComponent(folder_, path);
}

Result<FileStatus> ReaderSource::status(const std::string& path) {
  return statusOf(*executor_, at(path));
}

Result<std::unique_ptr<Source::Directory>> ReaderSource::openDirectory(const std::string& path) {
  const FileStatus status = TRY(statusOf(*executor_, at(path)));
  return std::make_unique<ReaderDirectory>(*executor_, at(path), status);
}

Result<std::unique_ptr<Source::File>> ReaderSource::openFile(const std::string& path) {
  const FileStatus status = TRY(statusOf(*executor_, at(path)));
  const auto file = TRY(executor_->openPath(at(path)));
  return std::make_unique<KivReaderInputStream>(*executor_, at(path), file, status);
}

Result<std::string> ReaderSource::readLink(const std::string& path) {
  return executor_->readlinkAtPath(at(path));
}

Source::Attributes ReaderSource::attributes(const std::string& path) {
  return attributesOf(*executor_, at(path));
}

}  // namespace kiv
