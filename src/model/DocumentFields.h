#pragma once

#include <concepts>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <utility>

#include "core/base/Json.h"

// Each record of this folder lists its fields once, in a function fields(record, visit) that calls visit(key, field)
// for one after the other. The two visitors here make the record's JSON document of that list. Documents come from many
// versions and programs, so numbers, booleans and numeric texts read as one another. Anything else of a wrong type is
// absent.
namespace kiv {

// Which program's form of a record is meant, where the agent's and its clients' differ.
enum class Form { agent, client };

namespace document {

std::optional<std::string> text(const Json& value);
// Converts the value to a number if it can be one. The result is an object with the number under kNumber, for
// json::integer and the like.
inline constexpr std::string_view kNumber = "number";
Json number(const Json& value);

template <class T>
std::optional<T> read(const Json& object, std::string_view key) {
  const auto found = object.find(key);
  if (found == object.end()) return {};
  if constexpr (std::same_as<T, std::string>) {
    return text(*found);
  } else if constexpr (std::same_as<T, bool>) {
    return json::truth(number(*found), kNumber);
  } else if constexpr (std::same_as<T, Date>) {
    return json::date(number(*found), kNumber);
  } else if constexpr (std::floating_point<T>) {
    return json::number(number(*found), kNumber);
  } else if constexpr (std::unsigned_integral<T>) {
    const auto value = json::unsignedInteger(number(*found), kNumber);
    return value && std::in_range<T>(*value) ? std::optional(static_cast<T>(*value)) : std::nullopt;
  } else {
    static_assert(std::signed_integral<T>);
    const auto value = json::integer(number(*found), kNumber);
    return value && std::in_range<T>(*value) ? std::optional(static_cast<T>(*value)) : std::nullopt;
  }
}

template <class T>
concept Texts =
    !std::same_as<T, Json> && std::ranges::range<T> && std::same_as<std::ranges::range_value_t<T>, std::string>;

}  // namespace document

struct ReadDocument {
  const Json& json;
  std::string* misread = nullptr;  // if given, gets the key of a value that is there, but of a wrong type

  template <class T>
  void operator()(std::string_view key, std::optional<T>& field) const {
    field = document::read<T>(json, key);
    check(key, field.has_value());
  }
  template <class T>
  void operator()(std::string_view key, T& field) const {
    std::optional<T> value;
    (*this)(key, value);
    field = std::move(value).value_or(T());
  }
  template <document::Texts T>
  void operator()(std::string_view key, T& field) const {
    field.clear();
    check(key, json::array(json, key));
    if (const Json* list = json::array(json, key))
      for (const Json& entry : *list)
        if (auto text = document::text(entry)) field.insert(field.end(), std::move(*text));
  }
  void operator()(std::string_view key, Json& field) const {  // an object, carried whole
    const Json* object = json::object(json, key);
    field = object ? *object : Json();
    check(key, object);
  }
  void check(std::string_view key, bool isRead) const {
    if (misread && !isRead && json.contains(key) && !json[key].is_null()) *misread = key;
  }
};

// Leaves out absent fields. Dates are whole seconds.
struct WriteDocument {
  Json& json;

  template <class T>
  void operator()(std::string_view key, const std::optional<T>& field) const {
    json::setIfPresent(json, key, field);
  }
  void operator()(std::string_view key, const std::optional<Date>& field) const { json::setDate(json, key, field); }
  template <class T>
  void operator()(std::string_view key, const T& field) const {
    json[std::string(key)] = field;
  }
  void operator()(std::string_view key, const Json& field) const {
    if (!field.is_null()) json[std::string(key)] = field;
  }
};

}  // namespace kiv
