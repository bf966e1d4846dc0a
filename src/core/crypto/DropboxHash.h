#pragma once

#include <string>

#include "core/base/Bytes.h"

namespace kiv {

// What Dropbox calls a file's "content_hash": the SHA-256, in hex, of the SHA-256 digests of its blocks of 4 MiB.
struct DropboxHash {
  static std::string hashData(ByteView data);
};

}  // namespace kiv
