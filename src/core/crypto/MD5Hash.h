#pragma once

#include <string>

#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"

namespace kiv {

struct MD5Hash {
  static Bytes digestOfData(ByteView data) { return Digest::of(Digest::Kind::md5, {data}); }  // 16 bytes
  static std::string hashData(ByteView data) { return hexStringWithData(digestOfData(data)); }
  static std::string hashDataBase64Encode(ByteView data) { return encodeBase64(digestOfData(data)); }
  // The hash of the first `length` bytes of a file.
  static Result<std::string> hashFile(const std::string& path, uint64_t length);
};

}  // namespace kiv
