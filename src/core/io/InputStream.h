#pragma once

#include <string>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// Bytes from somewhere. Used by one thread at a time, like every stream here.
class InputStream {
 public:
  virtual ~InputStream() = default;
  // The number of bytes read, at least one; 0 at the end.
  virtual Result<size_t> read(ByteSpan into) = 0;
  virtual std::string description() const = 0;  // stands in error texts

  // Everything up to the end. A good guess of its length saves copying.
  Result<Bytes> slurp(size_t expected = 4095);
  // Reads everything into fixed memory. Content that fills it exactly fails with -49: give at least one byte more.
  Result<size_t> slurpIntoBuffer(ByteSpan buffer);
};

}  // namespace kiv
