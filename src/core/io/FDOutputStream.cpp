#include "core/io/FDOutputStream.h"

#include <unistd.h>

#include "core/io/SystemCall.h"

namespace kiv {

Result<size_t> FDOutputStream::write(ByteView bytes) {
  const ssize_t count = TEMP_FAILURE_RETRY(::write(descriptor_, bytes.data(), bytes.size()));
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
