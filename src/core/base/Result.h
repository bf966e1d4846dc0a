#pragma once

#include <expected>
#include <utility>

#include "core/base/Error.h"

namespace kiv {

// What every operation that can fail returns. It must not be dropped.
template <class T = void>
class [[nodiscard]] Result : public std::expected<T, Error> {
 public:
  using std::expected<T, Error>::expected;
};

// Has no conversion to bool, which would look like the answer: ask has_value().
template <>
class [[nodiscard]] Result<bool> : public std::expected<bool, Error> {
 public:
  using std::expected<bool, Error>::expected;
  explicit operator bool() const = delete;
};

// For classes that derive from std::expected, its own comparison with a value is ambiguous since GCC 14.
template <class T, class Value>
bool operator==(const Result<T>& result, const Value& value) {
  return static_cast<const std::expected<T, Error>&>(result) == value;
}

inline std::unexpected<Error> fail(Error error) {
  return std::unexpected<Error>(std::move(error));
}
inline std::unexpected<Error> fail(std::string_view domain, int64_t code, std::string description) {
  return std::unexpected<Error>(Error(domain, code, std::move(description)));
}

namespace detail {
template <class T>
T take(std::expected<T, Error>&& result) {
  if constexpr (!std::is_void_v<T>) return *std::move(result);
}
}  // namespace detail

}  // namespace kiv

// auto bytes = TRY(read(loc)) takes the value of a result, or returns its error from the function in which it stands.
// Use it as a whole statement or initialiser. Leaving the function from inside a larger expression would skip the
// destructors of that expression's temporaries.
#define TRY(...)                                                               \
  ({                                                                           \
    auto tryResult_ = (__VA_ARGS__);                                           \
    if (!tryResult_.has_value()) [[unlikely]]                                  \
      return ::std::unexpected<::kiv::Error>(::std::move(tryResult_).error()); \
    ::kiv::detail::take(::std::move(tryResult_));                              \
  })
