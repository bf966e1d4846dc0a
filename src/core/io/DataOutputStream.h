#pragma once

#include "core/io/OutputStream.h"

namespace kiv {

// Appends to bytes in memory, which must outlive it.
class DataOutputStream final : public OutputStream {
 public:
  explicit DataOutputStream(Bytes& data) : data_(data) {}

  Result<size_t> write(ByteView bytes) override {
    data_.insert(data_.end(), bytes.begin(), bytes.end());
    return bytes.size();
  }
  Result<> close() override { return {}; }
  std::string description() const override { return "<DataOutputStream>"; }

 private:
  Bytes& data_;
};

}  // namespace kiv
