#pragma once

#include <fmt/format.h>

#include <optional>
#include <ranges>
#include <string>
#include <string_view>

#include "agentapi/Routes.h"

// What the handlers of requests share: how a request's parameters are read, and how answers are written.
namespace kiv {

// --- Parameters, which the table of routes has checked ---

inline std::string text(const Json& parameters, std::string_view key) {
  return json::text(parameters, key).value();
}
inline int64_t integer(const Json& parameters, std::string_view key) {
  return json::integer(parameters, key).value();
}
inline bool truth(const Json& parameters, std::string_view key) {
  return json::truth(parameters, key).value();
}

// A negative limit means none.
inline std::optional<int64_t> limit(const Json& parameters) {
  const auto limit = json::integer(parameters, "limit");
  return limit && *limit >= 0 ? limit : std::nullopt;
}

// --- Answers ---

template <class T>
Json toJSON(const T& record) {
  return record.toJSON();
}
template <std::ranges::input_range Records>
Json toJSON(const Records& records) {
  Json array = Json::array();
  for (const auto& record : records) array.push_back(record.toJSON());
  return array;
}

template <class T>
Result<Json> reply(const Result<T>& result) {
  if (!result) return fail(result.error());
  if constexpr (std::is_void_v<T>)
    return Json();
  else
    return toJSON(*result);
}

// An object with this one key, or an empty one when the value is missing or can't be found.
template <class T>
Result<Json> replyWith(const char* key, const Result<T>& value) {
  if (!value.has_value() && !value.error().isNotFound()) return fail(value.error());
  Json object = Json::object();
  if (value.has_value()) object[key] = *value;
  return object;
}

inline std::unexpected<Error> unavailable(std::string_view what) {
  return fail(APICall::errorDomain, -1, fmt::format("{} not available in this version of the agent", what));
}

}  // namespace kiv
