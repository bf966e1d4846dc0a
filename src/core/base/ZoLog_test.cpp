/*
 * Tests the log and its files in a temporary directory made anew for each test. Two tests write
 * through ZoLog::shared(), whose files and level outlast a test, so each begins by initializing
 * it. The tests of rolling and removal use ZoLogFileManager directly and pass in the time, so that
 * days go by without waiting.
 */
#include "core/base/ZoLog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "core/base/DateFormats.h"
#include "core/base/ZoLogFileManager.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::MatchesRegex;

class ZoLogTest : public testing::Test {
 protected:
  ZoLogTest() {
    std::string pattern = fs::temp_directory_path() / "zolog-XXXXXX";
    directory_ = ::mkdtemp(pattern.data());
  }
  ~ZoLogTest() override { fs::remove_all(directory_); }

  std::string nameAt(Date date) const { return "prog " + textFromDate(date, "yyyy-MM-dd--HH-mm-ss-SSS") + ".log"; }
  // Resizing sets the length without writing the data, so a file of almost 1 GB takes little time
  // and, where files can have holes, little space.
  void makeFile(const std::string& name, uintmax_t size) const {
    std::ofstream(directory_ / name) << "";
    fs::resize_file(directory_ / name, size);
  }
  std::vector<std::string> names() const {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(directory_)) names.push_back(entry.path().filename());
    // The stamps sort like the times they stand for, so a program's oldest file comes first.
    std::ranges::sort(names);
    return names;
  }
  std::vector<std::string> linesOf(const fs::path& name) const {
    std::vector<std::string> lines;
    std::ifstream file(directory_ / name);
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
  }

  fs::path directory_;
  const Date start_ = now();
};

TEST_F(ZoLogTest, WritesWhatTheLevelAsksFor) {
  auto& log = ZoLog::shared();
  // This umask alone would leave the file with mode 0600; the check for 0644 below shows that the
  // mode is set in spite of it.
  const auto old = ::umask(077);
  ASSERT_TRUE(log.initializeWithLogsDir(directory_ / "logs", {"prog", "Prog", "1.0"}, "12"));
  ::umask(old);

  int formatted = 0;
  // Counts how often a log argument is evaluated, which must not happen for a disabled line.
  const auto count = [&] { return ++formatted; };
  LOG_DEBUG("hidden {}", count());
  EXPECT_EQ(formatted, 0);
  log.setZoLogLevel(3);  // already the level: writes no line
  log.setZoLogLevel(5);
  LOG_DEBUG("shown {}", count());
  LOG_ERROR("{}", Error("D", -2, "no such thing"));
  // An unknown level turns the log off and reads back as 0, but the change itself is still written
  // with the number 9.
  log.setZoLogLevel(9);
  EXPECT_EQ(log.zoLogLevel(), 0);
  LOG_ERROR("hidden");

  const fs::path file = *fs::directory_iterator(directory_ / "logs");
  struct stat status = {};
  ASSERT_EQ(::stat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0644u);
  // In the patterns below, single dots stand for the brackets and parentheses, which have a
  // meaning of their own in a regular expression.
  const std::string time = "[0-9/]+ [0-9:]+:[0-9][0-9][0-9]  ";
  EXPECT_THAT(linesOf(file),
              ElementsAre(MatchesRegex(time + "INFO .thread [0-9a-f]+. Prog version 1.0 started from /.+"),
                          MatchesRegex(time + "INFO .thread [0-9a-f]+. operating-system version: 12"),
                          MatchesRegex(time + "log level: Debug"),
                          MatchesRegex(time + "DEBUG .thread [0-9a-f]+. 0x0 ZoLog_test.cpp:[0-9]+ shown 1"),
                          MatchesRegex(time + "ERROR .thread [0-9a-f]+. no such thing .D -2."),
                          MatchesRegex(time + "log level: 9")));
}

TEST_F(ZoLogTest, KeepsLinesOfManyThreadsWhole) {
  auto& log = ZoLog::shared();
  ASSERT_TRUE(log.initializeWithLogsDir(directory_, {"prog", "Prog", "1.0"}, "12"));
  {
    // The threads are joined when this vector is destroyed, so all lines are written before the
    // file is read.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([] {
        for (int line = 0; line < 500; ++line) LOG_INFO("{}", std::string(100, 'x'));
      });
  }
  const auto lines = linesOf(names()[0]);
  // 4 threads with 500 lines each, after the two lines that initializing writes.
  ASSERT_EQ(lines.size(), 2002u);
  // The first 23 characters are the time, down to the milliseconds. They are in order because the
  // time is taken under the lock.
  EXPECT_TRUE(std::ranges::is_sorted(lines, {}, [](const auto& line) { return line.substr(0, 23); }));
  for (size_t i = 2; i < lines.size(); ++i) EXPECT_TRUE(lines[i].ends_with(" " + std::string(100, 'x')));
}

