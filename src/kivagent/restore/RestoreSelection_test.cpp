#include "kivagent/restore/RestoreSelection.h"

#include <gmock/gmock.h>

namespace kiv {
namespace {

using Selections = std::vector<RestoreSelection>;

TEST(RestoreSelection, PlacesWhatWasSelected) {
  const struct {
    std::vector<std::string> paths;
    bool withFullPaths;
    Selections expected;
  } cases[] = {
      {{"/"}, false, {{{}, {}}}},
      {{"/."}, false, {{{}, {}}}},  // a backed-up file itself
      {{"/a/b"}, true, {{{"a", "b"}, {}}}},
      {{"/u/a/D/x", "/u/a/P/y"}, false, {{{"u", "a", "D", "x"}, {"D", "x"}}, {{"u", "a", "P", "y"}, {"P", "y"}}}},
      {{"/u/D/x", "/u/P"}, true, {{{"u", "D", "x"}, {"u", "D", "x"}}, {{"u", "P"}, {"u", "P"}}}},
      {{"/a/b", "/a"}, false, {{{"a"}, {}}}},  // one contains the other
      {{"/a", "/ab/c", "/a"}, false, {{{"a"}, {"a"}}, {{"ab", "c"}, {"ab", "c"}}}},
      {{"/a", "/a-b", "/a/b"}, false, {{{"a"}, {"a"}}, {{"a-b"}, {"a-b"}}}},  // "-" comes before "/"
      {{"/a/b", "/"}, false, {{{}, {}}}},
  };
  for (const auto& [paths, withFullPaths, expected] : cases)
    EXPECT_EQ(RestoreSelection::forPaths(paths, withFullPaths), expected) << testing::PrintToString(paths);
}

}  // namespace
}  // namespace kiv
