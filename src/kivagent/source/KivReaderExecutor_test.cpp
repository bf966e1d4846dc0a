#include "kivagent/source/KivReaderExecutor.h"

#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "core/io/Files.h"
#include "kivagent/source/KivReaderProtocol.h"

namespace kiv {
namespace {

class KivReaderExecutorTest : public testing::Test {
 protected:
  KivReaderExecutorTest() { std::signal(SIGPIPE, SIG_IGN); }
  ~KivReaderExecutorTest() override { std::filesystem::remove_all(directory_); }

  std::string write(const std::string& name, std::string_view text) const {
    std::ofstream(directory_ + "/" + name) << text;
    return directory_ + "/" + name;
  }
  // A helper that gives these answers, whatever it is asked, and then does the rest of its script.
  std::string helperWith(const std::vector<Bytes>& results, const std::string& rest) const {
    Bytes answers;
    for (const Bytes& result : results) {
      BooleanIO::write(true, answers);
      DataIO::write(result, answers);
    }
    write("answers", textOf(answers));
    const std::string path = write("helper", "#!/bin/sh\ncat '" + directory_ + "/answers'\n" + rest + "\n");
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    return path;
  }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/reader-XXXXXX").value();
  const uid_t me_ = ::geteuid();
};

TEST_F(KivReaderExecutorTest, SurvivesBadHelpers) {
  const Bytes opened{0, 0, 0, 1};
  Bytes buffer(10);
  // A helper that sends too much.
  KivReaderExecutor talkative(me_, helperWith({opened, Bytes(100)}, "exec sleep 100"));
  const auto first = talkative.openPath("/a").value();
  EXPECT_FALSE(talkative.read(first, buffer));
  // The next process of the helper uses the same number for another file.
  const auto second = talkative.openPath("/b").value();
  EXPECT_EQ(second.number, first.number);
  EXPECT_FALSE(talkative.read(first, buffer));

  // A helper that ends when it is asked for a path with a line break.
  KivReaderExecutor dying(me_, helperWith({opened}, "read -r request"));
  EXPECT_TRUE(dying.openPath("/a"));
  EXPECT_FALSE(dying.openPath("/a\n"));
  EXPECT_TRUE(dying.openPath("/a"));

  KivReaderExecutor silent(me_, helperWith({}, "exec sleep 100"), nullptr, std::chrono::milliseconds(50));
  EXPECT_EQ(silent.lstat("/").error().description(), "helper doesn't answer");
  const std::string longerThanAPipe(1 << 20, 'a');
  EXPECT_EQ(silent.lstat(longerThanAPipe).error().description(), "helper doesn't answer");

  struct SoonStopped final : OpDelegate {
    Result<> opShouldContinue() override { return questions++ ? fail("Test", -7, "stopped") : Result<>(); }
    int questions = 0;
  } run;
  KivReaderExecutor stopped(me_, helperWith({}, "exec sleep 100"), &run);
  EXPECT_EQ(stopped.lstat("/").error().description(), "stopped");

  KivReaderExecutor missing(me_, "/no/such/program");
  EXPECT_FALSE(missing.lstat("/"));
}

}  // namespace
}  // namespace kiv
