#include "core/base/Json.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/base/WithinMemory.h"

namespace kiv::json {

namespace {

const Json* member(const Json& object, std::string_view key) {
  if (!object.is_object()) return nullptr;
  auto found = object.find(key);
  return found == object.end() ? nullptr : &*found;
}

// A number as an integer, cut toward zero; nothing when it doesn't fit.
template <class Integer>
std::optional<Integer> integerOf(const Json* value) {
  if (!value) return {};
  if (auto number = value->get_ptr<const Json::number_unsigned_t*>())
    return std::in_range<Integer>(*number) ? std::optional(static_cast<Integer>(*number)) : std::nullopt;
  if (auto number = value->get_ptr<const Json::number_integer_t*>())
    return std::in_range<Integer>(*number) ? std::optional(static_cast<Integer>(*number)) : std::nullopt;
  if (auto number = value->get_ptr<const Json::number_float_t*>()) {
    const double whole = std::trunc(*number);
    // The largest integer has no double of its own, so the bound is the power of two above it.
    const double end = std::ldexp(1.0, std::numeric_limits<Integer>::digits);
    if (whole >= static_cast<double>(std::numeric_limits<Integer>::min()) && whole < end)
      return static_cast<Integer>(whole);
  }
  return {};
}

// Refuses text that would exhaust the stack (too deeply nested) or the memory (too many values).
Result<> checkSize(std::string_view text) {
  constexpr int kMaxDepth = 512;
  constexpr uint64_t kMemberSize = 100;  // what a value takes in memory, at least
  int depth = 0;
  uint64_t values = 0;
  bool quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '"') quoted = !quoted;
    if (quoted) {
      if (c == '\\') ++i;
    } else if (c == '[' || c == '{') {
      ++values;
      if (++depth > kMaxDepth) return fail("JSONErrorDomain", -1, "JSON is nested too deeply");
    } else if (c == ']' || c == '}') {
      --depth;
    } else if (c == ',') {
      ++values;
    }
  }
  if (fitsInMemory(values * kMemberSize)) return {};
  return fail("JSONErrorDomain", -1, "JSON has more values than this computer can hold");
}

}  // namespace

std::optional<std::string> text(const Json& object, std::string_view key) {
  auto value = member(object, key);
  auto text = value ? value->get_ptr<const std::string*>() : nullptr;
  return text ? std::optional(*text) : std::nullopt;
}

std::optional<int64_t> integer(const Json& object, std::string_view key) {
  return integerOf<int64_t>(member(object, key));
}

std::optional<uint64_t> unsignedInteger(const Json& object, std::string_view key) {
  return integerOf<uint64_t>(member(object, key));
}

std::optional<double> number(const Json& object, std::string_view key) {
  auto value = member(object, key);
  return value && value->is_number() ? std::optional(value->get<double>()) : std::nullopt;
}

std::optional<bool> truth(const Json& object, std::string_view key) {
  auto value = member(object, key);
  if (value && value->is_boolean()) return value->get<bool>();
  if (value && value->is_number()) return value->get<double>() != 0;
  return {};
}

std::optional<Date> date(const Json& object, std::string_view key) {
  auto seconds = number(object, key);
  return seconds ? std::optional(dateFromSeconds(*seconds)) : std::nullopt;
}

const Json* object(const Json& object, std::string_view key) {
  auto value = member(object, key);
  return value && value->is_object() ? value : nullptr;
}

const Json* array(const Json& object, std::string_view key) {
  auto value = member(object, key);
  return value && value->is_array() ? value : nullptr;
}

void setDate(Json& object, std::string_view key, const std::optional<Date>& date) {
  if (date) object[std::string(key)] = wholeSecondsSince1970(*date);
}

Result<Json> parse(ByteView text) {
  TRY(checkSize(textOf(text)));
  try {
    return withinMemory([&] { return Result<Json>(Json::parse(text.begin(), text.end())); });
  } catch (const Json::parse_error& error) {
    // The library's own message quotes the text, which may hold secrets.
    return fail("JSONErrorDomain", -1, fmt::format("invalid JSON at byte {}", error.byte));
  } catch (const Json::exception&) {
    return fail("JSONErrorDomain", -1, "JSON holds a number out of range");
  }
}

std::string write(const Json& value) {
  return value.dump(-1, ' ', false, Json::error_handler_t::replace);
}
std::string writeASCII(const Json& value) {
  return value.dump(-1, ' ', true, Json::error_handler_t::replace);
}
std::string writeIndented(const Json& value) {
  return value.dump(2, ' ', false, Json::error_handler_t::replace);
}

bool equal(const Json& a, const Json& b) {
  if (a.is_array() && b.is_array()) return std::ranges::equal(a, b, equal);
  if (a.is_object() && b.is_object())
    return std::ranges::equal(
        a.get_ref<const Json::object_t&>(), b.get_ref<const Json::object_t&>(),
        [](const auto& x, const auto& y) { return x.first == y.first && equal(x.second, y.second); });
  const auto value = [](const Json& json) { return json.is_boolean() ? Json(json == true ? 1 : 0) : json; };
  return value(a) == value(b);
}

}  // namespace kiv::json
