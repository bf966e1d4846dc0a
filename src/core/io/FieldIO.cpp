#include "core/io/FieldIO.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "core/base/Utf8.h"

namespace kiv {

namespace {

constexpr uint64_t kMaximumStringLength = uint64_t{1} << 31;
constexpr uint64_t kMaximumDataLength = 4'000'000'000;

// The length that stands before a text; nothing where the field says that there is no text.
Result<std::optional<uint64_t>> readStringLength(BufferedInputStream& from) {
  if (!TRY(BooleanIO::read(from))) return std::nullopt;
  const uint64_t length = TRY(IntegerIO::readUInt64(from));
  if (length > kMaximumStringLength)
    return fail("InputStreamErrorDomain", -28,
                fmt::format("absurd string length {} in [StringIO newString:] from {}", length, from.description()));
  return length;
}

}  // namespace

Result<bool> BooleanIO::read(BufferedInputStream& from) {
  uint8_t byte = 0;
  TRY(from.readExactly(ByteSpan(&byte, 1)));
  return byte != 0;
}

void StringIO::write(std::optional<std::string_view> text, Bytes& to) {
  BooleanIO::write(text.has_value(), to);
  if (text) DataIO::write(bytesOf(*text), to);
}

Result<std::optional<std::string>> StringIO::read(BufferedInputStream& from) {
  const auto length = TRY(readStringLength(from));
  if (!length) return std::nullopt;
  std::string text;
  if (*length <= 4096) {  // nearly every text; read in place
    text.resize(*length);
    TRY(from.readExactly(ByteSpan(reinterpret_cast<uint8_t*>(text.data()), *length)));
  } else {
    text = textOf(TRY(from.readExactly(*length)));
  }
  if (!isUTF8(text)) return std::nullopt;
  return text;
}

Result<std::optional<std::string_view>> StringIO::readInPlace(DataInputStream& from) {
  const auto length = TRY(readStringLength(from));
  if (!length) return std::nullopt;
  const std::string_view text = textOf(TRY(from.readInPlace(*length)));
  return isUTF8(text) ? std::optional(text) : std::nullopt;
}

void DataIO::write(ByteView data, Bytes& to) {
  IntegerIO::writeUInt64(data.size(), to);
  to.insert(to.end(), data.begin(), data.end());
}

Result<Bytes> DataIO::read(BufferedInputStream& from) {
  const uint64_t length = TRY(IntegerIO::readUInt64(from));
  if (length > kMaximumDataLength)
    return fail("InputStreamErrorDomain", -28,
                fmt::format("absurd data length {} in [DataIO read:] from {}", length, from.description()));
  return from.readExactly(length);
}

void DateIO::write(const std::optional<Date>& date, Bytes& to) {
  BooleanIO::write(date.has_value(), to);
  if (date) IntegerIO::writeInt64(duration_cast<std::chrono::milliseconds>(date->time_since_epoch()).count(), to);
}

Result<std::optional<Date>> DateIO::read(BufferedInputStream& from) {
  if (!TRY(BooleanIO::read(from))) return std::nullopt;
  constexpr int64_t kLast = duration_cast<std::chrono::milliseconds>(Date::max().time_since_epoch()).count();
  const int64_t milliseconds = TRY(IntegerIO::readInt64(from));
  return Date(std::chrono::milliseconds(std::clamp(milliseconds, -kLast, kLast)));
}

void DoubleIO::write(double value, Bytes& to) {
  StringIO::write(fmt::format("{:f}", value), to);
}

Result<double> DoubleIO::read(BufferedInputStream& from) {
  const auto text = TRY(StringIO::read(from));
  if (!text) return fail("DoubleIOErrorDomain", -1, "nil string; expected a double");
  double value = 0;  // stays 0 for a text that is no number
  std::from_chars(text->data(), text->data() + text->size(), value);
  return value;
}

}  // namespace kiv
