#include "core/crypto/Random.h"

#include <openssl/rand.h>

#include <array>
#include <cstdlib>

#include "core/base/ZoLog.h"

namespace kiv {

void fillWithRandomBytes(ByteSpan bytes) {
  if (RAND_bytes_ex(nullptr, bytes.data(), bytes.size(), 0) == 1) return;
  LOG_ERROR("no random bytes");
  std::abort();
}

Bytes dataWithRandomBytesOfLength(size_t length) {
  Bytes bytes(length);
  fillWithRandomBytes(bytes);
  return bytes;
}

std::string stringWithRandomUUID() {
  std::array<uint8_t, 16> b;
  fillWithRandomBytes(b);
  b[6] = (b[6] & 0x0F) | 0x40;
  b[8] = (b[8] & 0x3F) | 0x80;
  auto hex = [&](size_t from, size_t to) { return fmt::format("{:02X}", fmt::join(&b[from], &b[0] + to, "")); };
  return hex(0, 4) + "-" + hex(4, 6) + "-" + hex(6, 8) + "-" + hex(8, 10) + "-" + hex(10, 16);
}

std::string stringWithRandomCharacters(size_t length) {
  static constexpr std::string_view kCharacters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
  std::string text;
  while (text.size() < length) {
    // The last incomplete round of characters is left out, or the first ones would be drawn more often.
    for (uint8_t byte : dataWithRandomBytesOfLength(length - text.size()))
      if (byte < 256 / kCharacters.size() * kCharacters.size()) text += kCharacters[byte % kCharacters.size()];
  }
  return text;
}

}  // namespace kiv
