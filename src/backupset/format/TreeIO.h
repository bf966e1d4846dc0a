#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "backupset/format/Shared.h"
#include "core/io/FieldIO.h"

// The binary form of what lies in a tree: visitors for a record type's list of fields, as in JSONFields.h.
namespace kiv {

// The bytes of a tree while it is read, in place.
class TreeInput {
 public:
  explicit TreeInput(ByteView bytes) : stream(bytes, "tree") {}

  DataInputStream stream;
  uint32_t version = 0;        // of the tree: says which fields are there
  std::optional<Error> error;  // of the first field that could not be read; no more are read then

  // Call before reading each element of a list, with its size in memory. Refuses a tree that the memory can't hold.
  Result<> willTake(size_t bytes);

  template <class Field>
  void operator()(std::string_view, Field& field, uint32_t sinceVersion = 0) {
    if (error || version < sinceVersion) return;
    if constexpr (std::same_as<Field, bool>) {
      take(BooleanIO::read(stream), field);
    } else if constexpr (std::same_as<Field, uint16_t>) {
      take(IntegerIO::readUInt32(stream), field);
    } else if constexpr (std::integral<Field>) {
      take(IntegerField<Field>::read(stream), field);
    } else {
      take(sharedText(), field);
    }
  }

 private:
  template <class Value, class Field>
  void take(Result<Value>&& result, Field& field) {
    if (result.has_value())
      field = static_cast<Field>(*std::move(result));
    else
      error = std::move(result).error();
  }
  // Many nodes name the same packs and owners: equal texts give one Shared.
  Result<Shared<std::string>> sharedText();
  std::unordered_map<std::string_view, Shared<std::string>> texts_;  // keys lie in the tree's bytes
  uint64_t taken_ = 0;
};

struct TreeOutput {
  Bytes& to;

  template <class Field>
  void operator()(std::string_view, const Field& field, uint32_t = 0) const {
    if constexpr (std::same_as<Field, bool>) {
      BooleanIO::write(field, to);
    } else if constexpr (std::same_as<Field, uint16_t>) {
      IntegerIO::writeUInt32(field, to);
    } else if constexpr (std::integral<Field>) {
      IntegerField<Field>::write(field, to);
    } else {
      field ? StringIO::write(*field, to) : StringIO::writeAbsent(to);
    }
  }
};

}  // namespace kiv
