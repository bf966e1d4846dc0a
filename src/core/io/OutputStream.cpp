#include "core/io/OutputStream.h"

#include "core/base/ZoLog.h"

namespace kiv {

Result<> OutputStream::writeFully(ByteView bytes) {
  while (!bytes.empty()) {
    const size_t count = TRY(write(bytes));
    if (count == 0)
      return fail("BufferedOutputStreamErrorDomain", -4,
                  fmt::format("0 bytes written to underlying stream {}", description()));
    bytes = bytes.subspan(count);
  }
  return {};
}

BufferedOutputStream::BufferedOutputStream(OutputStream& underlying, size_t capacity)
    : underlying_(underlying), capacity_(capacity) {
  buffer_.reserve(capacity);
}

BufferedOutputStream::~BufferedOutputStream() {
  if (!buffer_.empty() && !errorOccurred_) LOG_WARN("BufferedOutputStream pos > 0 -- flush wasn't called?!");
}

Result<> BufferedOutputStream::writeFully(ByteView bytes) {
  if (buffer_.size() + bytes.size() > capacity_) TRY(flush());
  if (bytes.size() > capacity_)
    TRY(writeThrough(bytes));
  else
    buffer_.insert(buffer_.end(), bytes.begin(), bytes.end());
  bytesWritten_ += bytes.size();
  return {};
}

Result<> BufferedOutputStream::flush() {
  TRY(writeThrough(buffer_));
  buffer_.clear();
  return {};
}

Result<> BufferedOutputStream::writeThrough(ByteView bytes) {
  auto result = underlying_.writeFully(bytes);
  errorOccurred_ |= !result;
  return result;
}

Result<> BufferedOutputStream::close() {
  return underlying_.close();
}

}  // namespace kiv
