#include "platform/FileSystemEvents.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "core/io/Descriptor.h"
#include "core/io/Files.h"
#include "platform/Task.h"
#include "platform/TestMounts.h"
#include "platform/linux/OpenFiles.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using testing::Not;

// Whether the path is in a subtree. The whole disk is one whenever some program changes a file with several links.
bool isBelow(const std::string& path, const std::vector<std::string>& subtrees) {
  return std::ranges::any_of(subtrees, [&](const std::string& subtree) { return path.starts_with(subtree); });
}

bool tells(const FileSystemChanges& changes, const std::string& directory) {
  return std::ranges::count(changes.directories, directory) || isBelow(directory, changes.subtrees);
}

class FileSystemEventsTest : public testing::Test {
 protected:
  void SetUp() override {
    keepMountsToOurselves();  // whoever else watches all disks would keep ours from being unmounted
    auto events = systemFileSystemEvents();
    if (!events) GTEST_SKIP() << events.error().description();
    events_ = *std::move(events);
    for (const std::string& path : events_->read().subtrees)
      if (isBelow(directory_, {path})) GTEST_SKIP() << "changes can't be watched on " << path;
  }
  ~FileSystemEventsTest() override {
    shell("umount -q $0/second; umount -q $0/disk; umount -q $0/*/disk");
    fs::remove_all(directory_);
  }

  bool shell(const std::string& script) const {
    Task task("/bin/sh", {"-c", script, directory_});
    return task.execute() && task.exitCode() == 0;
  }

  const std::string directory_ =
      fs::canonical(createUniqueTempDirectory(testing::TempDir() + "/events-XXXXXX").value());
  std::unique_ptr<FileSystemEvents> events_;
};

TEST_F(FileSystemEventsTest, TellsTheDirectoryOfEachChange) {
  const std::string changed = directory_ + "/changed", file = changed + "/file", other = directory_ + "/other";
  fs::create_directories(changed + "/sub");
  fs::create_directories(other + "/moved/deep");
  std::ofstream(other + "/file") << "content";
  const Descriptor open(::open(file.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600));
  events_->read();

  const std::pair<const char*, std::function<bool()>> changes[] = {
      {"write without closing", [&] { return ::write(open.get(), "a", 1) == 1; }},
      {"cut", [&] { return ::truncate(file.c_str(), 0) == 0; }},
      {"change the mode", [&] { return ::chmod(file.c_str(), 0644) == 0; }},
      {"set an attribute", [&] { return ::setxattr(file.c_str(), "user.a", "b", 1, 0) == 0; }},
      {"set the directory's own attribute", [&] { return ::setxattr(changed.c_str(), "user.a", "b", 1, 0) == 0; }},
      {"rename", [&] { return ::rename(file.c_str(), (changed + "/renamed").c_str()) == 0; }},
      {"delete", [&] { return ::unlink((changed + "/renamed").c_str()) == 0; }},
      {"link", [&] { return ::link((other + "/file").c_str(), file.c_str()) == 0; }},
      {"delete a directory", [&] { return ::rmdir((changed + "/sub").c_str()) == 0; }},
  };
  for (const auto& [name, change] : changes) {
    ASSERT_TRUE(change()) << name;
    const auto seen = events_->read();
    EXPECT_TRUE(tells(seen, changed)) << name;
    EXPECT_THAT(seen.directories, Not(Contains(other))) << name;
  }

  // A change through one link is seen where the other is.
  const std::string linked = other + "/linked";
  ASSERT_EQ(::link((other + "/file").c_str(), linked.c_str()), 0);
  ASSERT_EQ(::truncate(linked.c_str(), 3), 0);
  EXPECT_TRUE(isBelow(changed, events_->read().subtrees));

  // A new or moved directory may stand where another one stood, so that everything in it counts as changed.
  fs::create_directory(changed + "/sub");
  auto seen = events_->read();
  EXPECT_TRUE(isBelow(changed + "/sub", seen.subtrees));
  EXPECT_THAT(seen.moved, testing::IsEmpty());
  fs::rename(other + "/moved", changed + "/moved");
  seen = events_->read();
  EXPECT_THAT(seen.moved, Contains(changed + "/moved"));
  EXPECT_TRUE(tells(seen, other));
  EXPECT_TRUE(isBelow(changed + "/moved", seen.subtrees));
  const std::string top = "/" + fs::path(directory_).filename().string();
  ASSERT_TRUE(fs::create_directory(top));
  seen = events_->read();
  fs::remove(top);
  EXPECT_TRUE(isBelow(top, seen.subtrees));

  // The whole disk counts as changed after the first of these, but a run must still hear of the second.
  ASSERT_EQ(::truncate(linked.c_str(), 2), 0);
  fs::rename(changed + "/moved", other + "/moved");
  EXPECT_THAT(events_->read().moved, Contains(other + "/moved"));
}

TEST_F(FileSystemEventsTest, FindsAFileThatWasChangedThroughALostLink) {
  const std::string kept = directory_ + "/kept";
  for (const char* lose : {"rm gone/link", "mv new gone/link", "mv gone/link new", "rm -r gone", "mv gone new/gone"}) {
    ASSERT_TRUE(shell("cd $0 && rm -rf * && mkdir kept gone && touch kept/file && ln kept/file gone/link"));
    ASSERT_TRUE(shell(std::string_view(lose).ends_with("/gone") ? "mkdir $0/new" : "touch $0/new"));
    events_->read();
    ASSERT_TRUE(shell(std::string("cd $0 && echo content > gone/link && ") + lose));
    EXPECT_TRUE(tells(events_->read(), kept)) << lose;
  }
}

