#pragma once

#include <string>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

class OutputStream {
 public:
  virtual ~OutputStream() = default;
  // The number of bytes taken, which may be fewer than given.
  virtual Result<size_t> write(ByteView bytes) = 0;
  virtual Result<> close() = 0;
  virtual std::string description() const = 0;

  // Writes until all bytes are taken.
  Result<> writeFully(ByteView bytes);
};

// Gathers small writes. The owner flushes before closing; bytes still gathered at the end are dropped with a warning.
class BufferedOutputStream final {
 public:
  explicit BufferedOutputStream(OutputStream& underlying, size_t capacity = 4096);
  ~BufferedOutputStream();
  BufferedOutputStream(const BufferedOutputStream&) = delete;

  Result<> writeFully(ByteView bytes);
  Result<> flush();
  Result<> close();
  uint64_t bytesWritten() const { return bytesWritten_; }

 private:
  Result<> writeThrough(ByteView bytes);
  OutputStream& underlying_;
  Bytes buffer_;
  size_t capacity_;
  uint64_t bytesWritten_ = 0;
  bool errorOccurred_ = false;
};

}  // namespace kiv
