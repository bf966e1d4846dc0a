#pragma once

#include "core/io/FieldIO.h"

namespace kiv {

// Reads version-5 records, whose fields depend on the record's version. Each call names the first and the last version
// that have the field. In other versions the result is 0, false or an absent text.
struct VersionedInput {
  BufferedInputStream& from;
  int32_t version;

  static constexpr int32_t kAll = 0, kLatest = 999;

  template <class T>
  Result<T> read(int32_t first = kAll, int32_t last = kLatest) {
    if (version < first || version > last) return T();
    if constexpr (std::same_as<T, bool>) {
      return BooleanIO::read(from);
    } else if constexpr (std::integral<T>) {
      return IntegerField<T>::read(from);
    } else if constexpr (std::same_as<T, Bytes>) {
      return DataIO::read(from);
    } else if constexpr (std::same_as<T, std::optional<Date>>) {
      return DateIO::read(from);
    } else {
      static_assert(std::same_as<T, std::optional<std::string>>);
      return StringIO::read(from);
    }
  }
};

}  // namespace kiv
