#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

std::string hexStringWithData(ByteView data);  // lower case
// Either case; a last single digit is ignored.
Result<Bytes> hexStringToData(std::string_view hex);

std::string encodeBase64(ByteView data);         // padded, without line breaks
std::string encodeBase64URLSafe(ByteView data);  // "-" and "_", not padded
// Lenient: decoding ends at the first character that is not of the standard alphabet; line breaks between groups of
// four are skipped.
Bytes decodeBase64(std::string_view text);

// Keeps a built-in constant from being read at a glance. No protection.
std::string kivEncodedString(std::string_view text);
std::optional<std::string> kivDecodedString(std::string_view encoded);

}  // namespace kiv
