#include "core/base/Json.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "core/base/WithinMemory.h"

namespace kiv {
namespace {

TEST(Json, ReadsMembersLeniently) {
  const auto object = json::parse(
                          R"({"text": "a", "int": -3, "big": 18446744073709551615, "real": 1.9, "huge": 1e300,
                              "edge": 9223372036854775808.0, "yes": true, "zero": 0, "null": null, "list": [], "map": {}})")
                          .value();
  EXPECT_EQ(json::text(object, "text"), "a");
  EXPECT_EQ(json::text(object, "int"), std::nullopt);
  EXPECT_EQ(json::text(object, "null"), std::nullopt);
  EXPECT_EQ(json::text(object, "missing"), std::nullopt);
  EXPECT_EQ(json::text(Json("text"), "text"), std::nullopt);

  EXPECT_EQ(json::integer(object, "int"), -3);
  EXPECT_EQ(json::unsignedInteger(object, "int"), std::nullopt);
  EXPECT_EQ(json::integer(object, "big"), std::nullopt);
  EXPECT_EQ(json::unsignedInteger(object, "big"), std::numeric_limits<uint64_t>::max());
  EXPECT_EQ(json::integer(object, "real"), 1);
  EXPECT_EQ(json::integer(object, "huge"), std::nullopt);
  EXPECT_EQ(json::integer(object, "edge"), std::nullopt);
  EXPECT_EQ(json::unsignedInteger(object, "edge"), uint64_t{1} << 63);
  EXPECT_EQ(json::integer(object, "yes"), std::nullopt);
  EXPECT_EQ(json::integer(Json{{"nan", std::nan("")}}, "nan"), std::nullopt);

  EXPECT_EQ(json::truth(object, "yes"), true);
  EXPECT_EQ(json::truth(object, "zero"), false);
  EXPECT_EQ(json::truth(object, "text"), std::nullopt);

  EXPECT_TRUE(json::array(object, "list"));
  EXPECT_FALSE(json::object(object, "list"));
  EXPECT_TRUE(json::object(object, "map"));
}

TEST(Json, KeepsDatesAsWholeSeconds) {
  Json object{{"date", 1}};
  json::setDate(object, "date", std::nullopt);
  EXPECT_EQ(object["date"], 1);
  json::setDate(object, "date", dateFromSeconds(2.9));
  EXPECT_EQ(object["date"], 2);
  json::setDate(object, "date", dateFromSeconds(-2.9));
  EXPECT_EQ(object["date"], -2);
  EXPECT_EQ(json::date(Json{{"date", 1.9}}, "date"), dateFromSeconds(1.9));
  EXPECT_EQ(json::date(object, "missing"), std::nullopt);
}

TEST(Json, SurvivesHostileText) {
  EXPECT_FALSE(json::parse("{\"a\": "));
  EXPECT_FALSE(json::parse("1e999"));
  EXPECT_FALSE(json::parse(std::string(1'000'000, '[') + std::string(1'000'000, ']')));
  EXPECT_TRUE(json::parse(std::string(512, '[') + std::string(512, ']')));
  const auto brackets = "[\"\\\"" + std::string(1000, '[') + "\"]";  // text, not nesting
  EXPECT_TRUE(json::parse(brackets));
  uint64_t most = 1;
  while (fitsInMemory(most * 100)) most *= 2;
  EXPECT_THAT(json::parse(std::string(most, ',')).error().description(), testing::HasSubstr("can hold"));
  EXPECT_EQ(json::write("caf\xe9"), "\"caf\uFFFD\"");
}

TEST(Json, ComparesNumbersByValue) {
  EXPECT_TRUE(json::equal({{"a", {1, 0}}}, {{"a", {1.0, false}}}));
  EXPECT_TRUE(json::equal({{"a", {1, 0}}}, {{"a", {true, 0}}}));
  EXPECT_FALSE(json::equal({{"a", 2}}, {{"a", true}}));
  EXPECT_FALSE(json::equal({{"a", "1"}}, {{"a", 1}}));
  EXPECT_FALSE(json::equal({{"a", 1}}, {{"b", 1}}));
  EXPECT_FALSE(json::equal({1, 2}, {1}));
}

}  // namespace
}  // namespace kiv
