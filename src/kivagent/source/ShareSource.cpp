/*
 * Reads a folder on a network share through a LocalSource at the mount point, passing most calls
 * through the volume's perform(), which may run a step again once the connection is back.
 * Directory steps can simply be repeated, after the local source has let go of the directories of
 * the old mount. File steps are not repeated, since an open file belongs to the mount it was
 * opened on; ShareFile reports ETIMEDOUT instead.
 */
#include "kivagent/source/ShareSource.h"

#include "core/base/Text.h"

namespace kiv {

// The initialisers read volume_, as the parameter has been moved from by then. This relies on
// volume_ being declared first in the class.
ShareSource::ShareSource(std::shared_ptr<UNCVolume> volume, const std::string& folder)
    : volume_(std::move(volume)),
      mounted_(stringByAppendingPathComponent(volume_->mountPoint(), folder)),
      mountGeneration_(volume_->mountGeneration()) {}

template <class Step>
std::invoke_result_t<Step&> ShareSource::perform(Step step) {
  return volume_->perform([&] {
    {
      // Checked inside the callback, because a repeated step may meet a new mount. If the
      // directories are from generation 3 and the volume is at 4, the exchange stores 4 and they
      // are closed, once. Closing under the lock means that a thread which finds 4 already stored
      // can't go on with old directories. The step itself runs without the lock, so threads don't
      // wait for each other's reading.
      const std::lock_guard lock(mutex_);
      const uint64_t generation = volume_->mountGeneration();
      if (std::exchange(mountGeneration_, generation) != generation) mounted_.closeDirectories();
    }
    return step();
  });
}

template <class Step>
std::invoke_result_t<Step&> ShareSource::performOnFolder(Step step) {
  return perform([&]() -> std::invoke_result_t<Step&> {
    // The mount is checked after the step, since a share lost between an earlier check and the
    // step would go unnoticed.
    auto result = step();
    // Without its share, the mount point is an empty directory: all files would count as deleted.
    if (result) TRY(volume_->checkMounted());
    return result;
  });
}

class ShareSource::ShareFile final : public File {
 public:
  ShareFile(ShareSource& source, std::unique_ptr<File> file) : source_(source), file_(std::move(file)) {}

  Result<size_t> read(ByteSpan into) override {
    return perform([&] { return file_->read(into); });
  }
  std::string description() const override { return file_->description(); }
  Result<FileStatus> status() override {
    return perform([&] { return file_->status(); });
  }
  std::vector<Hole> holes() override { return file_->holes(); }
  Attributes attributes() override { return file_->attributes(); }

 private:
  template <class Step>
  std::invoke_result_t<Step&> perform(Step step) {
    // Outlives the single calls of the callback. If the step fails, the volume sees its error and
    // may connect again; the second call then finds a result and reports success without touching
    // the file.
    std::optional<std::invoke_result_t<Step&>> result;
    TRY(source_.volume_->perform([&]() -> Result<> {
      if (result) return {};  // called again, because the connection is back
      result = step();
      if (!*result) return fail(result->error());
      return {};
    }));
    // The volume has reported success, so a result is there. If it is an error, the connection was
    // renewed after it, and the caller must open the file again.
    if (*result) return *std::move(result);
    return fail(posixError(ETIMEDOUT, result->error().description()));
  }

  ShareSource& source_;
  const std::unique_ptr<File> file_;
};

class ShareSource::ShareDirectory final : public Directory {
 public:
  ShareDirectory(ShareSource& source, ShareDirectory* parent, const std::string& name,
                 std::unique_ptr<Directory> directory)
      : Directory(parent, name), source_(source), directory_(std::move(directory)) {}

  FileStatus status() override { return directory_->status(); }
  Result<std::vector<std::string>> names() override {
    return source_.perform([&] { return directory_->names(); });
  }
  Attributes attributes() override { return directory_->attributes(); }

  Result<FileStatus> statusOf(const std::string& name) override {
    return source_.perform([&] { return directory_->statusOf(name); });
  }
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) override {
    // A repeated step opens the local directory again; the wrapper is made once, from the final
    // result.
    auto directory = TRY(source_.perform([&] { return directory_->openDirectory(name); }));
    return std::make_unique<ShareDirectory>(source_, this, name, std::move(directory));
  }
  Result<std::unique_ptr<File>> openFile(const std::string& name) override {
    auto file = TRY(source_.perform([&] { return directory_->openFile(name); }));
    return std::make_unique<ShareFile>(source_, std::move(file));
  }
  Result<Link> readLink(const std::string& name) override {
    return source_.perform([&] { return directory_->readLink(name); });
  }

 private:
  ShareSource& source_;
  const std::unique_ptr<Directory> directory_;
};

Result<FileStatus> ShareSource::statusOf(const std::string& name) {
  return performOnFolder([&] { return mounted_.statusOf(name); });
}

Result<std::unique_ptr<Source::Directory>> ShareSource::openDirectory(const std::string& name) {
  auto directory = TRY(performOnFolder([&] { return mounted_.openDirectory(name); }));
  return std::make_unique<ShareDirectory>(*this, nullptr, name, std::move(directory));
}

Result<std::unique_ptr<Source::File>> ShareSource::openFile(const std::string& name) {
  auto file = TRY(performOnFolder([&] { return mounted_.openFile(name); }));
  return std::make_unique<ShareFile>(*this, std::move(file));
}

Result<Source::Link> ShareSource::readLink(const std::string& name) {
  return performOnFolder([&] { return mounted_.readLink(name); });
}

}  // namespace kiv
