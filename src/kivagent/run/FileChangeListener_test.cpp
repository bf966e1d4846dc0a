#include "kivagent/run/FileChangeListener.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>
#include <fstream>

#include "core/base/Date.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

struct Feed {
  void operator=(FileSystemChanges changes) {
    const std::lock_guard lock(mutex);
    next = std::move(changes);
    isNew.notify_all();
  }

  std::mutex mutex;
  std::condition_variable_any isNew;
  FileSystemChanges next;
};

class FakeEvents final : public FileSystemEvents {
 public:
  explicit FakeEvents(Feed& feed) : feed_(feed) {}
  FileSystemChanges read() override {
    const std::lock_guard lock(feed_.mutex);
    return std::exchange(feed_.next, {});
  }
  FileSystemChanges openFiles() override { return {{"/open"}, {}}; }
  bool waitForEvents(std::stop_token stop) override {
    std::unique_lock lock(feed_.mutex);
    return feed_.isNew.wait(lock, stop, [&] { return !feed_.next.directories.empty(); });
  }

 private:
  Feed& feed_;
};

class FileChangeListenerTest : public testing::Test {
 protected:
  ~FileChangeListenerTest() override { fs::remove_all(directory_); }

  void writeLastFullScan(double daysAgo) const {
    std::ofstream(lastsPath_) << fmt::format("{{\"7\":{:.3f}}}",
                                             secondsSince1970(now()) - 978'307'200 - daysAgo * 86'400);
  }
  ChangedDirSet checkpoint() { return listener_.saveCheckpointForId(7, "PLAN"); }
  void startWithCompleteRun(FileChangeListener::Records records = {}) {
    listener_.changedDirSetDidBackUpCompletely(checkpoint(), 7, "PLAN", std::move(records));
  }

  const std::string directory_ =
      fs::canonical(createUniqueTempDirectory(testing::TempDir() + "/changes-XXXXXX").value());
  const std::string lastsPath_ = directory_ + "/file_change_lasts.dat";
  Feed next_;
  FileChangeListener listener_{std::make_unique<FakeEvents>(next_), directory_};
};

TEST_F(FileChangeListenerTest, GivesARunWhatChangedSinceTheLastOne) {
  const ChangedDirSet first = checkpoint();
  EXPECT_TRUE(first.containsRootDirectory());
  listener_.changedDirSetDidBackUpCompletely(first, 7, "PLAN", {});
  EXPECT_TRUE(fs::exists(lastsPath_));

  next_ = FileSystemChanges{{"/a/b", directory_ + "/cache"}, {"/c", directory_ + "/lasts"}};
  const ChangedDirSet second = checkpoint();
  EXPECT_EQ(second.description(), "/a/b/, /c/ (subtree), /open/");
  next_ = FileSystemChanges{{"/d"}, {}};
  listener_.changedDirSetDidNotBackUpCompletely(second, 7, "PLAN", {});
  listener_.addChangedDirWithRealPath("/e");
  EXPECT_EQ(checkpoint().description(), "/a/b/, /c/ (subtree), /d/, /e/ (subtree), /open/");
  EXPECT_EQ(checkpoint().description(), "/open/");
}

TEST_F(FileChangeListenerTest, TellsWhatWasMovedDuringARun) {
  const std::string old = directory_ + "/old", young = directory_ + "/young";
  fs::create_directory(old);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // a step of the file system's clock
  checkpoint();
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  fs::create_directory(young);
  next_ = FileSystemChanges{.moved = {old, young, directory_ + "/gone"}};
  EXPECT_EQ(listener_.takeMovedDirs(7).description(), old + "/ (subtree)");
  EXPECT_EQ(listener_.takeMovedDirs(7).size(), 0u);
}

TEST_F(FileChangeListenerTest, ScansEverythingOnceAWeek) {
  startWithCompleteRun();
  EXPECT_FALSE(checkpoint().containsRootDirectory());
  for (const double daysAgo : {7.1, -1.0}) {
    writeLastFullScan(daysAgo);
    EXPECT_TRUE(checkpoint().containsRootDirectory()) << daysAgo;
  }
  writeLastFullScan(6.9);
  EXPECT_FALSE(checkpoint().containsRootDirectory());

  std::ofstream(lastsPath_) << "damaged";
  startWithCompleteRun();
  EXPECT_FALSE(checkpoint().containsRootDirectory());
}

TEST_F(FileChangeListenerTest, TrustsOnlyItsOwnRecordsAndRealPaths) {
  const std::string folder = directory_ + "/folder", link = directory_ + "/link";
  fs::create_directory(folder);
  fs::create_symlink(folder, link);
  startWithCompleteRun({{"A", "/1.record"}, {"B", "/1.record"}, {"LINK", "/1.record"}});
  listener_.changedDirSetDidNotBackUpCompletely(checkpoint(), 7, "PLAN", {{"B", "/2.record"}});

  const std::tuple<const char*, std::string, std::optional<std::string>, bool> cases[] = {
      {"A", folder, "/1.record", false}, {"A", folder, "/other.record", true}, {"A", folder, std::nullopt, true},
      {"B", folder, "/2.record", false}, {"NEW", folder, "/1.record", true},   {"LINK", link, "/1.record", true},
  };
  for (const auto& [uuid, path, record, isChanged] : cases) {
    ChangedDirSet changes;
    listener_.checkFolder(changes, 7, uuid, path, record);
    EXPECT_EQ(changes.realPathIsChanged(path), isChanged) << uuid << " " << record.value_or("none");
  }

  // Folder B was not there in this run, which has taken its changes.
  startWithCompleteRun({{"A", "/3.record"}});
  ChangedDirSet changes;
  listener_.checkFolder(changes, 7, "B", folder, "/2.record");
  EXPECT_TRUE(changes.realPathIsChanged(folder));
}

TEST_F(FileChangeListenerTest, ScansEverythingWithoutEvents) {
  FileChangeListener listener(nullptr, directory_);
  for (int run = 0; run < 2; ++run) {
    const ChangedDirSet changes = listener.saveCheckpointForId(7, "PLAN");
    EXPECT_TRUE(changes.containsRootDirectory());
    listener.changedDirSetDidBackUpCompletely(changes, 7, "PLAN", {});
  }
}

}  // namespace
}  // namespace kiv
