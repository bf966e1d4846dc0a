#pragma once

#include <string>
#include <string_view>

namespace kiv {

bool isUTF8(std::string_view text);
// Every byte that is not part of UTF-8 becomes U+FFFD.
std::string asUTF8(std::string_view text);

}  // namespace kiv
