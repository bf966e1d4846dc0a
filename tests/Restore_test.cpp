/*
 * Restores backup sets that a Python script has written, and has the same script compare the
 * result with the set. The fixture makes a source with awkward names, links, attributes and
 * permissions, and turns the latest record of a set into a restore request. A job runs the request
 * against a test host, whose last activity must show no errors, and the script must then print
 * nothing. One test restores into a new folder and again over the result; the other restores
 * across a mount, where hard links fail.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/xattr.h>

#include <filesystem>
#include <fstream>

#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/PlanKeySet.h"
#include "core/base/TestRoot.h"
#include "kivagent/activity/TestJobHost.h"
#include "kivagent/restore/RestoreJob.h"
#include "kivagent/source/TestBtrfs.h"
#include "platform/FileACL.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

// Restores a set that a program without any of our code has written; the same program compares the result.
class RestoreSet : public testing::Test, private StorageLocationStore {
 protected:
  // The opener is registered under the provider type that request() puts in its location, and
  // takes the location's path as the prefix for the files.
  RestoreSet() {
    registry_.add("folder", [](ItemFSRequest& request) -> Result<OpenedItemFS> {
      return OpenedItemFS{
          .itemFS = std::make_unique<LocalItemFS>(), .pathPrefix = *request.location.path, .cachesPacksLocally = false};
    });
    fs::create_directories(root_ + "/location");
  }
  ~RestoreSet() override { fs::remove_all(root_); }

  void makeSource() {
    fs::create_directories(source_ + "/directory/empty");
    const auto write = [&](const std::string& name, size_t length) {
      std::string text(length, '\0');
      // The remainder is multiplied by the count of whole thousands and cut to a byte: the first
      // 1,000 bytes are 0, byte 1,005 is 1 * 1 = 1 and byte 2,010 is 2 * 2 = 4.
      for (size_t i = 0; i < length; ++i) text[i] = static_cast<char>(i % 251 * (i / 1000));
      std::ofstream(source_ + "/" + name) << text;
    };
    write("nothing", 0);
    // Linux file systems commonly allow names of 255 bytes at most, so nothing can be added to
    // this one, not even for a temporary file.
    write("directory/" + std::string(255, 'x'), 10);
    // Lengths from 0 to 9,900. The files up to "10" hold only zero bytes.
    for (int i = 0; i < 100; ++i) write(fmt::format("directory/{}", i), static_cast<size_t>(i) * 100);
    write("large", 20'000'000);
    fs::create_hard_link(source_ + "/large", source_ + "/directory/other name");
    fs::create_symlink("nothing", source_ + "/link");
    ::setxattr((source_ + "/nothing").c_str(), "user.test", "value", 5, 0);
    // Set after the files were made, as new files in the directory would inherit the default
    // entries.
    ASSERT_TRUE(
        FileACL::writeACLText("user::rwx\nuser:4321:r-x\ngroup::r-x\nmask::r-x\nother::---\ndefault:user::rwx\n"
                              "default:user:4321:rwx\ndefault:group::r-x\ndefault:mask::rwx\ndefault:other::---\n",
                              source_ + "/directory"));
    // Only root can give files away. The owner is set before the mode because Linux clears the
    // set-user-ID and set-group-ID bits of an executable when its owner changes.
    if (::geteuid() == 0) {
      ::chown((source_ + "/nothing").c_str(), 4321, 4322);
      ::chmod((source_ + "/nothing").c_str(), 06755);
    }
  }

  // Gives back what the script prints, errors included, and fails the test if it doesn't end with
  // 0. The output is read to its end before pclose, which would otherwise close the pipe on a
  // script that is still writing.
  static std::string python(const std::string& arguments) {
    const auto script = fs::path(__FILE__).parent_path() / "backupset.py";
    FILE* pipe = ::popen(fmt::format("/usr/bin/python3 '{}' {} 2>&1", script.string(), arguments).c_str(), "r");
    std::string words;
    // An int, because a char couldn't tell the byte 0xff from EOF.
    for (int c; (c = std::fgetc(pipe)) != EOF;) words += static_cast<char>(c);
    EXPECT_EQ(::pclose(pipe), 0) << words;
    return words;
  }

  // Reads the latest complete record of the set's first folder, and asks for all of it. The
  // decryptor serves only to read that record; the request carries the password instead. The set
  // must have been written before the call.
  Result<RestoreRequest> request(const std::optional<std::string>& password) {
    StorageLocation location{.dbId = 1, .name = "folder", .providerType = "folder", .path = root_ + "/location"};
    const StorageLocationFS slfs = TRY(StorageLocationFS::open(location, storage_, nullptr));
    std::unique_ptr<Decryptor> decryptor;
    if (password)
      std::tie(std::ignore, decryptor) = TRY(cryptorsFor(openPlanKeySet(slfs, uuid_, {}, secrets_, nullptr, password)));
    const BackupRecordReader reader(slfs, uuid_, decryptor.get());
    const auto folders = TRY(reader.backupFolderUUIDs(nullptr));
    BackupRecord record = TRY(reader.latestCompleteBackupRecordForBackupFolderUUID(folders.at(0), nullptr));
    return RestoreRequest{.activity = {.createdDate = now(), .uuid = "restore", .backupSetUUID = uuid_},
                          .storageLocation = location,
                          .backupRecord = std::move(record),
                          .encryptionPassword = password,
                          .selectedRelativePaths = {"/"},
                          .destinationParams = {{"path", root_ + "/restored"}},
                          .requestor = {::geteuid(), ::getegid()}};
  }

  // The fixture is the store that storage_ needs; it keeps nothing and hands the location back
  // unchanged.
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override { return location; }

  const TestBtrfs disk_;  // before there are threads
  const std::string root_ = kTestRoot.directory + "/restoreset", uuid_ = "01234567-89AB-CDEF-0123-456789ABCDEF";
  const std::string set_ = root_ + "/location/" + uuid_, source_ = root_ + "/source";
  // The order matters: storage_ is built from the registry and the secrets, and these from the
  // cryptor.
  ItemFSRegistry registry_;
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  const StorageServices storage_{registry_, secrets_, *this};
  RecordsInUse recordsInUse_;
  TestJobHost host_;
};

TEST_F(RestoreSet, GivesBackWhatWasBackedUp) {
  makeSource();
  for (const std::optional<std::string>& password :
       {std::optional<std::string>(), std::optional<std::string>("secret")}) {
    const std::string option = password ? " --password " + *password : "";
    // The set and the result of the round before must go, so that the round with a password starts
    // with an empty destination too.
    fs::remove_all(set_);
    fs::remove_all(root_ + "/restored");
    python(fmt::format("write {} {}{}", set_, source_, option));
    for (const bool again : {false, true}) {  // the second time over the first
      // Made anew for each run, as the job takes the request over.
      auto request = this->request(password);
      ASSERT_TRUE(request) << request.error().description();
      request->overwriteExistingFiles = again;
      RestoreJob(*std::move(request), {storage_, recordsInUse_}, host_).run();
      EXPECT_EQ(host_.last.errorCount, 0);
      EXPECT_EQ(python(fmt::format("compare {} {}/restored{}", set_, root_, option)), "");
    }
    // The two names must be one file again, not two equal copies.
    EXPECT_TRUE(fs::equivalent(root_ + "/restored/large", root_ + "/restored/directory/other name"));
  }
}

// With a mount in the destination, which hard links can't cross. On btrfs, copies share their data.
TEST_F(RestoreSet, GivesBackWhatWasBackedUpWithoutHardLinks) {
  if (!disk_.isPossible) GTEST_SKIP() << TestBtrfs::kImpossible;
  makeSource();
  python(fmt::format("write {} {}", set_, source_));
  const std::string restored = disk_.mountPoint + "/restored", mounted = disk_.mountPoint + "/mounted";
  fs::create_directories(restored + "/directory");
  fs::create_directory(mounted);
  // Both directories are on the same file system, but Linux refuses hard links between two mounts
  // even then.
  ASSERT_EQ(::mount(mounted.c_str(), (restored + "/directory").c_str(), nullptr, MS_BIND, nullptr), 0);
  auto request = this->request({});
  ASSERT_TRUE(request) << request.error().description();
  request->destinationParams["path"] = restored;
  request->backupRecord.localPath = restored;  // so that the directories that are there get back what they had
  request->overwriteExistingFiles = true;
  RestoreJob(*std::move(request), {storage_, recordsInUse_}, host_).run();
  EXPECT_EQ(host_.last.errorCount, 0);
  EXPECT_EQ(python(fmt::format("compare {} {}", set_, restored)), "");
  // Two files here, though the source had one. This and the comparison come before the unmounting,
  // after which the path would show the empty directory below the mount.
  EXPECT_FALSE(fs::equivalent(restored + "/large", restored + "/directory/other name"));
  ::umount2((restored + "/directory").c_str(), MNT_DETACH);
}

}  // namespace
}  // namespace kiv
