/*
 * Runs tables of inputs and expected results through the path, URL, XML, mail and size functions,
 * so that a new case is mostly one more row. Some loops stream the input after the expectation,
 * which names the row that failed.
 */
#include "core/base/Text.h"

#include <gtest/gtest.h>

namespace kiv {
namespace {

using Pairs = std::vector<std::pair<std::string, std::string>>;

TEST(Text, JoinsAndSplitsPaths) {
  // Path, component and result. Slashes are reduced inside both parts and where they meet, but the
  // two that begin a share stay.
  const std::tuple<std::string, std::string, std::string> joins[] = {{"/Volumes/x", "y", "/Volumes/x/y"},
                                                                     {"//server/share", "x", "//server/share/x"},
                                                                     {"//server/share/", "x", "//server/share/x"},
                                                                     {"/", "x", "/x"},
                                                                     {"", "x", "x"},
                                                                     {"/a//b/", "/c/", "/a/b/c"},
                                                                     {"/a", "", "/a"}};
  for (const auto& [path, component, joined] : joins)
    EXPECT_EQ(stringByAppendingPathComponent(path, component), joined) << path;

  // Path, parent and last component. The root is its own parent, so a loop that climbs upwards
  // must stop at "/" as well as at an empty text.
  const std::tuple<std::string, std::string, std::string> splits[] = {{"//server/share/dir", "//server/share", "dir"},
                                                                      {"/a/b/", "/a", "b"},
                                                                      {"/a", "/", "a"},
                                                                      {"/", "/", "/"},
                                                                      {"a", "", "a"},
                                                                      {"", "", ""}};
  for (const auto& [path, parent, last] : splits) {
    EXPECT_EQ(stringByDeletingLastPathComponent(path), parent) << path;
    EXPECT_EQ(lastPathComponent(path), last) << path;
  }

  // Only one slash goes, so "a//" keeps the other, unlike in the functions that join and split.
  for (const auto& [path, without] : Pairs{{"/", "/"}, {"a", "a"}, {"a/", "a"}, {"a//", "a/"}})
    EXPECT_EQ(stringByDeletingTrailingSlash(path), without);
  EXPECT_EQ(slashed("/a"), "/a/");
  EXPECT_EQ(slashed("/"), "/");

  for (const auto& [path, directory] :
       Pairs{{"/a", "/a"}, {"/a", "/a/"}, {"/a/", "/a"}, {"/a/b/c", "/a"}, {"/a", "/"}, {"/", "/"}})
    EXPECT_TRUE(isAtOrBelow(path, directory)) << path << " " << directory;
  // "/ab" begins with the letters of "/a" but not with its whole component, and the relative "a"
  // is not below the root.
  for (const auto& [path, directory] : Pairs{{"/ab", "/a"}, {"/a", "/a/b"}, {"/", "/a"}, {"a", "/"}})
    EXPECT_FALSE(isAtOrBelow(path, directory)) << path << " " << directory;
}

TEST(Text, EscapesForURLs) {
  // The percent sign is escaped too, so text that is already escaped would be escaped twice. The
  // last letter has two bytes in UTF-8 and gives two escapes.
  EXPECT_EQ(stringByEscapingURLCharacters("a-b_c.d~e/f g%\u00e9"), "a-b_c.d~e%2Ff%20g%25%C3%A9");
  // The fields come out sorted by key, because the map orders them, and a space becomes "%20", not
  // "+".
  EXPECT_EQ(wwwFormURLEncodedString({{"b", "x +&=%"}, {"a", "3"}}), "a=3&b=x%20%2B%26%3D%25");
}

TEST(Text, UnescapesXML) {
  // "&amp;amp;" must lose one level only. The last row holds what has to stay: an unknown name, a
  // bare "&", a surrogate, zero and a number beyond Unicode.
  const Pairs cases = {{"a &lt;b&gt; &amp;amp; &quot;&apos;", "a <b> &amp; \"'"},
                       {"&#65;&#x42;&#233;&#x20AC;&#x1F600;", "AB\u00e9\u20ac\U0001F600"},
                       {"&unknown; & &#xD800; &#0; &#x110000; &", "&unknown; & &#xD800; &#0; &#x110000; &"}};
  for (const auto& [escaped, plain] : cases) EXPECT_EQ(xmlUnescaped(escaped), plain);
}

TEST(Text, ChecksEmailAddresses) {
  for (auto good : {"a@b.co", "first.last+tag@mail.example-host.com", "a@b@c.org"})
    EXPECT_TRUE(isValidEmailAddress(good)) << good;
  // The last address has its line feed before the "@", where the check of the host's characters
  // doesn't reach.
  for (auto bad : {"", "a", "@b.co", "a@b", "a@b.c", "a@.co", "a@b..co", "a@b.c0m", "a@b.co ", "a\nBcc: x@b.co"})
    EXPECT_FALSE(isValidEmailAddress(bad)) << bad;
}

TEST(Text, DescribesSizes) {
  // The rows lie at the limits between units. 1000 bytes has no separator because the count is
  // printed plainly, while the larger units go through localText, which here must use a comma for
  // thousands and a point for decimals.
  const std::pair<uint64_t, const char*> cases[] = {{0, "0"},
                                                    {1, "1 byte"},
                                                    {1000, "1000 bytes"},
                                                    {1001, "1 KB"},
                                                    {1'000'000, "1,000 KB"},
                                                    {1'500'000, "1.5 MB"},
                                                    {1'234'567'890, "1.235 GB"},
                                                    {100'000'000'000, "100 GB"}};
  for (const auto& [size, text] : cases) EXPECT_EQ(descriptionForSize(size), text);
}

}  // namespace
}  // namespace kiv
