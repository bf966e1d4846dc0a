#include "kivagent/source/ShareSource.h"

#include "core/base/Text.h"

namespace kiv {

ShareSource::ShareSource(std::shared_ptr<UNCVolume> volume, const std::string& folder)
    : volume_(std::move(volume)), mounted_(stringByAppendingPathComponent(volume_->mountPoint(), folder)) {}

template <class Step>
std::invoke_result_t<Step&> ShareSource::perform(const std::string& path, Step step) {
  return volume_->perform([&]() -> std::invoke_result_t<Step&> {
    auto result = step();
    // Without its share, the mount point is an empty directory: all files would count as deleted.
    if (result && path == "/") TRY(volume_->checkMounted());
    return result;
  });
}

class ShareSource::ShareDirectory final : public Directory {
 public:
  ShareDirectory(ShareSource& source, std::string path, uint64_t mountGeneration, std::unique_ptr<Directory> directory)
      : source_(source), path_(std::move(path)), mountGeneration_(mountGeneration), directory_(std::move(directory)) {}

  const FileStatus& status() const override { return directory_->status(); }
  Result<std::vector<std::string>> names() override {
    return perform([&] { return directory_->names(); });
  }
  Result<FileStatus> statusOf(const std::string& name) override {
    return perform([&] { return directory_->statusOf(name); });
  }
  Attributes attributes() override { return directory_->attributes(); }

 private:
  template <class Step>
  std::invoke_result_t<Step&> perform(Step step) {
    return source_.volume_->perform([&]() -> std::invoke_result_t<Step&> {
      const uint64_t generation = source_.volume_->mountGeneration();
      if (generation != mountGeneration_) directory_ = TRY(source_.mounted_.openDirectory(path_));
      mountGeneration_ = generation;
      return step();
    });
  }

  ShareSource& source_;
  const std::string path_;
  uint64_t mountGeneration_;  // of the directory
  std::unique_ptr<Directory> directory_;
};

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
    std::optional<std::invoke_result_t<Step&>> result;
    TRY(source_.volume_->perform([&]() -> Result<> {
      if (result) return {};  // connected again
      result = step();
      if (!*result) return fail(result->error());
      return {};
    }));
    if (*result) return *std::move(result);
    return fail(posixError(ETIMEDOUT, result->error().description()));
  }

  ShareSource& source_;
  const std::unique_ptr<File> file_;
};

Result<FileStatus> ShareSource::status(const std::string& path) {
  return perform(path, [&] { return mounted_.status(path); });
}

Result<std::unique_ptr<Source::Directory>> ShareSource::openDirectory(const std::string& path) {
  return perform(path, [&]() -> Result<std::unique_ptr<Directory>> {
    const uint64_t generation = volume_->mountGeneration();
    auto directory = TRY(mounted_.openDirectory(path));
    return std::make_unique<ShareDirectory>(*this, path, generation, std::move(directory));
  });
}

Result<std::unique_ptr<Source::File>> ShareSource::openFile(const std::string& path) {
  return perform(path, [&]() -> Result<std::unique_ptr<File>> {
    auto file = TRY(mounted_.openFile(path));
    return std::make_unique<ShareFile>(*this, std::move(file));
  });
}

Result<std::string> ShareSource::readLink(const std::string& path) {
  return perform(path, [&] { return mounted_.readLink(path); });
}

Source::Attributes ShareSource::attributes(const std::string& path) {
  Attributes attributes;
  // When the connection is lost, both fail, so it is enough to look at one of them.
  auto aclText = perform(path, [&] {
    attributes = mounted_.attributes(path);
    return attributes.aclText;
  });
  attributes.aclText = std::move(aclText);
  return attributes;
}

}  // namespace kiv
