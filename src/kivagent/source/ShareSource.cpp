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

Result<FileStatus> ShareSource::status(const std::string& path) {
  return perform(path, [&] { return mounted_.status(path); });
}

Result<std::unique_ptr<Source::Directory>> ShareSource::openDirectory(const std::string& path) {
  return perform(path, [&] { return mounted_.openDirectory(path); });
}

Result<std::unique_ptr<Source::File>> ShareSource::openFile(const std::string& path) {
  return perform(path, [&] { return mounted_.openFile(path); });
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
