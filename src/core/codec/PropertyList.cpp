/*
 * Turns a property list into JSON with one of two readers, chosen by the first bytes. XML is
 * loaded by pugixml and walked by valueOf, which calls itself for members. The binary form is read
 * by BinaryPropertyList, which follows object numbers through the table of offsets and holds its
 * reads against the end of the data. Both readers share the limit on depth; the binary one also
 * keeps a budget for the whole file, because one object can be named many times there.
 */
#include "core/codec/PropertyList.h"

#include <fmt/format.h>
#include <unicode/unistr.h>

#include <bit>
#include <pugixml.hpp>

#include "core/base/DateFormats.h"
#include "core/crypto/Encoding.h"

namespace kiv {

namespace {

// Bounds the recursion of both readers, so that deep nesting ends in an error and not in an
// exhausted stack.
constexpr int kMaxDepth = 100;

std::unexpected<Error> invalid(std::string_view what) {
  return fail("PropertyListErrorDomain", -1, fmt::format("invalid property list: {}", what));
}

Result<Json> valueOf(const pugi::xml_node& element, int depth) {
  const std::string_view kind = element.name();
  if (depth > kMaxDepth) return invalid("nested too deeply");
  if (kind == "array" || kind == "dict") {
    Json result = kind == "array" ? Json::array() : Json::object();
    for (pugi::xml_node child = element.first_child(); child; child = child.next_sibling()) {
      // A blank text that is an only child is kept for the sake of <string> </string>, so <array>
      // </array> has one too.
      if (child.type() != pugi::node_element) continue;  // blanks
      if (result.is_array()) {
        result.push_back(TRY(valueOf(child, depth + 1)));
        continue;
      }
      if (child.name() != std::string_view("key")) return invalid("missing key");
      const std::string key = child.child_value();
      // The parser drops comments and the blanks between elements, so the value is the very next
      // node.
      child = child.next_sibling();
      // After a last key without a value, `child` is null. Its empty name fits no kind, so valueOf
      // fails and the loop does not step on from it. A repeated key keeps its last value.
      result[key] = TRY(valueOf(child, depth + 1));
    }
    return result;
  }

  const pugi::xml_node content = element.first_child();
  // Allows one text or none: for <string/> both ends are null and thus equal. A text followed by a
  // CDATA section makes two nodes and is refused.
  if (content != element.last_child() || content.type() == pugi::node_element) return invalid("not a text");
  std::string text = content.value();
  if (kind == "string") return text;
  if (kind == "true" || kind == "false") return kind == "true";
  if (kind == "integer" || kind == "real") {
    // The JSON parser decides between integer and floating point. Other JSON, such as true, is
    // turned away by is_number.
    const auto number = json::parse(text);
    if (number && number->is_number()) return *number;
  } else if (kind == "date") {
    if (const auto date = RFC3339DateParser::parseDateString(text)) return wholeSecondsSince1970(*date);
  } else if (kind == "data") {
    // The text is base64 already, so only line breaks and indentation have to go.
    std::erase_if(text, [](char c) { return std::string_view(" \t\r\n").contains(c); });
    return text;
  }
  // Known kinds also end here when their text could not be read, such as a malformed date.
  return invalid(fmt::format("unknown {}", kind));
}

Result<Json> readXML(ByteView bytes) {
  // Line ends are not normalized, as parse_eol is left out: "\r\n" in a string stays two
  // characters.
  constexpr unsigned kTextsAsTheyAre = pugi::parse_escapes | pugi::parse_cdata | pugi::parse_ws_pcdata_single;
  pugi::xml_document document;
  const auto parsed = document.load_buffer(bytes.data(), bytes.size(), kTextsAsTheyAre, pugi::encoding_utf8);
  if (!parsed) return invalid(parsed.description());
  // Without a <plist> or anything in it the node is null, which valueOf reports as an error.
  return valueOf(document.child("plist").first_child(), 0);
}

// "bplist00" | objects | offsets of the objects | trailer. Collections name their members by number. The trailer's last
// 26 bytes: sizes of an offset and of a number (a byte each), and 64 bits each for the count of objects, the number of
// the outermost one, and where the offsets begin.
class BinaryPropertyList {
 public:
  explicit BinaryPropertyList(ByteView bytes) : bytes_(bytes) {}

  Result<Json> read() {
    // The 8 bytes in front and a trailer of 32 are the least there can be; the check also keeps
    // the subtraction below from wrapping.
    if (bytes_.size() < 40) return damaged();
    const uint64_t trailer = bytes_.size() - 26;
    offsetSize_ = bytes_[trailer];
    numberSize_ = bytes_[trailer + 1];
    // The count of objects, at trailer + 2, is not read; object checks positions against the size
    // of the data instead.
    const uint64_t outermost = TRY(integer(trailer + 10, 8));
    offsetsAt_ = TRY(integer(trailer + 18, 8));
    return object(outermost, 0);
  }

 private:
  static std::unexpected<Error> damaged() { return invalid("damaged"); }

  Result<ByteView> part(uint64_t offset, uint64_t length) const {
    // Offsets and lengths come from the file and may be huge. Their sum could wrap around, while
    // this subtraction cannot after the first test.
    if (offset > bytes_.size() || length > bytes_.size() - offset) return damaged();
    return bytes_.subspan(offset, length);
  }

