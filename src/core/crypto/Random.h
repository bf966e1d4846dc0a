#pragma once

#include <string>

#include "core/base/Bytes.h"

// Unpredictable values from the system's secure generator. They cannot fail: without randomness the program ends,
// since going on with predictable keys would be worse.
namespace kiv {

void fillWithRandomBytes(ByteSpan bytes);
Bytes dataWithRandomBytesOfLength(size_t length);
std::string stringWithRandomUUID();                     // upper case, with hyphens
std::string stringWithRandomCharacters(size_t length);  // letters and digits

}  // namespace kiv
