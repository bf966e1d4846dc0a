#pragma once

#include "core/io/OutputStream.h"

namespace kiv {

// Writes to an open descriptor, which stays its owner's: closing the stream is an error.
class FDOutputStream final : public OutputStream {
 public:
  explicit FDOutputStream(int descriptor) : descriptor_(descriptor) {}

  Result<size_t> write(ByteView bytes) override;
  Result<> close() override;
  std::string description() const override;

 private:
  int descriptor_;
};

}  // namespace kiv
