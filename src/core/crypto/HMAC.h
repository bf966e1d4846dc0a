#pragma once

#include <array>
#include <initializer_list>

#include "core/base/Bytes.h"

namespace kiv {

// The HMAC of one message, given in parts.
std::array<uint8_t, 32> hmacSHA256(ByteView key, std::initializer_list<ByteView> message);

// Takes the same time wherever the first difference is. For signatures.
bool equalInConstantTime(ByteView a, ByteView b);

}  // namespace kiv
