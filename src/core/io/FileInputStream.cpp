#include "core/io/FileInputStream.h"

#include <fcntl.h>

#include "core/io/SystemCall.h"

namespace kiv {

FileInputStream::FileInputStream(std::string path, uint64_t offset, uint64_t length)
    : path_(std::move(path)), range_{offset, length} {}

std::string FileInputStream::description() const {
  return fmt::format("<FileInputStream: offset={},length={},path={}>", range_.offset, range_.length, path_);
}

Result<size_t> FileInputStream::read(ByteSpan into) {
  if (!file_) {
    Descriptor file(static_cast<int>(TEMP_FAILURE_RETRY(::open(path_.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC))));
    if (!file) return callFailed("open", path_, "failed to open " + path_);
    file_.emplace(std::move(file), path_, range_);
  }
  return file_->read(into);
}

}  // namespace kiv
