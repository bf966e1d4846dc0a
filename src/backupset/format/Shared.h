#pragma once

#include <concepts>
#include <memory>
#include <optional>
#include <utility>

namespace kiv {

// A value that many hold and nobody changes; a copy costs a pointer. It may be absent, and then reads as an empty value
// without harm. Compares by value.
template <class T>
class Shared {
 public:
  Shared() = default;
  template <std::convertible_to<T> Value>
  Shared(Value&& value) : value_(std::make_shared<const T>(std::forward<Value>(value))) {}
  Shared(std::optional<T> value) : value_(value ? std::make_shared<const T>(*std::move(value)) : nullptr) {}

  explicit operator bool() const { return value_ != nullptr; }
  const T& operator*() const { return value_ ? *value_ : kEmpty; }
  const T* operator->() const { return &**this; }
  bool operator==(const Shared& other) const {
    return value_ == other.value_ || (value_ && other.value_ && *value_ == *other.value_);
  }

 private:
  inline static const T kEmpty{};
  std::shared_ptr<const T> value_;
};

}  // namespace kiv