  // Big-endian: 01 2c gives 1 << 8 | 0x2c = 300. Of more than 8 bytes the low 64 bits remain, so
  // eight zeros and eight ff give 2^64 - 1.
  Result<uint64_t> integer(uint64_t offset, uint64_t size) const {
    if (size == 0 || size > 16) return damaged();
    uint64_t value = 0;
    for (const uint8_t byte : TRY(part(offset, size))) value = value << 8 | byte;
    return value;
  }

  Result<Json> object(uint64_t number, int depth) {
    if (depth > kMaxDepth) return invalid("nested too deeply");
    // Keeps the position computed next from overflowing, as offsetSize_ is a single byte.
    if (number >= bytes_.size() || offsetsAt_ >= bytes_.size()) return damaged();
    uint64_t at = TRY(integer(offsetsAt_ + number * offsetSize_, offsetSize_));
    // The upper half of the marker is the kind, the lower a length or size: a5 is an array of 5.
    const uint64_t marker = TRY(integer(at, 1)), kind = marker >> 4;
    uint64_t length = marker & 15;
    at++;
    if (kind >= 4 && length == 15) {  // the length follows as an integer
      // In 4f 10 12 the 10 announces an integer of 1 << 0 = 1 byte, and 12 makes 18 bytes of data.
      const uint64_t size = uint64_t{1} << (TRY(integer(at, 1)) & 15);
      length = TRY(integer(at + 1, size));
      at += 1 + size;
    }
    // Collections may name one object many times, so that the result would grow far beyond the file.
    if (length >= left_) return invalid("too large");
    // The object itself costs 1, so empty ones use up the budget too. The check above also holds
    // `length` below 2^24, which keeps the products below from wrapping.
    left_ -= length + 1;

    switch (kind) {
      case 0:
        if (length == 8 || length == 9) return length == 9;
        return length == 0 ? Result<Json>(Json()) : damaged();
      case 1: {
        // The marker holds an exponent: 11 means 1 << 1 = 2 bytes. Sizes beyond 16 are refused by
        // integer.
        const uint64_t value = TRY(integer(at, uint64_t{1} << length));
        return length == 3 ? Json(static_cast<int64_t>(value)) : Json(value);  // only integers of 8 bytes have a sign
      }
      case 2:
        if (length == 2) return std::bit_cast<float>(static_cast<uint32_t>(TRY(integer(at, 4))));
        return std::bit_cast<double>(TRY(integer(at, 8)));
      case 3: {
        // Binary dates count from the start of 2001: 599,627,045 becomes 1,577,934,245.
        constexpr double kYear2001 = 978'307'200;
        const double seconds = std::bit_cast<double>(TRY(integer(at, 8)));
        return wholeSecondsSince1970(dateFromSeconds(seconds + kYear2001));
      }
      case 4:
        return encodeBase64(TRY(part(at, length)));
      case 5:  // ASCII
      case 7:  // UTF-8
        return std::string(textOf(TRY(part(at, length))));
      case 6: {
        icu::UnicodeString text;
        // The length counts UTF-16 units of two bytes. A pair such as d83d de00 becomes one
        // character when converted to UTF-8.
        const ByteView units = TRY(part(at, 2 * length));
        for (size_t i = 0; i < units.size(); i += 2) text.append(static_cast<char16_t>(units[i] << 8 | units[i + 1]));
        std::string result;
        return text.toUTF8String(result);
      }
      case 10:  // an array
      case 12:  // a set
        return array(at, length, depth + 1);
      case 13:
        return dictionary(at, length, depth + 1);
      default:
        return damaged();
    }
  }

  Result<Json> array(uint64_t at, uint64_t length, int depth) {
    Json result = Json::array();
    for (; length > 0; length--, at += numberSize_) {
      const uint64_t number = TRY(integer(at, numberSize_));
      result.push_back(TRY(object(number, depth)));
    }
    return result;
  }

  Result<Json> dictionary(uint64_t at, uint64_t length, int depth) {  // all keys, then all values
    // With one-byte numbers, d7 is followed by 7 bytes that name the keys, and the values start at
    // `at` + 7.
    const Json keys = TRY(array(at, length, depth)), values = TRY(array(at + length * numberSize_, length, depth));
    Json result = Json::object();
    for (size_t i = 0; i < length; i++) {
      const auto key = keys[i].get_ptr<const std::string*>();
      if (!key) return damaged();
      result[*key] = values[i];
    }
    return result;
  }

  const ByteView bytes_;
  // Set by read before the first object is looked up. The budget below is not refilled, so one
  // reader serves for one file.
  uint64_t offsetSize_ = 0, numberSize_ = 0, offsetsAt_ = 0;
  uint64_t left_ = 1 << 24;  // how many objects, and members or bytes in them, may still be read
};

}  // namespace

Result<Json> PropertyList::parse(ByteView bytes) {
  // Seven characters are compared, which leaves the last digit of the version open.
  if (textOf(bytes).starts_with("bplist0")) return BinaryPropertyList(bytes).read();
  return readXML(bytes);
}

}  // namespace kiv
