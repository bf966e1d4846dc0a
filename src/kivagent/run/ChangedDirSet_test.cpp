#include "kivagent/run/ChangedDirSet.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace kiv {
namespace {

TEST(ChangedDirSetTest, SaysWhereToLook) {
  ChangedDirSet changes;
  changes.addScanDirectoryRealPath("/home/a/docs/x");
  changes.addScanDirectoryRealPath("/home/b/tree/deep");  // replaced by the subtree
  changes.addSubtreeRealPath("/home/b/tree/");
  changes.addScanDirectoryRealPath("/home/b/tree/late");
  changes.addScanDirectoryRealPath("/home/b/tree!");  // sorts next to the subtree, but is not in it
  EXPECT_EQ(changes.description(), "/home/a/docs/x/, /home/b/tree!/, /home/b/tree/ (subtree)");

  const std::pair<const char*, bool> cases[] = {
      {"/", true},
      {"/home/a", true},
      {"/home/a/docs/x", true},
      {"/home/a/docs/x/y", false},
      {"/home/a/doc", false},
      {"/home/a/docs2", false},
      {"/home/b", true},
      {"/home/b/tree", true},
      {"/home/b/tree/any/thing", true},
      {"/home/b/tree!/any", false},
      {"/home/b/tree2", false},
      {"/home/c", false},
      {"/usr", false},
  };
  for (const auto& [path, isChanged] : cases) EXPECT_EQ(changes.realPathIsChanged(path), isChanged) << path;

  ChangedDirSet everything;
  everything.addScanDirectoryRealPath("/");
  EXPECT_FALSE(everything.containsRootDirectory());
  EXPECT_FALSE(everything.realPathIsChanged("/usr"));
  everything.addSubtreeRealPath("/");
  changes.unionChangedDirSet(everything);
  EXPECT_TRUE(changes.containsRootDirectory());
  EXPECT_TRUE(changes.realPathIsChanged("/usr/lib"));
  EXPECT_EQ(changes.size(), 1u);
}

TEST(ChangedDirSetTest, BecomesEverythingWhenTooLarge) {
  ChangedDirSet changes;
  for (int i = 0; i < 300'000 && !changes.containsRootDirectory(); ++i)
    changes.addScanDirectoryRealPath(fmt::format("/tmp/{}", i));
  EXPECT_TRUE(changes.containsRootDirectory());
}

}  // namespace
}  // namespace kiv
