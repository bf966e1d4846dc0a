#pragma once

#include "core/base/Json.h"

namespace kiv::PropertyList {

// Reads property lists, XML in UTF-8 or binary, as JSON. Dates become whole seconds since 1970, data base64. Nesting
// deeper than 100 is an error.
Result<Json> parse(ByteView bytes);

}  // namespace kiv::PropertyList
