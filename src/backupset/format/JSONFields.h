#pragma once

#include <concepts>
#include <string>

#include "core/base/Json.h"

// Each record type lists its fields once, in a function fields(record, visit) that calls visit(key, field) for each of
// them. A third argument is the tree version that introduced the field. These two visitors make the JSON form of the
// list; those of TreeIO.h make the binary one.
namespace kiv {

// Fields that are absent or of another type become 0, false, an empty or an absent text.
struct ReadFromJSON {
  const Json& json;

  template <class Field>
  void operator()(std::string_view key, Field& field, uint32_t = 0) const {
    if constexpr (std::same_as<Field, bool>) {
      field = json::truth(json, key).value_or(false);
    } else if constexpr (std::signed_integral<Field>) {
      field = static_cast<Field>(json::integer(json, key).value_or(0));
    } else if constexpr (std::unsigned_integral<Field>) {
      field = static_cast<Field>(json::unsignedInteger(json, key).value_or(0));
    } else if constexpr (std::same_as<Field, std::string>) {
      field = json::text(json, key).value_or("");
    } else {
      field = json::text(json, key);
    }
  }
};

// Absent texts are left out.
struct WriteToJSON {
  Json& json;

  template <class Field>
  void operator()(std::string_view key, const Field& field, uint32_t = 0) const {
    if constexpr (std::integral<Field> || std::same_as<Field, std::string>) {
      json[std::string(key)] = field;
    } else if (field) {
      json[std::string(key)] = *field;
    }
  }
};

}  // namespace kiv
