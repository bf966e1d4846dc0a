#include "core/io/FieldIO.h"

#include <gmock/gmock.h>

#include <cmath>

namespace kiv {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::ElementsAreArray;

template <class Codec>
Bytes written(const auto& value) {
  Bytes bytes;
  Codec::write(value, bytes);
  return bytes;
}

template <class Codec>
auto read(const Bytes& bytes) {
  DataInputStream stream(bytes);
  return Codec::read(stream);
}

TEST(FieldIO, BytesOfEveryField) {
  Bytes integers;
  IntegerIO::writeUInt32(258, integers);
  IntegerIO::writeInt32(-2, integers);
  IntegerIO::writeUInt64(0x0102030405060708, integers);
  EXPECT_THAT(integers, ElementsAre(0, 0, 1, 2, 0xFF, 0xFF, 0xFF, 0xFE, 1, 2, 3, 4, 5, 6, 7, 8));
  DataInputStream stream(integers);
  EXPECT_EQ(IntegerIO::readUInt32(stream), 258);
  EXPECT_EQ(IntegerIO::readInt32(stream), -2);
  EXPECT_EQ(IntegerIO::readUInt64(stream), 0x0102030405060708);
  EXPECT_EQ(stream.bytesReceived(), 16);

  EXPECT_THAT(written<StringIO>("\u00e9"), ElementsAre(1, 0, 0, 0, 0, 0, 0, 0, 2, 0xC3, 0xA9));
  EXPECT_THAT(written<StringIO>(std::optional<std::string>()), ElementsAre(0));
  EXPECT_THAT(written<DataIO>(Bytes{9}), ElementsAre(0, 0, 0, 0, 0, 0, 0, 1, 9));
  EXPECT_THAT(written<DateIO>(Date(1999'900us)), ElementsAre(1, 0, 0, 0, 0, 0, 0, 7, 0xCF));
  EXPECT_EQ(written<DoubleIO>(0.1234567), written<StringIO>("0.123457"));
}

TEST(FieldIO, ReadsBackWhatWasWritten) {
  for (size_t length : {0, 1, 4096, 4097}) {
    const std::string text(length, 'x');
    EXPECT_EQ(read<StringIO>(written<StringIO>(text)).value(), text);
  }
  EXPECT_EQ(read<StringIO>(written<StringIO>("\xFF")).value(), std::nullopt);
  EXPECT_EQ(read<DateIO>(written<DateIO>(Date(-1500ms))).value(), Date(-1500ms));
  EXPECT_EQ(read<DateIO>(written<DateIO>(std::optional<Date>())).value(), std::nullopt);
  EXPECT_GT(read<DateIO>({1, 0x7F, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}).value(), now());
  EXPECT_EQ(read<DoubleIO>(written<DoubleIO>(-2.5)), -2.5);
  EXPECT_EQ(read<DoubleIO>(written<StringIO>("none")), 0.0);
  EXPECT_EQ(read<DoubleIO>({0}).error().description(), "nil string; expected a double");
}

TEST(FieldIO, LengthsOfDamagedRecordsAllocateNothing) {
  // 2^31 bytes announced, one there.
  EXPECT_EQ(read<StringIO>({1, 0, 0, 0, 0, 0x80, 0, 0, 0, 9}).error().code(), -4);
  EXPECT_EQ(read<StringIO>({1, 0, 0, 0, 0, 0x80, 0, 0, 1}).error().code(), -28);
  EXPECT_EQ(read<DataIO>({0, 0, 0, 0, 0x80, 0, 0, 1}).error().code(), -1);
  EXPECT_EQ(read<DataIO>({0xFF, 0, 0, 0, 0, 0, 0, 0}).error().code(), -28);
}

TEST(NSErrorIO, KeepsEveryKindOfFact) {
  const Error cause("Inner", 5, "cause");
  const Error error = Error("Outer", -2, "not found: \xFF")
                          .with("text", "a")
                          .with("whole", int64_t{3})
                          .with("wholeDouble", 4.0)
                          .with("fraction", 2.5)
                          .with("huge", 1e300)
                          .with("url", Url{"https://example.com/"})
                          .with("cause", std::make_shared<const Error>(cause));
  const auto back = read<NSErrorIO>(written<NSErrorIO>(error)).value().value();
  EXPECT_TRUE(back.isErrorWithDomain("Outer", -2));
  EXPECT_EQ(back.description(), "not found: \uFFFD");
  EXPECT_EQ(back.text("text"), "a");
  EXPECT_EQ(back.integer("whole"), 3);
  EXPECT_EQ(back.info().at("wholeDouble"), ErrorValue(int64_t{4}));
  EXPECT_EQ(back.info().at("fraction"), ErrorValue(2.5));
  EXPECT_EQ(back.info().at("huge"), ErrorValue(1e300));
  EXPECT_EQ(back.info().at("url"), ErrorValue(Url{"https://example.com/"}));
  EXPECT_EQ(std::get<std::shared_ptr<const Error>>(back.info().at("cause"))->description(), "cause");

  EXPECT_THAT(written<NSErrorIO>(std::optional<Error>()), ElementsAre(0));
  EXPECT_EQ(read<NSErrorIO>({0}).value(), std::nullopt);
}

TEST(NSErrorIO, RefusesWhatIsNoError) {
  auto error = [](bool domain, bool description) {
    Bytes bytes{1};
    domain ? StringIO::write("D", bytes) : StringIO::writeAbsent(bytes);
    IntegerIO::writeInt64(1, bytes);
    description ? StringIO::write("d", bytes) : StringIO::writeAbsent(bytes);
    StringIO::writeAbsent(bytes);
    return read<NSErrorIO>(bytes);
  };
  EXPECT_TRUE(error(true, true));
  EXPECT_EQ(error(false, true).error().description(), "nil domain");
  EXPECT_EQ(error(true, false).error().description(), "nil description");

  Error nested("D", 1, "d");
  for (int i = 0; i < 32; i++) nested = Error("D", 1, "d").with("cause", std::make_shared<const Error>(nested));
  EXPECT_TRUE(read<NSErrorIO>(written<NSErrorIO>(nested)));
  nested = Error("D", 1, "d").with("cause", std::make_shared<const Error>(nested));
  EXPECT_FALSE(read<NSErrorIO>(written<NSErrorIO>(nested)));
}

}  // namespace
}  // namespace kiv
