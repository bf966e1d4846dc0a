#pragma once

#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Bytes.h"
#include "core/base/Date.h"
#include "core/base/Result.h"

// The one place that reads and writes JSON. The library throws on a wrong type and on text that is not UTF-8; these
// functions don't, and nobody else calls its converters.
namespace kiv {

namespace json {

// The member under a key; nothing when it is absent, null or of another type, or when `object` is not an object.
std::optional<std::string> text(const Json& object, std::string_view key);
std::optional<int64_t> integer(const Json& object, std::string_view key);
std::optional<uint64_t> unsignedInteger(const Json& object, std::string_view key);
std::optional<double> number(const Json& object, std::string_view key);
std::optional<bool> truth(const Json& object, std::string_view key);  // numbers count too: 0 is false
std::optional<Date> date(const Json& object, std::string_view key);   // seconds since 1970, fractions accepted
const Json* object(const Json& object, std::string_view key);
const Json* array(const Json& object, std::string_view key);

// Dates are written as whole seconds since 1970.
void setDate(Json& object, std::string_view key, const std::optional<Date>& date);
// An absent value leaves the object as it is.
template <class T>
void setIfPresent(Json& object, std::string_view key, const std::optional<T>& value) {
  if (value) object[std::string(key)] = *value;
}

// Nesting deeper than 512 is an error: copying and writing a value recurses.
Result<Json> parse(ByteView text);
inline Result<Json> parse(std::string_view text) {
  return parse(bytesOf(text));
}
// Compact or indented text. Bytes that are not UTF-8 become U+FFFD.
std::string write(const Json& value);
std::string writeASCII(const Json& value);  // writes "ö" as \u00f6, for headers, which take only ASCII
std::string writeIndented(const Json& value);

// Compares values, not types: 1, 1.0 and true are equal.
bool equal(const Json& a, const Json& b);

}  // namespace json
}  // namespace kiv
