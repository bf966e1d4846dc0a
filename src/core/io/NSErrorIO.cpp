#include <fmt/format.h>

#include <cmath>

#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/io/FieldIO.h"

// An error that goes from one process to another:
//
//   present      BooleanIO; nothing follows when there is no error
//   domain       StringIO
//   code         64 bits
//   description  StringIO
//   facts        each: key (StringIO), type (32 bits), value
//                  1 text (StringIO)   2 whole number (64 bits)   3 number (DoubleIO)
//                  4 URL (StringIO)    5 error (the same again)
//   end          an absent StringIO in place of a key
namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "NSErrorIOErrorDomain";
constexpr int kMaximumNesting = 32;

enum ValueType : int32_t { kText = 1, kInteger = 2, kDouble = 3, kUrl = 4, kError = 5 };

// Descriptions name files, whose names may be any bytes. Text that is not UTF-8 would arrive as absent.
void writeText(std::string_view text, Bytes& to) {
  StringIO::write(asUTF8(text), to);
}

void writeValue(const ErrorValue& value, Bytes& to) {
  if (auto text = std::get_if<std::string>(&value)) {
    IntegerIO::writeInt32(kText, to);
    writeText(*text, to);
  } else if (auto url = std::get_if<Url>(&value)) {
    IntegerIO::writeInt32(kUrl, to);
    writeText(url->text, to);
  } else if (auto error = std::get_if<std::shared_ptr<const Error>>(&value)) {
    IntegerIO::writeInt32(kError, to);
    NSErrorIO::write(**error, to);
  } else if (auto integer = std::get_if<int64_t>(&value)) {
    IntegerIO::writeInt32(kInteger, to);
    IntegerIO::writeInt64(*integer, to);
  } else if (double number = std::get<double>(value); number == std::floor(number) && std::abs(number) < 0x1p63) {
    writeValue(static_cast<int64_t>(number), to);
  } else {
    IntegerIO::writeInt32(kDouble, to);
    DoubleIO::write(number, to);
  }
}

Result<std::optional<Error>> readError(BufferedInputStream& from, int nesting);

Result<std::optional<ErrorValue>> readValue(BufferedInputStream& from, int nesting) {
  switch (TRY(IntegerIO::readInt32(from))) {
    case kText:
      return TRY(StringIO::read(from));
    case kInteger:
      return TRY(IntegerIO::readInt64(from));
    case kDouble:
      return TRY(DoubleIO::read(from));
    case kUrl:
      if (auto text = TRY(StringIO::read(from))) return Url{*std::move(text)};
      return std::nullopt;
    case kError:
      if (auto error = TRY(readError(from, nesting + 1))) return std::make_shared<const Error>(*std::move(error));
      return std::nullopt;
    default:
      return std::nullopt;
  }
}

Result<std::optional<Error>> readError(BufferedInputStream& from, int nesting) {
  if (!TRY(BooleanIO::read(from))) return std::nullopt;
  if (nesting > kMaximumNesting) return fail(kErrorDomain, -1, "errors nested too deeply");
  const auto domain = TRY(StringIO::read(from));
  const int64_t code = TRY(IntegerIO::readInt64(from));
  ErrorInfo info;
  if (auto description = TRY(StringIO::read(from))) info.emplace(kDescriptionKey, *std::move(description));
  while (auto key = TRY(StringIO::read(from))) {
    if (auto value = TRY(readValue(from, nesting))) info.insert_or_assign(*std::move(key), *std::move(value));
  }
  if (!domain) return fail(kErrorDomain, -1, "nil domain");
  if (!info.contains(std::string(kDescriptionKey))) return fail(kErrorDomain, -1, "nil description");
  return Error(*domain, code, std::move(info));
}

}  // namespace

void NSErrorIO::write(const std::optional<Error>& error, Bytes& to) {
  BooleanIO::write(error.has_value(), to);
  if (!error) return;
  writeText(error->domain(), to);
  IntegerIO::writeInt64(error->code(), to);
  writeText(error->description(), to);
  for (const auto& [key, value] : error->info()) {
    writeText(key, to);
    writeValue(value, to);
  }
  StringIO::writeAbsent(to);
}

Result<std::optional<Error>> NSErrorIO::read(BufferedInputStream& from) {
  auto error = TRY(readError(from, 0));
  if (error) LOG_DEBUG("received NSError data: {}", *error);
  return error;
}

}  // namespace kiv