TEST_F(FileSystemEventsTest, TellsWhereFilesAreOpenForWriting) {
  for (const char* name : {"/written", "/mapped", "/read", "/image", "/elsewhere"})
    fs::create_directory(directory_ + name);
  const auto open = [&](const char* path, int flags) {
    return Descriptor(::open((directory_ + path).c_str(), flags | O_CREAT | O_CLOEXEC, 0600));
  };
  const Descriptor written = open("/written/file", O_WRONLY), read = open("/read/file", O_RDONLY);
  Descriptor mapped = open("/mapped/file", O_RDWR);
  void* const map = ::mmap(nullptr, 1, PROT_READ | PROT_WRITE, MAP_SHARED, mapped.get(), 0);
  mapped.reset();
  const auto hasOpenFiles = [&](const std::string& name) { return tells(events_->openFiles(), directory_ + name); };
  EXPECT_TRUE(hasOpenFiles("/written") && hasOpenFiles("/mapped"));
  EXPECT_THAT(events_->openFiles().directories, Not(Contains(directory_ + "/read")));
  ::munmap(map, 1);
  EXPECT_THAT(events_->openFiles().directories, Not(Contains(directory_ + "/mapped")));

  // In a container, the file has another path.
  if (!shell("cd $0 && mkfifo ready end && (unshare -m sh -c 'mount --bind elsewhere /mnt && exec 3>/mnt/file; "
             "echo $? >ready; read end <end' 2>/dev/null &) && read status <ready && exit $status"))
    GTEST_SKIP() << "no right to mount";
  EXPECT_TRUE(hasOpenFiles("/elsewhere"));
  EXPECT_TRUE(shell("echo >$0/end"));

  if (!shell("cd $0 && mkdir disk && mkfs.ext4 -q image/file 8M && mount -o loop image/file disk"))
    GTEST_SKIP() << "a disk image can't be mounted";
  EXPECT_TRUE(hasOpenFiles("/image"));
}

TEST(OpenFiles, AreGivenUpBeyondTheTimeOrTheBytes) {
  const auto start = std::chrono::steady_clock::now(), later = start + std::chrono::hours(1);
  EXPECT_TRUE(filesOpenForWriting(later, UINT64_MAX));
  EXPECT_FALSE(filesOpenForWriting(later, 100));
  EXPECT_FALSE(filesOpenForWriting(start, UINT64_MAX));
}

TEST_F(FileSystemEventsTest, FollowsMounts) {
  const std::string disk = directory_ + "/disk", second = directory_ + "/second";
  if (!shell("cd $0 && mkdir disk second && truncate -s 8M image && mkfs.ext4 -q image && mount -o loop image disk"))
    GTEST_SKIP() << "a disk image can't be mounted";
  EXPECT_THAT(events_->read().subtrees, Contains(disk));
  std::ofstream(disk + "/file") << "content";
  auto seen = events_->read();
  EXPECT_THAT(seen.directories, Contains(disk));
  EXPECT_THAT(seen.subtrees, Not(Contains(disk)));

  // Renaming a directory above the mount point changes the mount table without marking it.
  ASSERT_TRUE(shell("cd $0 && mkdir above && umount disk && mkdir above/disk && mount -o loop image above/disk"));
  events_->read();
  ASSERT_TRUE(shell("cd $0 && mv above renamed && touch renamed/disk/file"));
  EXPECT_THAT(events_->read().subtrees, Contains(directory_ + "/renamed/disk"));
  ASSERT_TRUE(shell("touch $0/renamed/disk/file"));
  EXPECT_THAT(events_->read().directories, Contains(directory_ + "/renamed/disk"));
  ASSERT_TRUE(shell("cd $0 && umount renamed/disk && mount -o loop image disk"));
  events_->read();

  // Events name only the first of the two mount points.
  ASSERT_TRUE(shell("mount --bind $0/disk $0/second"));
  for (int look = 0; look < 2; ++look) EXPECT_THAT(events_->read().subtrees, Contains(second));

  // The disk is back so quickly that the mount table looks the same, but the change before it is watched again has no
  // event.
  ASSERT_TRUE(shell("umount $0/second && umount $0/disk && mount -o loop $0/image $0/disk && touch $0/disk/other"));
  EXPECT_THAT(events_->read().subtrees, Contains(disk));
  EXPECT_THAT(events_->read().subtrees, Not(Contains(disk)));
  ASSERT_TRUE(shell("umount $0/disk"));
  EXPECT_THAT(events_->read().subtrees, Contains(disk));
}

// In a deep tree, finding the path of each directory can take minutes.
TEST_F(FileSystemEventsTest, GivesUpADiskWhosePathsAreTooLong) {
  ASSERT_TRUE(shell("cd $0; name=$(printf %0200d 0); for i in $(seq 60); do mkdir $name; cd -P $name; done"));
  EXPECT_EQ(
      std::ranges::count_if(events_->read().subtrees, [&](const auto& path) { return isBelow(directory_, {path}); }),
      1);
}

TEST_F(FileSystemEventsTest, WaitsForEvents) {
  std::jthread writer([&](std::stop_token stop) {
    while (!stop.stop_requested()) std::ofstream(directory_ + "/file") << "content";
  });
  EXPECT_TRUE(events_->waitForEvents({}));
  events_->read();  // returns although events go on
  writer.request_stop();

  std::stop_source stopped;
  stopped.request_stop();
  EXPECT_FALSE(events_->waitForEvents(stopped.get_token()));
}

}  // namespace
}  // namespace kiv
