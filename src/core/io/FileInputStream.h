#pragma once

#include "core/io/FDInputStream.h"

namespace kiv {

// Reads a part of a file, which is opened by the first read. A symbolic link is not followed.
class FileInputStream final : public InputStream {
 public:
  FileInputStream(std::string path, uint64_t offset, uint64_t length);

  Result<size_t> read(ByteSpan into) override;
  std::string description() const override;

 private:
  std::string path_;
  FDInputStream::Range range_;
  std::optional<FDInputStream> file_;
};

}  // namespace kiv
