/*
 * Backs up generated files and has a separate Python script judge the set, so that a mistake
 * shared by writing and reading code can't hide itself. One test makes two backups of files of
 * many sizes, with and without a password. The other ends a forked backup at one storage change
 * after another, checks what is left, and backs up again on top of it.
 */
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include <fstream>
#include <random>

#include "TestBackupSet.h"
#include "WatchedItemFS.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

const std::string kRoot = kTestRoot.directory + "/write";

void writeFile(const fs::path& path, size_t length, unsigned seed) {
  std::mt19937_64 random(seed);
  std::string bytes(length, '\0');
  // Three of four bytes are i >> 8, the same for 256 bytes in a row; every fourth is random. The
  // same length and seed give the same file, so a test changes a file by changing its seed.
  for (size_t i = 0; i < length; ++i) bytes[i] = static_cast<char>(i % 4 ? i >> 8 : random());  // compresses a little
  std::ofstream(path) << bytes;
}

// Runs a reader that shares no code with ours. Returns its exit code and its output.
std::pair<int, std::string> independentReader(const std::string& arguments) {
  const auto script = fs::path(__FILE__).parent_path() / "backupset.py";
  const std::string command = fmt::format("/usr/bin/python3 '{}' {} 2>&1", script.string(), arguments);
  FILE* pipe = ::popen(command.c_str(), "r");
  std::string words;
  for (int c; (c = std::fgetc(pipe)) != EOF;) words += static_cast<char>(c);
  // This is a wait status: a script that exits with 1 gives 256. Callers compare it with 0 only.
  return {::pclose(pipe), words};
}

// Expects that everything that complete records need is there and good.
void expectCompleteRecords(const TestBackupSet& set, int atMost, const std::string& options = {}) {
  const auto [exitCode, words] = independentReader("check " + set.path() + options);
  EXPECT_EQ(exitCode, 0) << words;
  // At least one record has to be complete. atMost is a single digit, as 2 makes the range [1-2].
  EXPECT_THAT(words, testing::MatchesRegex(fmt::format("[1-{}] complete records\n", atMost)));
}

void expectBackupOf(const std::string& source, const TestBackupSet& set, const std::string& options = {}) {
  EXPECT_EQ(independentReader(fmt::format("compare {} {}{}", set.path(), source, options)),
            std::pair(0, std::string()));
}

TEST(WriteBackupSet, KeepsEveryByte) {
  const std::string source = kRoot + "/source";
  fs::create_directories(source + "/directory/empty");
  std::ofstream(source + "/directory/nothing");
  for (unsigned i = 0; i < 25; ++i) writeFile(source + "/directory/" + std::to_string(i), 256'000, i);  // over a pack
  writeFile(source + "/large", 256'001, 100);
  writeFile(source + "/standalone", 20'000'001, 101);
  writeFile(source + "/in pieces", 40'000'100, 102);
  fs::create_symlink("no such file", source + "/link");
  ::setxattr((source + "/large").c_str(), "user.test", "value", 5, 0);  // where the file system can

  // Both rounds use one source. The password's length is part of the seed for the changed large
  // file, 103 and then 109, so that it changes in the second round too.
  for (const std::string password : {"", "secret"}) {
    const std::string options = password.empty() ? "" : " --password " + password;
    TestBackupSet set(kRoot + "/set" + password, password);
    ASSERT_TRUE(set.backUp(source, set.itemFS()));
    for (const auto* kind : {"blobpacks", "largeblobpacks", "treepacks", "standardobjects"})
      EXPECT_TRUE(fs::exists(set.path() + "/" + kind)) << kind;
    // The second backup has objects of the first.
    writeFile(source + "/large", 300'000, 103 + password.size());
    fs::remove(source + "/directory/7");
    ASSERT_TRUE(set.backUp(source, set.itemFS()));
    expectCompleteRecords(set, 1, options);
    expectBackupOf(source, set, options);
  }
  fs::remove_all(kRoot);
}

// --- Sudden ends ---

TEST(WriteBackupSet, SurvivesASuddenEnd) {
  const std::string source = kRoot + "/source", first = kRoot + "/first", copy = kRoot + "/copy";
  fs::create_directories(source + "/directory");
  for (unsigned i = 0; i < 3; ++i) writeFile(source + "/directory/" + std::to_string(i), 1000, i);
  writeFile(source + "/large", 256'001, 10);
  writeFile(source + "/standalone", 20'000'001, 11);
  {
    TestBackupSet set(first);
    ASSERT_TRUE(set.backUp(source, set.itemFS()));
  }
  // The next backup has new contents of all kinds, and old ones that nobody needs any more.
  writeFile(source + "/directory/1", 1000, 20);
  writeFile(source + "/large", 256'001, 21);
  writeFile(source + "/standalone", 20'000'001, 22);

  constexpr int kDied = 42;
  int status = 0, end = 0;
  for (; end < 100; ++end) {
    SCOPED_TRACE(end);
    fs::remove_all(copy);
    fs::copy(first, copy, fs::copy_options::recursive);
    TestBackupSet set(copy, {}, true);
    const pid_t child = ::fork();
    if (child == 0) {
      // The count starts at 0 in each child, so end = 0 dies before the first file is stored.
      // _exit runs no destructors, so nothing is tidied up on the way out.
      const auto die = [moment = 0, end]() mutable {
        if (moment++ == end) ::_exit(kDied);
      };
      ::_exit(set.backUp(source, std::make_unique<WatchedItemFS>(set.itemFS(), die)) ? 0 : 1);
    }
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    ASSERT_TRUE(WIFEXITED(status));

    // Two records can be complete if the end came after the new one was stored and before the old
    // one was removed.
    expectCompleteRecords(set, 2);
    // The next job builds on what is left, and tidies up.
    ASSERT_TRUE(set.backUp(source, set.itemFS()));
    expectCompleteRecords(set, 2);
    // A child that outlived its moment has made a whole backup, so larger values of end would add
    // nothing.
    if (WEXITSTATUS(status) == kDied) continue;
    expectBackupOf(source, set);
    break;
  }
  // Fails if the last child's backup failed, or if all 100 children died early.
  EXPECT_EQ(WEXITSTATUS(status), 0);
  EXPECT_GT(end, 10) << "moments at which it ended";
  fs::remove_all(kRoot);
}

}  // namespace
}  // namespace kiv
