#include "core/io/FDOutputStream.h"

#include <unistd.h>

#include <algorithm>

#include "core/io/SystemCall.h"

namespace kiv {

// For more at a time, Linux looks for memory in larger pieces. Where files fill the memory it has to make them first,
// by moving others away, and that takes longer than the writing.
static constexpr size_t kMostAtOnce = 32 << 10;

Result<size_t> FDOutputStream::write(ByteView bytes) {
  const ssize_t count = TEMP_FAILURE_RETRY(::write(descriptor_, bytes.data(), std::min(bytes.size(), kMostAtOnce)));
  if (count < 0) return callFailed("write", std::to_string(descriptor_), "failed to write to file descriptor");
  return static_cast<size_t>(count);
}

Result<> FDOutputStream::close() {
  return fail("FDOutputStreamErrorDomain", -1, "close not valid for FDOutputStream");
}

std::string FDOutputStream::description() const {
  return fmt::format("<FDOutputStream fd={}>", descriptor_);
}

}  // namespace kiv
