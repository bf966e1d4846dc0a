/*
 * Converts bytes to and from hex and Base64, and shifts text by 32 before writing it as hex. The
 * hex decoder fails on a bad digit, while the Base64 decoder returns what it has read up to the
 * first character it doesn't know.
 */
#include "core/crypto/Encoding.h"

#include <openssl/evp.h>

#include "core/base/ZoLog.h"

namespace kiv {

std::string hexStringWithData(ByteView data) {
  static constexpr char kDigits[] = "0123456789abcdef";
  std::string hex;
  hex.reserve(data.size() * 2);
  for (uint8_t byte : data) {
    hex += kDigits[byte >> 4];
    hex += kDigits[byte & 15];
  }
  return hex;
}

static int hexDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

Result<Bytes> hexStringToData(std::string_view hex) {
  Bytes data;
  data.reserve(hex.size() / 2);
  // Stops before a single last digit, so "abc" gives the one byte AB.
  for (size_t i = 0; i + 1 < hex.size(); i += 2) {
    const int high = hexDigit(hex[i]), low = hexDigit(hex[i + 1]);
    if (high < 0 || low < 0) return fail("NSStringExtraErrorDomain", -1, fmt::format("invalid hex string {}", hex));
    data.push_back(static_cast<uint8_t>(high << 4 | low));
  }
  return data;
}

std::string encodeBase64(ByteView data) {
  // Each group of up to three bytes takes four characters: 4 bytes give (4 + 2) / 3 * 4 = 8, and
  // one more for the zero.
  std::string text((data.size() + 2) / 3 * 4 + 1, '\0');  // the library adds a zero byte
  EVP_EncodeBlock(reinterpret_cast<uint8_t*>(text.data()), data.data(), static_cast<int>(data.size()));
  text.pop_back();
  return text;
}

std::string encodeBase64URLSafe(ByteView data) {
  std::string text = encodeBase64(data);
  std::erase(text, '=');
  for (char& c : text) c = c == '+' ? '-' : c == '/' ? '_' : c;
  return text;
}

Bytes decodeBase64(std::string_view text) {
  static constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  Bytes data;
  data.reserve(text.size() / 4 * 3);
  uint32_t bits = 0;
  int inGroup = 0;  // characters so far; every one but the first completes a byte
  for (char c : text) {
    if (inGroup == 0 && (c == '\r' || c == '\n')) continue;
    const size_t value = kAlphabet.find(c);
    if (value == std::string_view::npos) break;
    bits = bits << 6 | static_cast<uint32_t>(value);
    // The shift is 4, 2 and 0 for the second, third and fourth character. In "YQ==", Y is 24 and Q
    // is 16, so bits is 1552, and 1552 >> 4 is 97, "a". Older bits fall away in the cast.
    if (inGroup > 0) data.push_back(static_cast<uint8_t>(bits >> (6 - 2 * inGroup)));
    inGroup = (inGroup + 1) % 4;
  }
  return data;
}

std::string kivEncodedString(std::string_view text) {
  Bytes bytes(text.begin(), text.end());
  // Bytes below 32 wrap around: a line feed, 10, becomes 234, and adding 32 when decoding brings
  // it back.
  for (uint8_t& byte : bytes) byte -= 32;
  return hexStringWithData(bytes);
}

std::optional<std::string> kivDecodedString(std::string_view encoded) {
  const auto bytes = hexStringToData(encoded);
  if (!bytes) {
    LOG_ERROR("failed to decode hex string: {}", bytes.error());
    return std::nullopt;
  }
  std::string text(textOf(*bytes));
  for (char& c : text) c = static_cast<char>(c + 32);
  return text;
}

}  // namespace kiv
