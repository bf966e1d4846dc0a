#include "core/base/Utf8.h"

#include <unicode/utf8.h>

#include <algorithm>

namespace kiv {

// The length in bytes of the first character of a text, which must not be empty; 0 when it is not UTF-8.
static size_t leadingCharacterLength(std::string_view text) {
  const auto longest = static_cast<int32_t>(std::min<size_t>(text.size(), U8_MAX_LENGTH));
  int32_t length = 0;
  UChar32 character;
  U8_NEXT(text.data(), length, longest, character);
  return character < 0 ? 0 : length;
}

bool isUTF8(std::string_view text) {
  while (!text.empty()) {
    const size_t length = leadingCharacterLength(text);
    if (length == 0) return false;
    text.remove_prefix(length);
  }
  return true;
}

std::string asUTF8(std::string_view text) {
  std::string result;
  while (!text.empty()) {
    const size_t length = leadingCharacterLength(text);
    result += length ? text.substr(0, length) : "\uFFFD";
    text.remove_prefix(std::max<size_t>(length, 1));
  }
  return result;
}

}  // namespace kiv
