#pragma once

#include "core/crypto/Digest.h"

namespace kiv {

// Digests of 32 bytes.
struct SHA256Hash {
  static Bytes hashData(ByteView data) { return Digest::of(Digest::Kind::sha256, {data}); }
  static Bytes hashData(ByteView salt, ByteView data) { return Digest::of(Digest::Kind::sha256, {salt, data}); }
};

}  // namespace kiv
