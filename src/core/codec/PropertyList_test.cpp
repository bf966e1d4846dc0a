/*
 * Expects the same JSON from one property list in XML and in binary, then tries small XML cases,
 * files that nest or multiply too far, and files that are cut short or have one byte changed.
 * chain assembles binary files by hand, because XML cannot name one object twice. Cut files must
 * be refused; for changed ones it is enough that reading comes to an end.
 */
#include "core/codec/PropertyList.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "core/crypto/Encoding.h"

namespace kiv {
namespace {

// Chosen for the edges: an integer that needs all 64 bits, data broken over indented lines, a
// comment between members, and an emoji that takes two UTF-16 units in the binary form.
constexpr std::string_view kXML = R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
	<key>d</key>
	<date>2020-01-02T03:04:05Z</date>
	<!-- a > b -->
	<key>data</key>
	<data>
	AAH/AAH/AAH/
	AAH/AAH/AAH/
	</data>
	<key>empty</key>
	<dict/>
	<key>n</key>
	<array>
		<integer>0</integer>
		<integer>-1</integer>
		<integer>18446744073709551615</integer>
		<integer>300</integer>
		<integer>70000</integer>
	</array>
	<key>r</key>
	<real>1.5</real>
	<key>t</key>
	<true/>
	<key>text</key>
	<string>a &amp; b é 😀</string>
</dict>
</plist>)";

// The same property list in binary form, made by an independent program.
constexpr std::string_view kBinary =
    "62706c6973743030d70102030405060708090a0b1112135164546461746155656d707479516e5172517454746578743341c1deca928000"
    "004f10120001ff0001ff0001ff0001ff0001ff0001ffd0a50c0d0e0f10100013ffffffffffffffff140000000000000000ffffffffffff"
    "ffff11012c1200011170233ff8000000000000096a00610020002600200062002000e90020d83dde000817191e2426282a2f384d4e5456"
    "5f70737881820000000000000101000000000000001400000000000000000000000000000097";

TEST(PropertyList, BecomesJSON) {
  const Json expected = json::parse(R"({
    "d": 1577934245, "data": "AAH/AAH/AAH/AAH/AAH/AAH/", "empty": {}, "n": [0, -1, 18446744073709551615, 300, 70000],
    "r": 1.5, "t": true, "text": "a & b é 😀"})")
                            .value();
  EXPECT_EQ(PropertyList::parse(bytesOf(kXML)).value(), expected);
  EXPECT_EQ(PropertyList::parse(hexStringToData(kBinary).value()).value(), expected);
  // An empty second text marks a case that must be refused: it is no JSON, so both sides of the
  // comparison become null.
  const std::pair<const char*, const char*> cases[] = {{"<string/>", R"("")"},
                                                       {"<string> </string>", R"(" ")"},
                                                       {"<string>a\r\n<![CDATA[<]]></string>", ""},
                                                       {"<string>a\r\n&#x62;</string>", R"("a\r\nb")"},
                                                       {"<array> </array>", "[]"},
                                                       {"<dict><key/><true/></dict>", R"({"": true})"},
                                                       {"<dict><key>a</key></dict>", ""}};
  for (const auto& [xml, text] : cases)
    EXPECT_EQ(PropertyList::parse(bytesOf(fmt::format("<plist>{}</plist>", xml))).value_or(Json()),
              json::parse(std::string_view(text)).value_or(Json()))
        << xml;
}

// A chain of arrays, each with two members, both of which are the next one.
Bytes chain(uint8_t length) {
  const std::string_view magic = "bplist00";
  Bytes bytes(magic.begin(), magic.end()), offsets;
  // `length` must stay below 255, or `i`, a single byte, could never pass it.
  for (uint8_t i = 0; i <= length; i++) {
    // Offsets are two bytes, high byte first. Object 0 stands at 8, behind the magic, and object 1
    // at 11.
    offsets.push_back(static_cast<uint8_t>(bytes.size() >> 8));
    offsets.push_back(static_cast<uint8_t>(bytes.size()));
    const uint8_t next = i + 1;
    bytes.insert(bytes.end(), {0xA2, next, next});
  }
  const size_t offsetsAt = bytes.size();
  // Turns the marker of the last array into true, which ends the chain. The two numbers behind it
  // belong to no object.
  bytes[offsetsAt - 3] = 0x09;
  bytes.insert(bytes.end(), offsets.begin(), offsets.end());
  // The zeros already name object 0 as the outermost one.
  bytes.insert(bytes.end(), 32, 0);
  // The last 26 bytes begin with the sizes: 2 for an offset, 1 for an object number. The table's
  // position goes into the final two bytes; for chain(2) it is 8 + 3 * 3 = 17.
  bytes[bytes.size() - 26] = 2;
  bytes[bytes.size() - 25] = 1;
  bytes[bytes.size() - 2] = static_cast<uint8_t>(offsetsAt >> 8);
  bytes[bytes.size() - 1] = static_cast<uint8_t>(offsetsAt);
  return bytes;
}

TEST(PropertyList, MayBeNestedButNotToHarm) {
  const auto nested = [](int depth) {
    std::string text = "<plist>";
    for (int i = 0; i < depth; i++) text += "<array>";
    for (int i = 0; i < depth; i++) text += "</array>";
    return PropertyList::parse(bytesOf(text + "</plist>"));
  };
  EXPECT_TRUE(nested(100));
  // The outermost array has depth 0, so the innermost of 102 has depth 101, just past the limit.
  EXPECT_FALSE(nested(102));
  EXPECT_FALSE(nested(100'000));
  EXPECT_EQ(PropertyList::parse(chain(2)).value(), Json::parse("[[true, true], [true, true]]"));
  // The file has only 295 bytes and its depth is allowed, so it is the budget that has to stop it.
  EXPECT_FALSE(PropertyList::parse(chain(50)));  // 2^50 values
  // The first members are followed down before the second ones, so here the depth limit is reached
  // long before the budget runs out.
  EXPECT_FALSE(PropertyList::parse(chain(120)));
}

TEST(PropertyList, MayBeDamaged) {
  for (const Bytes& whole : {Bytes(kXML.begin(), kXML.end()), hexStringToData(kBinary).value()}) {
    // The longest piece lacks 11 bytes, which in XML cuts into </dict>. The binary trailer is
    // found from the end, so a cut shifts all its fields.
    for (size_t i = 0; i + 10 < whole.size(); i++) EXPECT_FALSE(PropertyList::parse(ByteView(whole).first(i))) << i;
    for (size_t i = 0; i < whole.size(); i++) {
      Bytes changed = whole;
      // The first two disturb the markup; the others give extreme markers, sizes and offsets in
      // the binary form.
      for (const uint8_t byte : {'<', '/', '\x7F', '\xFF', '\0'}) {
        changed[i] = byte;
        // A changed byte may still leave a valid list, for instance inside a string, so the result
        // is not judged.
        std::ignore = PropertyList::parse(changed);
      }
    }
  }
}

}  // namespace
}  // namespace kiv
