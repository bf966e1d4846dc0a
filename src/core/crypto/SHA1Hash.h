#pragma once

#include <string>

#include "core/io/InputStream.h"

namespace kiv {

// Digests as 40 hex digits.
struct SHA1Hash {
  static constexpr std::string_view errorDomain = "SHA1HashErrorDomain";

  static std::string hashData(ByteView data);
  static std::string hashData(ByteView salt, ByteView data);
  static Result<std::string> hashFile(const std::string& path);
  static Result<std::string> hashStream(InputStream& stream);  // up to its end
  // The next bytes of a stream; fails with -4 when it ends first.
  static Result<std::string> hashStream(InputStream& stream, uint64_t length);
  // Hashes only the image data of a JPEG file, so that a change of metadata keeps the digest. Other files count as a
  // whole.
  static Result<std::string> hashPhoto(const std::string& path);
};

}  // namespace kiv
