#pragma once

#include "core/io/Descriptor.h"
#include "core/io/OutputStream.h"

namespace kiv {

// Writes a file. The first write opens it, and empties it unless appending: without a write, nothing is created or
// changed. For a file that must be whole or absent use writeAtomically.
class FileOutputStream final : public OutputStream {
 public:
  explicit FileOutputStream(std::string path, bool append = false) : path_(std::move(path)), append_(append) {}

  Result<size_t> write(ByteView bytes) override;
  Result<> syncToDisk();
  Result<> close() override;
  std::string description() const override { return "<FileOutputStream: path=" + path_ + ">"; }

 private:
  std::string path_;
  bool append_;
  Descriptor file_;
};

}  // namespace kiv
