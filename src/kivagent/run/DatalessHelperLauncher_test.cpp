#include "kivagent/run/DatalessHelperLauncher.h"

#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "core/io/FieldIO.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;
using Paths = DatalessHelperLauncher::Paths;

class DatalessHelperLauncherTest : public testing::Test {
 protected:
  DatalessHelperLauncherTest() {
    std::signal(SIGPIPE, SIG_IGN);
    fs::permissions(directory_, fs::perms::all);
    for (const std::string& path : paths_) write(path, "");
    Bytes answers;
    BooleanIO::write(true, answers);
    write(directory_ + "/yes", textOf(answers));
    BooleanIO::write(false, answers);
    NSErrorIO::write(Error("Test", 1, "no"), answers);
    BooleanIO::write(true, answers);
    write(directory_ + "/yes, no, yes", textOf(answers));
  }
  ~DatalessHelperLauncherTest() override { fs::remove_all(directory_); }

  static void write(const std::string& path, std::string_view text) { std::ofstream(path) << text; }
  std::string helper(const std::string& script) const {
    write(directory_ + "/helper", "#!/bin/sh\ncd '" + directory_ + "'\n" + script);
    fs::permissions(directory_ + "/helper", fs::perms(0755));
    return directory_ + "/helper";
  }
  std::string received(uid_t uid) const {
    std::ifstream file(directory_ + "/input." + std::to_string(uid));
    return {std::istreambuf_iterator(file), {}};
  }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/evicter-XXXXXX").value();
  const std::string a_ = directory_ + "/file a", b_ = directory_ + "/file b", c_ = directory_ + "/file c";
  const Paths paths_{a_, b_, c_};
};

TEST_F(DatalessHelperLauncherTest, TellsWhatWasNotEvicted) {
  struct Case {
    const char* script;
    Paths failed;
    std::chrono::milliseconds longestAnswer = std::chrono::minutes(1), longestEnd = longestAnswer;
  };
  const std::chrono::milliseconds soon(100);
  const Case cases[] = {
      {"cat 'yes, no, yes'; cat >/dev/null", {b_}},
      {"cat yes; exec >&-; cat >/dev/null", {b_, c_}},  // the conversation breaks
      {"cat 'yes, no, yes'; exec sleep 100", {b_}, std::chrono::minutes(1), soon},
      {"cat yes; exec sleep 100", {b_, c_}, std::chrono::seconds(2), soon},
  };
  for (const auto& [script, failed, answer, end] : cases)
    EXPECT_EQ(DatalessHelperLauncher(helper(script), answer, end).evictPaths(paths_), failed) << script;
  EXPECT_EQ(DatalessHelperLauncher("/no/such/program").evictPaths(paths_), paths_);
  EXPECT_EQ(DatalessHelperLauncher(helper("cat yes; cat >/dev/null")).evictPaths({"/no/such/file", a_}),
            Paths{"/no/such/file"});
}

TEST_F(DatalessHelperLauncherTest, StartsOneHelperForEachOwner) {
  constexpr uid_t kNobody = 65534;
  if (::chown(b_.c_str(), kNobody, kNobody) != 0) GTEST_SKIP() << "only root can give files away";
  const DatalessHelperLauncher launcher(helper("cat 'yes, no, yes'; cat >>input.$(id -u)"));
  EXPECT_EQ(launcher.evictPaths(paths_), Paths{c_});
  EXPECT_THAT(received(0), AllOf(HasSubstr(a_), Not(HasSubstr(b_)), HasSubstr(c_)));
  EXPECT_THAT(received(kNobody), AllOf(Not(HasSubstr(a_)), HasSubstr(b_), Not(HasSubstr(c_))));
}

}  // namespace
}  // namespace kiv
