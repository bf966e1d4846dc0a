#include "kivagent/restore/RestoreJob.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/fs.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>

#include "backupset/read/TestCyclicTree.h"
#include "kivagent/restore/TemporaryName.h"
#include "kivagent/restore/TestRestore.h"
#include "kivagent/source/TestBtrfs.h"
#include "platform/FileACL.h"
#include "platform/XattrSet.h"

namespace kiv {
namespace {

using testing::HasSubstr;
using RestoreJobTest = TestRestore;

TEST_F(RestoreJobTest, RestoresATreeWithAllThatBelongsToIt) {
  const std::string source = directory_ + "/source";
  std::ofstream(source).close();
  ASSERT_EQ(::setxattr(source.c_str(), "user.colour", "red", 3, 0), 0);
  const std::string acl = "user::rw-\nuser:12345:r--\ngroup::r--\nmask::r--\nother::---\n";

  Node special = file("special", 0640);
  special.xattrsBlobLocs = {blob(XattrSet::fromPath(source)->toData())};
  special.aclBlobLoc = blob(bytes(acl));
  special.mac_st_flags = FileStatus::kNoDump;
  Node first = file("linked");
  first.mac_st_nlink = 2;
  Node reused = file("other");  // another file, which got the same inode number later
  reused.mac_st_ino = first.mac_st_ino;
  reused.mac_st_nlink = 2;
  Node snapshot = first;  // the same file, backed up from a snapshot
  snapshot.mac_st_dev = 1;
  Node sparse = file(std::string(1 << 20, '\0') + "data" + std::string(1 << 20, '\0'));
  sparse.isSparse = true;
  sparse.holes = std::vector<Hole>{{0, 1 << 20}, {(1 << 20) + 4, 1 << 20}};
  Node wrong = file("xx" + std::string(1 << 20, '\0') + "yy");  // holes are only hints
  wrong.isSparse = true;
  wrong.holes = std::vector<Hole>{{0, 1 << 20}, {(1 << 20) + 2, UINT64_MAX}};
  Node deleted = file("deleted");
  deleted.deleted = true;
  Node windows = file("windows", 0);
  windows.computerOSType = 2;

  const auto activity = restore(directory({{"special", special},
                                           {"first", first},
                                           {"second", first},
                                           {"reused", reused},
                                           {"snapshot", snapshot},
                                           {"sparse", sparse},
                                           {"wrong", wrong},
                                           {"deleted", deleted},
                                           {"windows", windows},
                                           {"empty", file("", 04755)},
                                           {"link", link("/no/such file")},
                                           {"closed", directory({{"inside", file("inside", 0400)}}, 0500)},
                                           {"nothing", directory({})}},
                                          01750));
  EXPECT_EQ(activity.errorCount, 0) << log();
  EXPECT_FALSE(activity.aborted);
  EXPECT_EQ(activity.countOfFiles, 11);
  EXPECT_EQ(names(), (std::set<std::string>{"special", "first", "second", "reused", "snapshot", "sparse", "wrong",
                                            "windows", "empty", "link", "closed", "nothing"}));
  EXPECT_THAT(log(), HasSubstr("Skipping deleted item " + at("deleted")));

  for (const auto& [name, mode] : std::map<std::string, mode_t>{{"", S_IFDIR | 01750},
                                                                {"special", S_IFREG | 0640},
                                                                {"windows", S_IFREG | 0644},
                                                                {"empty", S_IFREG | 04755},
                                                                {"link", S_IFLNK | 0777},
                                                                {"closed", S_IFDIR | 0500},
                                                                {"closed/inside", S_IFREG | 0400}}) {
    const auto status = FileStatus::ofPath(name.empty() ? destination_ : at(name));
    ASSERT_TRUE(status) << name;
    EXPECT_EQ(status->mode, mode) << name;
    EXPECT_EQ(status->modificationTime, (Timespec{1'600'000'000, 123'456'000})) << name;
  }
  EXPECT_EQ(std::filesystem::read_symlink(at("link")), "/no/such file");
  EXPECT_EQ(FileStatus::ofPath(at("special"))->flags, FileStatus::kNoDump);
  EXPECT_EQ(FileACL::aclTextForPath(at("special")).value(), acl);
  EXPECT_EQ(XattrSet::fromPath(at("special"))->names(), std::vector<std::string>{"user.colour"});

  const auto status = FileStatus::ofPath(at("first"));
  EXPECT_EQ(status->ino, FileStatus::ofPath(at("second"))->ino);
  EXPECT_EQ(status->nlink, 2);
  EXPECT_EQ(read(at("reused")), "other");
  EXPECT_EQ(read(at("snapshot")), "linked");

  EXPECT_EQ(read(at("sparse")), std::string(1 << 20, '\0') + "data" + std::string(1 << 20, '\0'));
  EXPECT_LT(FileStatus::ofPath(at("sparse"))->blocks * 512, 100'000);
  EXPECT_EQ(read(at("wrong")), "xx" + std::string(1 << 20, '\0') + "yy");
}

TEST_F(RestoreJobTest, ReplacesOnlyWhatItMay) {
  Node node = file("new");
  const auto root = [&] { return directory({{"item", node}}); };
  const timespec times[] = {{}, {1'600'000'000, 123'456'789}};  // the node's time but for nanoseconds
  const auto setTime = [&] { ::utimensat(AT_FDCWD, at("item").c_str(), times, AT_SYMLINK_NOFOLLOW); };

  auto careful = request(root());
  careful.overwriteExistingFiles = false;
  write("item", "old");
  EXPECT_EQ(restore(careful).errorCount, 0);
  EXPECT_EQ(read(at("item")), "old");
  EXPECT_THAT(log(), HasSubstr("Not overwriting file " + at("item")));

  setTime();
  EXPECT_EQ(restore(root()).countOfFiles, 0);
  EXPECT_EQ(read(at("item")), "old");
  EXPECT_THAT(log(), HasSubstr("existing file's modification date and size match"));

  const timespec nearly[] = {{}, {1'600'000'000, 123'457'000}};
  ::utimensat(AT_FDCWD, at("item").c_str(), nearly, 0);
  EXPECT_EQ(restore(root()).countOfFiles, 1);
  EXPECT_EQ(read(at("item")), "new");

  write("item", "other size");
  setTime();
  EXPECT_EQ(restore(root()).countOfFiles, 1);
  EXPECT_EQ(read(at("item")), "new");

  std::filesystem::remove(at("item"));
  std::filesystem::create_symlink("dangling", at("item"));
  setTime();
  EXPECT_EQ(restore(root()).countOfFiles, 1);
  EXPECT_EQ(read(at("item")), "new");

  node = link("target");
  std::filesystem::remove(at("item"));
  std::filesystem::create_symlink("elsewhere", at("item"));
  setTime();
  EXPECT_EQ(restore(root()).countOfFiles, 1);
  EXPECT_EQ(std::filesystem::read_symlink(at("item")), "target");
  node = file("new");

  std::filesystem::remove(at("item"));
  write("item/deep/file", "old");
  EXPECT_EQ(restore(root()).errorCount, 0) << log();
  EXPECT_EQ(read(at("item")), "new");
  EXPECT_EQ(names(), std::set<std::string>{"item"});

  // A file or a link in the place of a directory stays, and nothing goes through the link.
  write("../elsewhere/item", "mine");
  node = directory({{"item", file("theirs")}, {"more", directory({})}});
  EXPECT_EQ(restore(root()).errorCount, 1);
  EXPECT_EQ(read(at("item")), "new");
  std::filesystem::remove(at("item"));
  std::filesystem::create_directory_symlink(at("../elsewhere"), at("item"));
  EXPECT_EQ(restore(root()).errorCount, 1);
  EXPECT_EQ(names("../elsewhere"), std::set<std::string>{"item"});
  EXPECT_EQ(read(at("item/item")), "mine");
}

TEST_F(RestoreJobTest, UndoesWhatChmodAndChownDidByAccident) {
  const Node root = directory({{"item", file("new", 0640)}});
  const timespec times[] = {{}, {1'600'000'000, 123'456'000}};
  write("item", "old");
  ASSERT_EQ(
      FileACL::writeACLText("user::rw-\nuser:1234:rwx\ngroup::r--\nmask::rwx\nother::---\n", at("item")).has_value(),
      true);
  ::utimensat(AT_FDCWD, at("item").c_str(), times, 0);
  EXPECT_EQ(restore(root).errorCount, 0) << log();
  EXPECT_EQ(FileStatus::ofPath(at("item"))->mode, S_IFREG | 0640);
  EXPECT_EQ(FileACL::aclTextForPath(at("item")).value(), std::nullopt);
  EXPECT_EQ(read(at("item")), "old");

  if (::geteuid() != 0) return;
  ASSERT_EQ(::chown(at("item").c_str(), 1234, 1234), 0);
  EXPECT_EQ(restore(root).errorCount, 0) << log();
  EXPECT_EQ(FileStatus::ofPath(at("item"))->uid, 0);
  EXPECT_EQ(read(at("item")), "new") << "who has owned the file may have written it";
}

TEST_F(RestoreJobTest, GivesBackCapabilitiesButNoOldTagsToFilesThatKeepTheirContent) {
  if (::geteuid() != 0) GTEST_SKIP() << "no right to give capabilities";
  const uint8_t capabilities[] = {1, 0, 0, 2, 0, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};  // CAP_NET_RAW
  write("item", "");
  ASSERT_EQ(::setxattr(at("item").c_str(), "user.tag", "old", 3, 0), 0);
  Node photo = file("photo");
  photo.xattrsBlobLocs = {blob(XattrSet::fromPath(at("item"))->toData())};
  ASSERT_EQ(::setxattr(at("item").c_str(), "security.capability", capabilities, sizeof capabilities, 0), 0);
  Node program = file("program", 0755);
  program.xattrsBlobLocs = {blob(XattrSet::fromPath(at("item"))->toData())};
  const Node root = directory({{"photo", photo}, {"program", program}});
  EXPECT_EQ(restore(root).errorCount, 0) << log();

  ASSERT_EQ(::chown(at("program").c_str(), 0, 0), 0);
  ASSERT_EQ(::setxattr(at("photo").c_str(), "user.tag", "new", 3, 0), 0);
  for (const ssize_t size : {-1, 20}) {
    EXPECT_EQ(::getxattr(at("program").c_str(), "security.capability", nullptr, 0), size);
    EXPECT_EQ(restore(root).errorCount, 0) << log();
  }
  EXPECT_EQ(textOf(*XattrSet::fromPath(at("photo"))->valueForName("user.tag")), "new");
}

TEST_F(RestoreJobTest, GivesAwayNoRightsWhereAnOwnerIsUnknown) {
  Node item = file("private", 0660);
  item.userName = "nobody of that name";
  item.aclBlobLoc = blob(bytes("user::rw-\nuser:nobody of that name:rw-\ngroup::r--\nmask::rw-\nother::---\n"));
  EXPECT_EQ(restore(directory({{"item", item}})).errorCount, 1);
  EXPECT_EQ(FileACL::aclTextForPath(at("item")).value(), "user::rw-\ngroup::r--\nmask::rw-\nother::---\n");
  EXPECT_THAT(log(), HasSubstr("There is no user nobody of that name here"));
}

TEST_F(RestoreJobTest, WritesASelectedFileThatIsDamagedButKeptItsTime) {
  write("item", "old");
  const timespec times[] = {{}, {1'600'000'000, 123'456'000}};
  ::utimensat(AT_FDCWD, at("item").c_str(), times, 0);
  EXPECT_EQ(restore(request(directory({{"item", file("new")}}), {"/item"})).countOfFiles, 1);
  EXPECT_EQ(read(at("item")), "new");
}

TEST_F(RestoreJobTest, PutsOneFolderBelowADirectoryThatIsThere) {
  const Node root = directory({{"folder", directory({{"file", file("new")}}, 0700)}});
  write("old", "");
  ASSERT_EQ(::chmod(destination_.c_str(), 01777), 0);
  EXPECT_EQ(restore(request(root, {"/folder"})).errorCount, 0) << log();
  EXPECT_EQ(names(), (std::set<std::string>{"folder", "old"}));
  EXPECT_EQ(FileStatus::ofPath(destination_)->mode, S_IFDIR | 01777);

  auto toItself = request(root, {"/folder"});
  toItself.destinationParams["path"] = at("folder");
  EXPECT_EQ(restore(toItself).errorCount, 0) << log();
  EXPECT_EQ(names("folder"), std::set<std::string>{"file"});
}

TEST_F(RestoreJobTest, ChangesNoDirectoryThatItMustLeaveAsItIs) {
  const Node root = directory({{"folder", directory({{"file", file("new")}}, 0750)}}, 0700);
  constexpr mode_t kShared = 02775;
  struct Case {
    std::string localPath;
    bool overwrites;
    mode_t destination, folder;  // afterwards
  };
  for (const auto& [localPath, overwrites, destinationMode, folderMode] :
       {Case{"/other", false, kShared, kShared}, Case{"/other", true, kShared, 0750},
        Case{destination_, false, kShared, kShared}, Case{destination_, true, 0700, 0750}}) {
    SCOPED_TRACE(fmt::format("{}, {}", localPath, overwrites));
    std::filesystem::create_directories(at("folder"));
    for (const std::string& path : {destination_, at("folder")}) ASSERT_EQ(::chmod(path.c_str(), kShared), 0);
    auto request = this->request(root);
    request.backupRecord.localPath = localPath;
    request.overwriteExistingFiles = overwrites;
    EXPECT_EQ(restore(std::move(request)).errorCount, 0) << log();
    EXPECT_EQ(FileStatus::ofPath(destination_)->mode, S_IFDIR | destinationMode);
    EXPECT_EQ(FileStatus::ofPath(at("folder"))->mode, S_IFDIR | folderMode);
    EXPECT_EQ(read(at("folder/file")), "new");
  }
}

TEST_F(RestoreJobTest, FinishesDirectoriesThatAnInterruptedRestoreHasMade) {
  const Node last = file("last");
  const Node root = directory({{"folder", directory({{"file", last}}, 0750)}}, 0755);
  auto careful = request(root), toNewName = request(root, {"/folder"});
  careful.overwriteExistingFiles = false;
  toNewName.destinationParams["path"] = at("new");
  for (const auto& request : {careful, toNewName}) {
    stopAt(last, request);
    const std::string destination = request.destinationParams["path"];
    std::ofstream(fmt::format("{}/{}of a restore", destination, kTemporaryPrefix)) << "that was killed";
    recordsInUse_.emplace();
    EXPECT_EQ(restore(request).errorCount, 0) << log();
  }
  EXPECT_EQ(FileStatus::ofPath(destination_)->mode, S_IFDIR | 0755);
  EXPECT_EQ(names(), (std::set<std::string>{"folder", "new"}));
  for (const std::string name : {"folder", "new"}) {
    EXPECT_EQ(names(name), std::set<std::string>{"file"});
    EXPECT_EQ(FileStatus::ofPath(at(name))->mode, S_IFDIR | 0750);
  }
}

TEST_F(RestoreJobTest, MixesNothingWithWhatAStoppedRestoreOfAnotherVersionHasLeft) {
  const Node last = file("last");
  const auto toNewName = [&](const Node& folder) {
    auto request = this->request(directory({{"folder", folder}}), {"/folder"});
    request.destinationParams["path"] = at("new");
    return request;
  };
  stopAt(last, toNewName(directory({{"file", file("new")}, {"last", last}})));
  EXPECT_EQ(restore(toNewName(directory({{"file", file("old")}, {"last", last}}))).errorCount, 0) << log();
  EXPECT_EQ(read(at("new/folder/file")), "old");
}

TEST_F(RestoreJobTest, PutsOneFileIntoADirectoryThatIsThere) {
  const Node root = directory({{"file", file("new")}});
  write("old", "old");
  EXPECT_EQ(restore(request(root, {"/file"})).errorCount, 0) << log();
  EXPECT_EQ(names(), (std::set<std::string>{"file", "old"}));
  EXPECT_EQ(read(at("file")), "new");

  auto sameName = request(root, {"/file"});
  write("in/file/old", "old");
  sameName.destinationParams["path"] = at("in/file");
  EXPECT_EQ(restore(sameName).errorCount, 0) << log();
  EXPECT_EQ(read(at("in/file")), "new");
}

TEST_F(RestoreJobTest, LooksAgainWhereSomethingCameMeanwhile) {
  const Node same = file("same"), other = file("other");
  beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
    if (path == *same.dataBlobLocs[0].relativePath) {  // what another restore would leave
      write("same", "same");
      const timespec times[] = {{}, {1'600'000'000, 123'456'000}};
      ::utimensat(AT_FDCWD, at("same").c_str(), times, 0);
    }
    if (path == *other.dataBlobLocs[0].relativePath) write("other", "older");
    return {};
  };
  EXPECT_EQ(restore(directory({{"same", same}, {"other", other}})).errorCount, 0) << log();
  EXPECT_THAT(log(), HasSubstr("Not overwriting " + at("same")));
  EXPECT_EQ(read(at("other")), "other");
}

TEST_F(RestoreJobTest, LeavesNoTemporaryNameWhenAnotherRestoreHasMadeTheSameLink) {
  write("file", "");
  const Descriptor directory(::open(destination_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  {
    TemporaryName temporary(directory.get());
    ASSERT_EQ(::linkat(directory.get(), "file", directory.get(), temporary.text(), 0), 0);
    EXPECT_TRUE(temporary.moveTo("file", 0));
  }
  EXPECT_EQ(names(), std::set<std::string>{"file"});
}

TEST_F(RestoreJobTest, ReadsNothingThatAFullDiskCannotHold) {
  std::filesystem::create_directories(destination_);
  if (!keepMountsToOurselves() || ::mount("none", destination_.c_str(), "tmpfs", 0, "size=1m") != 0)
    GTEST_SKIP() << "no right to mount";
  const Node unread = file(std::string(2'000'000, 'b'));
  const Node later = directory({{"large", unread}, {"small", file("small")}});
  std::unique_ptr<RestoreJob> restore;
  beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
    EXPECT_NE(path, *unread.dataBlobLocs[0].relativePath);
    const bool comesLater = path == *later.treeBlobLoc->relativePath;
    for (int i = 0; comesLater && restore->errors().empty() && i < 10'000; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return {};
  };
  restore = job(request(directory({{"first", file(std::string(2'000'000, 'a'))}, {"later", later}})));
  restore->run();
  EXPECT_EQ(last_.errorCount, 2) << log();
  EXPECT_EQ(read(at("later/small")), "small");
  EXPECT_EQ(::umount(destination_.c_str()), 0);
}

TEST_F(RestoreJobTest, KeepsWhatIsMountedInADirectoryThatItReplaces) {
  write("item/a disk/other", "other");
  const std::string disk = at("item/a disk");
  if (!keepMountsToOurselves() || ::mount("none", disk.c_str(), "tmpfs", 0, nullptr) != 0)
    GTEST_SKIP() << "no right to mount";
  write("item/a disk/file", "mounted");
  EXPECT_EQ(restore(directory({{"item", file("new")}})).errorCount, 1);
  EXPECT_THAT(log(), HasSubstr(disk + " is mounted in it"));
  EXPECT_EQ(read(disk + "/file"), "mounted");
  EXPECT_EQ(::umount(disk.c_str()), 0);
}

TEST_F(RestoreJobTest, LosesNothingWhereCaseDoesNotCount) {
  std::filesystem::create_directories(destination_);
  const std::string image = directory_ + "/image";
  std::ofstream(image).close();
  std::filesystem::resize_file(image, 16 << 20);
  if (!keepMountsToOurselves() || !succeeds({"mkfs.exfat", image}) ||
      !succeeds({"mount", "-t", "exfat-fuse", "-o", "loop", image, destination_}))
    GTEST_SKIP() << "no exFAT, or no right to mount disk images";
  const Node root = directory({{"Ä.txt", file("first")}, {"ä.txt", file("second")}, {"other", file("third")}});
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(restore(root).errorCount, 0) << log();
    EXPECT_EQ(names(), (std::set<std::string>{"Ä.txt", "ä (2).txt", "other"}));
    EXPECT_EQ(read(at("Ä.txt")) + read(at("ä (2).txt")), "firstsecond");
  }
  EXPECT_EQ(restore(request(root, {"/Ä.txt", "/ä.txt"})).errorCount, 0) << log();
  EXPECT_EQ(read(at("Ä.txt")) + read(at("ä (2).txt")), "firstsecond");
  EXPECT_EQ(::umount(destination_.c_str()), 0);
}

TEST_F(RestoreJobTest, FollowsNoLinkOfAnotherUserToItsDestination) {
  struct statvfs volume;
  ASSERT_EQ(::statvfs(directory_.c_str(), &volume), 0);
  if (::geteuid() == 0 && volume.f_flag & ST_NOSUID)
    GTEST_SKIP() << "a volume where root's links are followed by no one";
  write("system/file", "system's");
  ASSERT_EQ(::chmod(at("system").c_str(), 0700), 0);
  std::filesystem::create_directory_symlink("system", at("link"));
  Node node = directory({{"file", file("user's")}, {"new", file("user's")}}, 0777);
  node.mac_st_uid = 1234;
  const auto restoreTo = [&](const std::string& path, const std::string& selected) {
    auto to = request(node, {selected});
    to.destinationParams["path"] = at(path);
    return restore(to).errorCount;
  };
  EXPECT_EQ(restoreTo("link", "/new"), 0) << log();
  EXPECT_EQ(read(at("system/new")), "user's") << "through a link of one's own";
  std::filesystem::remove(at("system/new"));

  if (::geteuid() != 0) GTEST_SKIP() << "no right to give a link away";
  ASSERT_EQ(::lchown(at("link").c_str(), 1234, 1234), 0);
  for (const std::string path : {"link", "link/below", "link/../link/new"})
    for (const std::string selected : {"/", "/new"}) {
      EXPECT_EQ(restoreTo(path, selected), 1) << path;
      EXPECT_THAT(log(), HasSubstr(at("link") + " is a link to system"));
    }
  EXPECT_EQ(names("system"), std::set<std::string>{"file"});
  EXPECT_EQ(read(at("system/file")), "system's");
  EXPECT_EQ(FileStatus::ofPath(at("system"))->mode, S_IFDIR | 0700);
  EXPECT_EQ(FileStatus::ofPath(at("system"))->uid, 0);
}

TEST_F(RestoreJobTest, HoldsItsRecordFromTheStart) {
  auto waiting = job(request(directory({})));
  EXPECT_TRUE(recordsInUse_->containsAnyOf(1, "SET"));
  waiting->run();
  EXPECT_FALSE(recordsInUse_->containsAnyOf(1, "SET"));
}

TEST_F(RestoreJobTest, KeepsExistingAttributesUntilItHasTheSavedOnes) {
  write("directory/file", "");
  const std::string path = at("directory");
  ASSERT_EQ(::setxattr(path.c_str(), "user.old", "1", 1, 0), 0);
  Node node = directory({});
  node.xattrsBlobLocs = {blob(bytes("damaged"))};
  EXPECT_EQ(restore(directory({{"directory", node}})).errorCount, 1);
  EXPECT_EQ(XattrSet::fromPath(path)->count(), 1);
  node.xattrsBlobLocs.clear();
  EXPECT_EQ(restore(directory({{"directory", node}})).errorCount, 0);
  EXPECT_EQ(XattrSet::fromPath(path)->count(), 0);
}

TEST_F(RestoreJobTest, RefusesNamesThatLeadElsewhere) {
  std::map<std::string, Node> children;
  for (const std::string& name :
       {std::string(), std::string("."), std::string("../outside"), std::string("a/b"), std::string("a\0b", 3)})
    children[name] = file("bad");
  children[".."] = directory({{"outside", file("bad")}});
  children["good"] = file("good");
  EXPECT_EQ(restore(directory(children)).errorCount, 6) << log();
  EXPECT_EQ(names(), std::set<std::string>{"good"});
  EXPECT_EQ(names(".."), std::set<std::string>{"to"});
}

TEST_F(RestoreJobTest, ADirectoryThatContainsItselfIsRestoredOnce) {
  const auto keys =
      std::make_shared<const KeySet>(KeySet::withRandomKeys(KeySet::deriveEncryptionKeyWithRandomSalt("p")));
  files_["/SET/encryptedkeyset.dat"] = keys->encryptedRepresentation().value();
  auto request = this->request(storeCyclicTree("/SET/tree", *Encryptor::create(keys).value(), files_));
  request.encryptionPassword = "p";
  EXPECT_EQ(restore(std::move(request)).errorCount, 1);
  EXPECT_THAT(log(), HasSubstr("again: the directory contains itself"));
  EXPECT_EQ(names(), std::set<std::string>());
}

TEST_F(RestoreJobTest, AFailureOrAStopLeavesTheOldFileAndTheNextTryGoesOn) {
  Node damaged = file("first half, ");
  damaged.dataBlobLocs.push_back(blob(bytes("second half")));
  damaged.itemSize += 11;
  damaged.mac_st_nlink = 2;
  const std::string half = *damaged.dataBlobLocs.back().relativePath;
  const Node root = directory({{"file", damaged}, {"name", damaged}, {"other", file("other")}});
  write("file", "old");

  beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
    if (path.ends_with(half)) return fail("Memory", -1, "damaged");
    return {};
  };
  const auto failed = restore(root);
  EXPECT_EQ(failed.errorCount, 2);
  EXPECT_EQ(failed.message, "Activity ended");
  EXPECT_EQ(storedErrors_, (std::vector<std::string>{"damaged", "damaged"}));
  EXPECT_THAT(log(), HasSubstr("Error: " + at("file") + ": damaged"));
  EXPECT_EQ(read(at("file")), "old");
  EXPECT_EQ(names(), (std::set<std::string>{"file", "other"}));

  std::unique_ptr<RestoreJob> stopped;
  beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
    if (path.ends_with(half)) stopped->requestStop("enough");
    return {};
  };
  stopped = job(request(root));
  stopped->run();
  EXPECT_TRUE(last_.aborted);
  EXPECT_EQ(last_.abortReason, "enough");
  EXPECT_EQ(last_.errorCount, 0) << log();
  EXPECT_THAT(log(), HasSubstr("Abort requested"));
  EXPECT_EQ(read(at("file")), "old");

  beforeRead_ = {};
  std::filesystem::remove(at("file"));
  EXPECT_EQ(restore(root).errorCount, 0);
  EXPECT_EQ(read(at("file")), "first half, second half");
}

TEST_F(RestoreJobTest, LinksToWhatAnEarlierTryHasRestored) {
  Node node = file("linked");
  node.mac_st_nlink = 2;
  const Node inner = directory({{"name", node}});
  const Node root = directory({{"directory", inner}, {"file", node}});
  restore(root);
  beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
    if (path == *inner.treeBlobLoc->relativePath) std::this_thread::sleep_for(std::chrono::milliseconds(200));
    return {};
  };
  for (const std::string name : {"directory/name", "file"}) {  // restored last, and first
    std::filesystem::remove(at(name));
    restore(root);
    EXPECT_EQ(FileStatus::ofPath(at("file"))->nlink, 2) << name;
  }

  if (::geteuid() != 0) return;
  std::filesystem::remove(at("directory/name"));
  ASSERT_EQ(::chown(at("file").c_str(), 1234, 1234), 0);  // another user may have written anything into it
  EXPECT_EQ(restore(root).countOfFiles, 2);
  EXPECT_EQ(FileStatus::ofPath(at("directory/name"))->uid, 0);
}

TEST_F(RestoreJobTest, ClonesOnlyWhatNobodyElseCouldChange) {
  const TestBtrfs disk;
  if (!disk.isPossible) GTEST_SKIP() << TestBtrfs::kImpossible;
  const std::string content(100'000, 'x'), changed = disk.mountPoint + "/to/file";
  const Node node = file(content);
  Node users = node;
  users.mac_st_uid = 1234;
  const Node later = directory({{"file", node}, {"user's", users}});
  beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
    if (path != *later.treeBlobLoc->relativePath) return {};
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    std::fstream(changed) << "y";
    const timespec times[] = {{}, {node.modificationTime.seconds, node.modificationTime.nanoseconds}};
    ::utimensat(AT_FDCWD, changed.c_str(), times, 0);
    return {};
  };
  auto toDisk = request(directory({{"file", node}, {"user's", users}, {"later", later}}));
  toDisk.destinationParams["path"] = disk.mountPoint + "/to";
  EXPECT_EQ(restore(toDisk).countOfBytes, 3 * content.size()) << "all but the user's second one";
  EXPECT_EQ(read(disk.mountPoint + "/to/later/file"), content);
  EXPECT_EQ(read(disk.mountPoint + "/to/later/user's"), content);
}

TEST_F(RestoreJobTest, OpensWhatWasOnAShareToItsOwnerOnly) {
  auto fromShare = request(directory({{"file", file("private", 0640)}}, 0));
  fromShare.backupRecord.localPath = "//nas/home";
  EXPECT_EQ(restore(fromShare).errorCount, 0) << log();
  EXPECT_EQ(FileStatus::ofPath(at(""))->mode, S_IFDIR | 0700);
  EXPECT_EQ(FileStatus::ofPath(at("file"))->mode, S_IFREG | 0740);
}

TEST_F(RestoreJobTest, LinksImmutableFilesAndClonesWhereItCan) {
  const std::string content(100'000, 'x');
  Node immutable = file("immutable");
  immutable.mac_st_nlink = 2;
  immutable.mac_st_flags = FileStatus::kImmutable;
  Node copy = file(content);
  const Node inner = directory({{"immutable", immutable}, {"copy", copy}});
  beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
    if (path == *inner.treeBlobLoc->relativePath) std::this_thread::sleep_for(std::chrono::milliseconds(200));
    return {};
  };
  const auto activity = restore(directory({{"directory", inner}, {"immutable", immutable}, {"copy", copy}}));
  EXPECT_EQ(activity.errorCount, 0) << log();
  for (const std::string name : {"immutable", "directory/immutable"}) {
    EXPECT_EQ(read(at(name)), "immutable");
    EXPECT_EQ(FileStatus::ofPath(at(name))->nlink, 2);
    EXPECT_EQ(FileStatus::ofPath(at(name))->flags, ::geteuid() == 0 ? FileStatus::kImmutable : 0u);
  }
  const Descriptor linked(::open(at("immutable").c_str(), O_RDONLY));
  int flags = 0;
  ::ioctl(linked.get(), FS_IOC_SETFLAGS, &flags);
  EXPECT_EQ(read(at("copy")), content);
  EXPECT_EQ(read(at("directory/copy")), content);
  const Descriptor file(::open(at("copy").c_str(), O_RDWR));
  const bool canClone = ::ioctl(file.get(), FICLONE, file.get()) == 0 || errno == EINVAL;
  EXPECT_EQ(activity.countOfBytes, 9 + (canClone ? 1 : 2) * content.size());
}

TEST_F(RestoreJobTest, FindsTheSelectionBeforeItWrites) {
  const Node root = directory({{"a", directory({{"x", file("x")}, {"y", file("y")}})}, {"b", file("b")}});
  EXPECT_EQ(restore(request(root, {"/a/x", "/a/no/z"})).errorCount, 1);
  EXPECT_THAT(log(), HasSubstr("Error: no not found in the snapshot"));
  EXPECT_FALSE(std::filesystem::exists(destination_));

  EXPECT_EQ(restore(request(root, {"/a/x"})).errorCount, 0) << log();
  EXPECT_EQ(read(destination_), "x");

  const Node fromMac = directory({{"Mu\u0308ller", file("decomposed")}});
  EXPECT_EQ(restore(request(fromMac, {"/M\u00fcller"})).errorCount, 1);
  EXPECT_THAT(log(), HasSubstr("copy its name from here: Mu\u0308ller"));
  std::filesystem::remove(destination_);

  auto original = request(root, {"/a/y", "/b"});
  original.destinationParams["restoreOption"] = "original";
  EXPECT_EQ(restore(original).totalFiles, 2);
  EXPECT_EQ(read(at("a/y")) + read(at("b")), "yb");
}

TEST_F(RestoreJobTest, SaysWhyItCannotMakeItsDestination) {
  const Node root = directory({{"a", directory({{"x", file("x")}})}, {"b", file("b")}});
  auto below = request(root);
  below.destinationParams["path"] = "/sys/new/folder";  // where nobody can make a directory
  auto original = request(root, {"/a/x", "/b"});
  original.destinationParams = {{"path", "/sys"}, {"restoreOption", "original"}};
  for (const auto& [request, directory] : {std::pair(below, "/sys/new"), std::pair(original, "/sys/a")}) {
    EXPECT_EQ(restore(request).errorCount, 1);
    EXPECT_THAT(log(), HasSubstr(fmt::format("failed to make directory {}: ", directory)));
  }
}

TEST_F(RestoreJobTest, DoesWithoutTheConfigurationOfTheSet) {
  const Node root = directory({{"file", file("new")}});
  files_["/SET/backupconfig.json"].resize(10);
  EXPECT_EQ(restore(root).countOfFiles, 1) << log();
  std::filesystem::remove(at("file"));
  files_.erase("/SET/backupconfig.json");
  EXPECT_EQ(restore(root).countOfFiles, 1) << log();
  std::filesystem::remove(at("file"));
  files_["/SET/backupconfig.json"] = bytes(json::write(BackupConfig{.isEncrypted = true}.toJSON()));  // the set isn't
  EXPECT_EQ(restore(root).countOfFiles, 1) << log();
}

TEST_F(RestoreJobTest, RefusesAShareThatIsNotMounted) {
  auto toShare = request(directory({}));
  toShare.destinationParams["path"] = "//no.such.server/share/folder";
  EXPECT_EQ(restore(toShare).errorCount, 1);
  EXPECT_FALSE(std::filesystem::exists("/no.such.server"));
}

TEST_F(RestoreJobTest, RestoresMoreSelectedFilesThanCanBeOpen) {
  std::map<std::string, Node> files;
  std::vector<std::string> selected;
  for (int i = 0; i < 200; ++i) {
    files[std::to_string(i)] = file("");
    selected.push_back("/" + std::to_string(i));
  }
  rlimit usual;
  ::getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit few{100, usual.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &few);
  const Node root = directory(files);
  std::atomic<int> reads = 0;
  beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
    reads += path == *root.treeBlobLoc->relativePath;
    return {};
  };
  EXPECT_EQ(restore(request(root, selected)).countOfFiles, 200) << log();
  EXPECT_EQ(reads, 1) << "for all of them";
  ::setrlimit(RLIMIT_NOFILE, &usual);
}

// The time and memory that each file takes must not grow with the number of files.
TEST_F(RestoreJobTest, RestoresManySmallFilesInLittleTimeAndMemory) {
  constexpr int kDirectories = 10, kFiles = 1000;
  const Node small = file("small");
  std::map<std::string, Node> directories;
  for (int i = 0; i < kDirectories; ++i) {
    std::map<std::string, Node> files;
    for (int j = 0; j < kFiles; ++j) files[std::to_string(j)] = small;
    directories[std::to_string(i)] = directory(std::move(files));
  }
  rusage before, after;
  ::getrusage(RUSAGE_SELF, &before);
  const Date start = now();
  EXPECT_EQ(restore(directory(std::move(directories))).countOfFiles, kDirectories * kFiles);
  ::getrusage(RUSAGE_SELF, &after);
  EXPECT_LT(now() - start, std::chrono::seconds(60));
  EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 100'000) << "KB";
}

// An archive whose objects can be read once they have been requested.
struct Archive final : ArchiveRetriever {
  using ArchiveRetriever::ArchiveRetriever;
  bool request(const BlobLoc& blobLoc, OpDelegate*) override {
    const std::lock_guard lock(mutex);
    return requested.insert(blobLoc.blobIdentifier).second;
  }
  Result<ByteView> read(const BlobLoc& blobLoc, BufferSet& buffers, DataTransferDelegate* dtd,
                        OpDelegate* opDelegate) override {
    const std::unique_lock lock(mutex);
    if (!requested.contains(blobLoc.blobIdentifier)) return fail("Archive", code::kArchived, "archived");
    return ArchiveRetriever::read(blobLoc, buffers, dtd, opDelegate);
  }
  std::mutex mutex;
  std::set<std::string> requested;
};

TEST_F(RestoreJobTest, RequestsArchivedObjectsWhenItMeetsOne) {
  services_.makeArchiveRetriever = [](const ArchivedBackupSet& set) { return std::make_unique<Archive>(set.reader); };
  const auto activity = restore(directory({{"a", file("a")}, {"d", directory({{"b", file("b")}})}}));
  EXPECT_EQ(activity.errorCount, 0) << log();
  EXPECT_FALSE(activity.aborted);
  EXPECT_THAT(log(), HasSubstr("Finished requesting Glacier objects."));
  EXPECT_THAT(log(), testing::Not(HasSubstr("Abort requested")));
  EXPECT_EQ(read(at("a")) + read(at("d/b")), "ab");
}

}  // namespace
}  // namespace kiv
