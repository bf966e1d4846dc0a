#include "kivagent/run/ExcludeExpressions.h"

#include <gtest/gtest.h>

#include "core/base/Text.h"

namespace kiv {
namespace {

bool matches(const ExcludeExpressions& expressions, const std::string& path) {
  return expressions.matches(stringByDeletingLastPathComponent(path), path == "/" ? "" : lastPathComponent(path));
}

TEST(ExcludeExpressions, MatchWildcards) {
  struct {
    std::string pattern;
    std::vector<std::string> excluded, kept;
  } const cases[] = {
      {".Trash", {"/a/.Trash", "/.Trash"}, {"/a/.Trashes", "/.Trash/a", "/a.Trash"}},
      {"tmp*", {"/a/tmp", "/a/tmp1"}, {"/tmp/a", "/a/atmp"}},
      {"*.o", {"/a/b.o", "/.o"}, {"/a.o/b", "/a/b.O"}},
      {"*cache*", {"/a/cache", "/a/xcachey"}, {"/cache/a"}},
      {"a*b", {"/ab", "/x/a-b"}, {"/a/b", "/xab", "/abx"}},
      {"a*b*c", {"/x/abbc", "/a-b-bc"}, {"/x/acb"}},
      {"*?.txt", {"/é.txt", "/ab.txt"}, {"/.txt"}},
      {"a?c",
       {"/abc", "/aéc",
        "/a\xff"
        "c"},
       {"/ac", "/abbc"}},
      {"??", {"/ab", "/éé"}, {"/é", "/a", "/abc"}},
      {"", {}, {"/", "/a"}},
      {"*", {}, {"/", "/a"}},
      {"**", {}, {"/", "/a"}},
      {"***", {}, {"/", "/a"}},

      {"*/Library/Caches", {"/Users/a/Library/Caches", "/Library/Caches"}, {"/Library/Caches/a", "/library/Caches"}},
      {"/System", {"/System", "/System/a/b"}, {"/Systems", "/a/System", "/Systems/a"}},
      {"/a/b", {"/a/b", "/a/b/c"}, {"/a", "/a/bc", "/x/a/b"}},
      {"/a/b/", {"/a/b/c"}, {"/a/b", "/a/bc/d"}},
      {"/", {}, {"/", "/a", "/a/b"}},
      {"/*", {}, {"/", "/a", "/a/b"}},
      {"*/*", {}, {"/", "/a", "/a/b"}},
      {"b/", {"/b", "/a/b"}, {"/a/bc"}},
      {"b/c", {"/a/b/c", "/xb/c"}, {"/b/c/d", "/b/xc"}},
      {"/a/b*", {"/a/b", "/a/bc/d"}, {"/x/a/b"}},
      {"*/b/*", {"/b/c", "/a/b/c/d"}, {"/a/b", "/ab/c"}},
      {"/a/*/c", {"/a/b/c", "/a/b/b/c"}, {"/a/c", "/a/b/c/d"}},
      {"/a/b?", {"/a/bc"}, {"/a/b", "/a/bc/d"}},
  };
  for (const auto& c : cases) {
    ExcludeExpressions expressions;
    expressions.addWildcardString(c.pattern);
    for (const auto& path : c.excluded) EXPECT_TRUE(matches(expressions, path)) << c.pattern << " " << path;
    for (const auto& path : c.kept) EXPECT_FALSE(matches(expressions, path)) << c.pattern << " " << path;
  }
}

TEST(ExcludeExpressions, MatchRegularExpressions) {
  ExcludeExpressions expressions;
  ASSERT_TRUE(expressions.addRegex("/b.c$"));
  ASSERT_TRUE(expressions.addRegex("(?i)secret"));
  EXPECT_TRUE(matches(expressions, "/a/béc"));
  EXPECT_TRUE(matches(expressions, "/SECRET/a\xff"));
  EXPECT_FALSE(matches(expressions, "/a/bcd"));

  for (const char* pattern : {"\\.iso$|", "a*", "^"})
    EXPECT_EQ(expressions.addRegex(pattern).error().code(), ExcludeExpressions::kMatchesAll) << pattern;
  ASSERT_TRUE(expressions.addRegex(""));
  EXPECT_FALSE(matches(expressions, "/a/bcd"));

  const auto invalid = expressions.addRegex("a(");
  ASSERT_FALSE(invalid);
  EXPECT_NE(invalid.error().description().find("\"a(\""), std::string::npos);
}

TEST(ExcludeExpressions, GiveUpOnExplodingExpressions) {
  ExcludeExpressions expressions;
  ASSERT_TRUE(expressions.addRegex("(a+)+$"));
  EXPECT_FALSE(matches(expressions, "/" + std::string(200, 'a') + "!"));
  EXPECT_TRUE(matches(expressions, "/aaa"));
}

}  // namespace
}  // namespace kiv
