#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Date.h"
#include "core/io/BufferedInputStream.h"

// The fields of every binary record: plain concatenation, no framing, integers big-endian.
//
//   IntegerIO   4 or 8 bytes, two's complement
//   BooleanIO   1 byte; any byte but 0 reads as true
//   StringIO    present (BooleanIO), then a 64-bit byte count and UTF-8 bytes
//   DataIO      64-bit byte count, bytes
//   DateIO      present, then signed 64-bit milliseconds since 1970
//   DoubleIO    a StringIO text with six digits after the point
//   NSErrorIO   see NSErrorIO.cpp
namespace kiv {

template <std::integral Int>
struct IntegerField {
  using Unsigned = std::make_unsigned_t<Int>;
  static Unsigned swap(Unsigned value) {
    return sizeof(Int) == 4 ? __builtin_bswap32(value) : __builtin_bswap64(value);
  }
  static void write(Int value, Bytes& to) {
    const Unsigned bytes = swap(static_cast<Unsigned>(value));
    to.resize(to.size() + sizeof bytes);  // g++ 12 warns wrongly about insert
    std::memcpy(to.data() + to.size() - sizeof bytes, &bytes, sizeof bytes);
  }
  static Result<Int> read(BufferedInputStream& from) {
    Unsigned value = 0;
    if (auto result = from.readExactly(ByteSpan(reinterpret_cast<uint8_t*>(&value), sizeof value)); !result)
      return std::unexpected(std::move(result).error());
    return static_cast<Int>(swap(value));
  }
};

struct IntegerIO {
  static void writeInt32(int32_t value, Bytes& to) { IntegerField<int32_t>::write(value, to); }
  static void writeUInt32(uint32_t value, Bytes& to) { IntegerField<uint32_t>::write(value, to); }
  static void writeInt64(int64_t value, Bytes& to) { IntegerField<int64_t>::write(value, to); }
  static void writeUInt64(uint64_t value, Bytes& to) { IntegerField<uint64_t>::write(value, to); }
  static Result<int32_t> readInt32(BufferedInputStream& from) { return IntegerField<int32_t>::read(from); }
  static Result<uint32_t> readUInt32(BufferedInputStream& from) { return IntegerField<uint32_t>::read(from); }
  static Result<int64_t> readInt64(BufferedInputStream& from) { return IntegerField<int64_t>::read(from); }
  static Result<uint64_t> readUInt64(BufferedInputStream& from) { return IntegerField<uint64_t>::read(from); }
};

struct BooleanIO {
  static void write(bool value, Bytes& to) { to.push_back(value ? 1 : 0); }
  static Result<bool> read(BufferedInputStream& from);
};

struct StringIO {
  static void write(std::optional<std::string_view> text, Bytes& to);
  static void writeAbsent(Bytes& to) { to.push_back(0); }
  // Text that is not UTF-8 counts as absent.
  static Result<std::optional<std::string>> read(BufferedInputStream& from);
  static Result<std::optional<std::string_view>> readInPlace(DataInputStream& from);
};

struct DataIO {
  static void write(ByteView data, Bytes& to);
  static Result<Bytes> read(BufferedInputStream& from);
};

struct DateIO {
  static void write(const std::optional<Date>& date, Bytes& to);
  static Result<std::optional<Date>> read(BufferedInputStream& from);
};

struct DoubleIO {
  static void write(double value, Bytes& to);
  static Result<double> read(BufferedInputStream& from);
};

struct NSErrorIO {
  static void write(const std::optional<Error>& error, Bytes& to);
  static Result<std::optional<Error>> read(BufferedInputStream& from);
};

}  // namespace kiv
