#pragma once

#include <chrono>
#include <optional>

#include "core/io/Descriptor.h"
#include "core/io/InputStream.h"

namespace kiv {

// Reads an open descriptor: a pipe from another program, or a file.
class FDInputStream final : public InputStream {
 public:
  using Timeout = std::optional<std::chrono::milliseconds>;
  struct Range {
    uint64_t offset, length;
  };

  // A read that waits longer than the time-out fails with kReadTimeout. The label names the stream in messages. A
  // descriptor given as a plain number stays the caller's, who closes it.
  FDInputStream(int descriptor, std::string label, Timeout timeout = {});
  FDInputStream(Descriptor descriptor, std::string label, Timeout timeout = {});
  // A part of a file, wherever the descriptor's own position is. Ends early when the file does.
  FDInputStream(Descriptor descriptor, std::string label, Range range);

  Result<size_t> read(ByteSpan into) override;
  std::string description() const override;

 private:
  Result<> waitUntilReadable();

  Descriptor owned_;
  int descriptor_;
  std::string label_;
  Timeout timeout_;
  std::optional<Range> range_;  // the part of the file that is still to be read
  bool isFile_;                 // a file never keeps its reader waiting
};

}  // namespace kiv
