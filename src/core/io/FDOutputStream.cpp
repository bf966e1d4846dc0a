#include "core/io/FDOutputStream.h"

#include <unistd.h>

#include <algorithm>

#include "core/io/SystemCall.h"

namespace kiv {

// For larger writes, Linux allocates memory in larger pieces. When cached files fill the memory, it must first make
// such pieces by moving pages, which takes longer than the write itself.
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