TEST_F(ZoLogTest, NamesLevels) {
  EXPECT_EQ(ZoLog::zoLogLevelForName("DEBUG"), 5);
  EXPECT_EQ(ZoLog::zoLogLevelForName("verbose"), 0);
  EXPECT_EQ(ZoLog::nameForZoLogLevel(2), "Warn");
  EXPECT_EQ(ZoLog::nameForZoLogLevel(0), "none");
  EXPECT_EQ(ZoLog::nameForZoLogLevel(9), "none");
}

TEST_F(ZoLogTest, ContinuesAndRolls) {
  // One byte below the limit, so the file is continued. The five bytes of "last" and its line feed
  // then fill it, and the next write begins a new one.
  makeFile(nameAt(start_ - 1h), 999'999'999);
  auto files = ZoLogFileManager::open(directory_, "prog", start_).value();
  EXPECT_EQ(names().size(), 1u);
  files->write("last\n", start_);
  files->write("first\n", start_ + 1s);  // the old file is full, and too large to be kept
  EXPECT_THAT(names(), ElementsAre(nameAt(start_ + 1s)));
  // After 95 hours the file is still in use; at exactly 96, four days, it counts as too old.
  files->write("second\n", start_ + 1s + 95h);
  files->write("third\n", start_ + 1s + 96h);
  EXPECT_THAT(names(), ElementsAre(nameAt(start_ + 1s), nameAt(start_ + 1s + 96h)));
  EXPECT_THAT(linesOf(names()[0]), ElementsAre("first", "second"));
}

TEST_F(ZoLogTest, RemovesOldFiles) {
  // Lacks the program's prefix, so it is neither counted nor removed, whatever its size.
  makeFile("other.log", 30'000'000);
  // Even the newest is over 96 hours old, so opening begins a twelfth file and the two oldest go.
  for (int i = 1; i <= 11; ++i) makeFile(nameAt(start_ - i * 100h), 1000);
  auto files = ZoLogFileManager::open(directory_, "prog", start_).value();
  EXPECT_EQ(names().size(), 11u);  // ten of the program's, and other.log
  EXPECT_THAT(names(), testing::Contains(nameAt(start_)));

  // Three of the files grow. Opening 96 hours later begins another, and from the newest on the
  // sizes are 0, 0, 15,000,000 and 15,000,000. The fourth passes the total of 20,971,520, so it
  // and the older ones go.
  for (int i = 1; i <= 3; ++i) makeFile(nameAt(start_ - i * 100h), 15'000'000);
  files = ZoLogFileManager::open(directory_, "prog", start_ + 96h).value();
  EXPECT_THAT(names(), ElementsAre("other.log", nameAt(start_ - 100h), nameAt(start_), nameAt(start_ + 96h)));
}

TEST_F(ZoLogTest, SurvivesAFullDisk) {
  auto files = ZoLogFileManager::open(directory_, "prog", start_).value();
  // A write beyond the limit set below raises this signal, which would end the program. Ignored,
  // it lets the write fail with an error, much like a full disk.
  const auto oldHandler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit old = {};
  ::getrlimit(RLIMIT_FSIZE, &old);
  // Of the 8 bytes the first line takes 6, so only "cu" of the second fits, and nothing of the
  // third. The hard limit stays, so that the soft one can be raised again.
  const rlimit tight{.rlim_cur = 8, .rlim_max = old.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &tight);
  files->write("whole\n", start_);
  files->write("cut off\n", start_);
  files->write("lost\n", start_);
  ::setrlimit(RLIMIT_FSIZE, &old);
  std::signal(SIGXFSZ, oldHandler);
  // The lost line left inMidLine_ set, so this one begins with a line feed and doesn't run on from
  // "cu".
  files->write("whole again\n", start_);
  EXPECT_THAT(linesOf(names()[0]), ElementsAre("whole", "cu", "whole again"));
}

}  // namespace
}  // namespace kiv
