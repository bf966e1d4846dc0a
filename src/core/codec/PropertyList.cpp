#include "core/codec/PropertyList.h"

#include <fmt/format.h>
#include <unicode/unistr.h>

#include <bit>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/crypto/Encoding.h"

namespace kiv {

namespace {

constexpr int kMaxDepth = 100;

std::unexpected<Error> invalid(std::string_view what) {
  return fail("PropertyListErrorDomain", -1, fmt::format("invalid property list: {}", what));
}

class XMLPropertyList {
 public:
  explicit XMLPropertyList(std::string_view text) : rest_(text) {
    constexpr std::string_view kByteOrderMark = "\uFEFF";
    if (rest_.starts_with(kByteOrderMark)) rest_.remove_prefix(kByteOrderMark.size());
  }

  Result<Json> read() {
    const Tag plist = TRY(nextTag());
    if (plist.name != "plist" || plist.isEmpty) return invalid("no plist element");
    const Tag tag = TRY(nextTag());
    return value(tag, 0);
  }

 private:
  static constexpr std::string_view kSpace = " \t\r\n";
  struct Tag {
    std::string_view name;
    bool isEnd = false;    // </name>
    bool isEmpty = false;  // <name/>
    bool ends(const Tag& other) const { return isEnd && name == other.name; }
  };

  // Past comments and what stands before the first element.
  Result<Tag> nextTag() {
    for (;;) {
      rest_.remove_prefix(std::min(rest_.find_first_not_of(kSpace), rest_.size()));
      const std::string_view end = rest_.starts_with("<!--") ? "-->" : ">";
      const auto length = rest_.find(end);
      if (!rest_.starts_with('<') || length == rest_.npos) return invalid("missing tag");
      std::string_view text = rest_.substr(1, length - 1);
      rest_.remove_prefix(length + end.size());
      if (text.starts_with("?") || text.starts_with("!--") || text.starts_with("!DOCTYPE")) continue;
      const bool isEnd = text.starts_with('/'), isEmpty = text.ends_with('/');
      text.remove_prefix(isEnd);
      return Tag{text.substr(0, text.find_first_of("/ \t\r\n")), isEnd, isEmpty};
    }
  }

  Result<std::string> textOf(const Tag& tag) {
    if (tag.isEmpty) return std::string();
    const auto text = rest_.substr(0, rest_.find('<'));
    rest_.remove_prefix(text.size());
    if (!TRY(nextTag()).ends(tag)) return invalid(fmt::format("{} is not closed", tag.name));
    return xmlUnescaped(text);
  }

  Result<Json> value(const Tag& tag, int depth) {
    if (depth > kMaxDepth) return invalid("nested too deeply");
    if (tag.isEnd) return invalid("missing value");
    if (tag.name == "array" || tag.name == "dict") return container(tag, depth);
    std::string text = TRY(textOf(tag));
    if (tag.name == "string") return text;
    if (tag.name == "true" || tag.name == "false") return tag.name == "true";
    if (tag.name == "integer" || tag.name == "real") {
      const auto number = json::parse(text);
      if (number && number->is_number()) return *number;
    } else if (tag.name == "date") {
      if (const auto date = RFC3339DateParser::parseDateString(text)) return wholeSecondsSince1970(*date);
    } else if (tag.name == "data") {
      std::erase_if(text, [](char c) { return kSpace.contains(c); });
      return text;
    }
    return invalid(fmt::format("unknown {}", tag.name));
  }

  Result<Json> container(const Tag& tag, int depth) {
    const bool isArray = tag.name == "array";
    Json result = isArray ? Json::array() : Json::object();
    while (!tag.isEmpty) {
      const Tag next = TRY(nextTag());
      if (next.ends(tag)) break;
      if (isArray) {
        result.push_back(TRY(value(next, depth + 1)));
        continue;
      }
      if (next.name != "key") return invalid("missing key");
      const std::string key = TRY(textOf(next));
      const Tag valueTag = TRY(nextTag());
      result[key] = TRY(value(valueTag, depth + 1));
    }
    return result;
  }

  std::string_view rest_;
};

// "bplist00" | objects | offsets of the objects | trailer. Collections name their members by number. The trailer's last
// 26 bytes: sizes of an offset and of a number (a byte each), and 64 bits each for the count of objects, the number of
// the outermost one, and where the offsets begin.
class BinaryPropertyList {
 public:
  explicit BinaryPropertyList(ByteView bytes) : bytes_(bytes) {}

  Result<Json> read() {
    if (bytes_.size() < 40) return damaged();
    const uint64_t trailer = bytes_.size() - 26;
    offsetSize_ = bytes_[trailer];
    numberSize_ = bytes_[trailer + 1];
    const uint64_t outermost = TRY(integer(trailer + 10, 8));
    offsetsAt_ = TRY(integer(trailer + 18, 8));
    return object(outermost, 0);
  }

 private:
  static std::unexpected<Error> damaged() { return invalid("damaged"); }

  Result<ByteView> part(uint64_t offset, uint64_t length) const {
    if (offset > bytes_.size() || length > bytes_.size() - offset) return damaged();
    return bytes_.subspan(offset, length);
  }

  Result<uint64_t> integer(uint64_t offset, uint64_t size) const {
    if (size == 0 || size > 16) return damaged();
    uint64_t value = 0;
    for (const uint8_t byte : TRY(part(offset, size))) value = value << 8 | byte;
    return value;
  }

  Result<Json> object(uint64_t number, int depth) {
    if (depth > kMaxDepth) return invalid("nested too deeply");
    if (number >= bytes_.size() || offsetsAt_ >= bytes_.size()) return damaged();
    uint64_t at = TRY(integer(offsetsAt_ + number * offsetSize_, offsetSize_));
    const uint64_t marker = TRY(integer(at, 1)), kind = marker >> 4;
    uint64_t length = marker & 15;
    at++;
    if (kind >= 4 && length == 15) {  // the length follows as an integer
      const uint64_t size = uint64_t{1} << (TRY(integer(at, 1)) & 15);
      length = TRY(integer(at + 1, size));
      at += 1 + size;
    }
    // Objects may be named many times, and so grow far beyond the file.
    if (length >= left_) return invalid("too large");
    left_ -= length + 1;

    switch (kind) {
      case 0:
        if (length == 8 || length == 9) return length == 9;
        return length == 0 ? Result<Json>(Json()) : damaged();
      case 1: {
        const uint64_t value = TRY(integer(at, uint64_t{1} << length));
        return length == 3 ? Json(static_cast<int64_t>(value)) : Json(value);  // only these have a sign
      }
      case 2:
        if (length == 2) return std::bit_cast<float>(static_cast<uint32_t>(TRY(integer(at, 4))));
        return std::bit_cast<double>(TRY(integer(at, 8)));
      case 3: {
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
  uint64_t offsetSize_ = 0, numberSize_ = 0, offsetsAt_ = 0;
  uint64_t left_ = 1 << 24;  // objects, and bytes in them
};

}  // namespace

Result<Json> PropertyList::parse(ByteView bytes) {
  if (textOf(bytes).starts_with("bplist0")) return BinaryPropertyList(bytes).read();
  return XMLPropertyList(textOf(bytes)).read();
}

}  // namespace kiv
