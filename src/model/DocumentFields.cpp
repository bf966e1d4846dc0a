#include "model/DocumentFields.h"

#include "core/base/Result.h"

namespace kiv::document {

Json number(const Json& value) {
  Json result = {{kNumber, value}};
  Json& number = result[std::string(kNumber)];
  if (const auto text = value.get_ptr<const std::string*>()) number = json::parse(*text).value_or(Json());
  if (number.is_boolean()) number = number == true ? 1 : 0;
  return result;
}

std::optional<std::string> text(const Json& value) {
  if (const auto text = value.get_ptr<const std::string*>()) return *text;
  if (value.is_boolean()) return value == true ? "1" : "0";
  return value.is_number() ? std::optional(json::write(value)) : std::nullopt;
}

}  // namespace kiv::document
