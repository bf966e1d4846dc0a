#include "platform/NoIdleSleep.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "core/io/Files.h"

namespace kiv {
namespace {

TEST(NoIdleSleepTest, HoldsOneLockUntilItEnds) {
  const std::string directory = createUniqueTempDirectory(testing::TempDir() + "/sleep-XXXXXX").value();
  const std::string inhibitor = directory + "/inhibitor", log = directory + "/log";
  std::ofstream(inhibitor) << "#!/bin/sh\necho $1 >>" << log << "\nshift 4\n\"$@\"\necho end >>" << log << "\n";
  std::filesystem::permissions(inhibitor, std::filesystem::perms::owner_all);
  {
    NoIdleSleep noIdleSleep(inhibitor);
    noIdleSleep.activate();
    noIdleSleep.activate();
    noIdleSleep.deactivate();
    noIdleSleep.deactivate();
    noIdleSleep.activate();
    NoIdleSleep(directory + "/missing").activate();
  }
  EXPECT_EQ(textOf(contentsOfFile(log).value()), "--what=idle\nend\n--what=idle\nend\n");
  std::filesystem::remove_all(directory);
}

}  // namespace
}  // namespace kiv
