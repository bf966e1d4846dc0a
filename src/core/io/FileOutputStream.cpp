#include "core/io/FileOutputStream.h"

#include <fcntl.h>

#include "core/io/Files.h"
#include "core/io/SystemCall.h"

namespace kiv {

Result<size_t> FileOutputStream::write(ByteView bytes) {
  if (!file_) {
    const int flags = O_WRONLY | O_CREAT | O_CLOEXEC | (append_ ? O_APPEND : O_TRUNC);
    file_ = Descriptor(static_cast<int>(TEMP_FAILURE_RETRY(::open(path_.c_str(), flags, 0644))));
    if (!file_) return callFailed("open", path_, "failed to open " + path_);
  }
  const ssize_t count = TEMP_FAILURE_RETRY(::write(file_.get(), bytes.data(), bytes.size()));
  if (count < 0) return callFailed("write", path_, "error writing to " + path_);
  return static_cast<size_t>(count);
}

Result<> FileOutputStream::syncToDisk() {
  if (!file_) return {};
  return kiv::syncToDisk(file_.get(), path_);
}

Result<> FileOutputStream::close() {
  if (file_ && ::close(file_.release()) != 0) return callFailed("close", path_, "close(" + path_ + ")");
  return {};
}

}  // namespace kiv
