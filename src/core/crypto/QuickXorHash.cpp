#include "core/crypto/QuickXorHash.h"

#include <algorithm>

#include "core/crypto/Encoding.h"

namespace kiv {

std::string QuickXorHash::hashData(ByteView data) {
  QuickXorHash hash;
  hash.update(data);
  return encodeBase64(hash.finish());
}

void QuickXorHash::update(ByteView bytes) {
  for (size_t column = length_ % columns_.size(); !bytes.empty(); column = 0) {
    const size_t count = std::min(columns_.size() - column, bytes.size());
    for (size_t i = 0; i < count; ++i) columns_[column + i] ^= bytes[i];
    length_ += count;
    bytes = bytes.subspan(count);
  }
}

Bytes QuickXorHash::finish() const {
  Bytes digest(20);
  for (size_t column = 0; column < columns_.size(); ++column) {
    const size_t bit = column * 11 % 160;
    const unsigned shifted = unsigned{columns_[column]} << bit % 8;
    digest[bit / 8] ^= static_cast<uint8_t>(shifted);
    digest[(bit / 8 + 1) % digest.size()] ^= static_cast<uint8_t>(shifted >> 8);
  }
  for (size_t i = 0; i < 8; ++i) digest[12 + i] ^= static_cast<uint8_t>(length_ >> 8 * i);
  return digest;
}

}  // namespace kiv
