/*
 * Reads backup sets that a Python script has written from a small source tree, and compares what
 * comes back with the files on disk. The test makes the source once, has the script write a set
 * for eight variants of its options, and reads each set twice, as a plain folder and as an object
 * store. From the latest complete record a walk goes down the trees, checking modes, times,
 * attributes and contents against the live source. So the source must not change between the
 * writing of a set and its comparison.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <filesystem>
#include <fstream>

#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/BlobLocReader.h"
#include "backupset/read/PlanKeySet.h"
#include "core/base/TestRoot.h"
#include "core/io/Files.h"
#include "platform/XattrSet.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kPlan = "01234567-89AB-CDEF-0123-456789ABCDEF";

// The letter changes after 1,000 bytes and goes from a to w, so the text repeats after 23,000:
// byte 0 is 'a', byte 1,000 is 'b', byte 23,000 is 'a' again.
void writeText(const fs::path& path, size_t length) {
  std::string text(length, '\0');
  for (size_t i = 0; i < length; ++i) text[i] = static_cast<char>('a' + i / 1000 % 23);
  std::ofstream(path) << text;
}

void makeSource(const fs::path& source) {
  fs::create_directories(source / "directory/empty");
  writeText(source / "directory/nothing", 0);
  writeText(source / "directory/ä", 1);
  writeText(source / "small", 256'000);
  writeText(source / "large", 256'001);
  fs::create_symlink("no such file", source / "link");
  ::setxattr((source / "small").c_str(), "user.test", "value", 5, 0);  // where the file system can
}

class Comparison {
 public:
  Comparison(const StorageLocationFS& slfs, const Decryptor* decryptor)
      : reader_(slfs, std::string(kPlan), decryptor) {}

  // Calls itself for the children of a tree. A failed ASSERT leaves only the current call, and the
  // walk goes on with the next child.
  void compare(const Node& node, const fs::path& path) {
    SCOPED_TRACE(path);
    struct stat status;
    ASSERT_EQ(::lstat(path.c_str(), &status), 0);
    EXPECT_EQ(node.mac_st_mode, status.st_mode);
    EXPECT_EQ(node.modificationTime.nanoseconds, status.st_mtim.tv_nsec);
    const auto attributes = XattrSet::fromPath(path).value();
    // An empty list gives an empty string, which is what an item without attributes must come to.
    EXPECT_EQ(contents(node.xattrsBlobLocs), attributes.count() ? textOf(attributes.toData()) : "");
    ++compared;

    if (node.isTree()) {
      const auto tree = reader_.treeWithBlobLoc(*node.treeBlobLoc, buffers_, nullptr);
      ASSERT_TRUE(tree) << tree.error().description();
      std::vector<std::string> names;
      for (const auto& child : tree->children()) names.push_back(child.name);
      // The loop below visits only what the tree names, so a file that the set lacks would go
      // unnoticed without this check.
      EXPECT_THAT(contentsOfDirectory(path).value(), testing::UnorderedElementsAreArray(names));
      for (const auto& child : tree->children()) compare(*child.node, path / child.name);
      return;
    }
    // A link is compared by its target, since opening this one would fail for want of a file. File
    // texts are compared inside EXPECT_TRUE so that a mismatch doesn't print them.
    if (S_ISLNK(status.st_mode))
      EXPECT_EQ(contents(node.dataBlobLocs), fs::read_symlink(path).string());
    else
      EXPECT_TRUE(contents(node.dataBlobLocs) == textOf(contentsOfFile(path).value()));
  }

  int compared = 0;

 private:
  // Joins the blobs in the order of the list. One that can't be read fails the test and is left
  // out of the text.
  std::string contents(const std::vector<BlobLoc>& blobLocs) {
    std::string text;
    for (const auto& blobLoc : blobLocs) {
      const auto blob = reader_.readBlob(blobLoc, buffers_, nullptr, nullptr);
      EXPECT_TRUE(blob) << blob.error().description();
      if (blob) text += textOf(*blob);
    }
    return text;
  }

  BlobLocReader reader_;
  BufferSet buffers_{"test"};
};

// Sets made by a writer that shares no code with ours.
TEST(ReadBackupSet, GivesBackEveryByte) {
  const fs::path source = fs::path(kTestRoot.directory) / "source";
  makeSource(source);
  const std::string python = "/usr/bin/python3 '" + (fs::path(__FILE__).parent_path() / "backupset.py").string() + "'";
  for (int variant = 0; variant < 8; ++variant) {
    const std::string password = variant & 1 ? "pässword" : "";
    const std::string location = fmt::format("{}/{}", kTestRoot.directory, variant);
    // Variant 5 gives tree version 3, compression 2, a password and, as 5 ^ 2 is odd, standalone
    // objects. Over the eight variants, the four pairings of password and standalone come up
    // twice.
    const std::string options = fmt::format("--tree-version {} --compression {}{}{}", variant / 2 + 1, variant % 3,
                                            (variant ^ variant / 2) & 1 ? " --standalone" : "",
                                            password.empty() ? "" : " --password " + password);
    SCOPED_TRACE(options);
    if (variant == 7) writeText(source / "in pieces", 40'000'100);  // takes its time
    fs::create_directory(location);
    ASSERT_EQ(
        std::system(fmt::format("{} write {} {}/{} {}", python, options, location, kPlan, source.string()).c_str()), 0);

    for (const bool asObjectStore : {false, true}) {
      OpenedItemFS opened{std::make_unique<LocalItemFS>(), location, false, asObjectStore};
      // The ids run from 0 to 15, so no two readings share one.
      const StorageLocationFS slfs(std::move(opened), Provider::ofType(asObjectStore ? "s3" : "folder"),
                                   variant * 2 + asObjectStore);
      // Stays null for a set without a password. The readers below get a plain pointer to it, so
      // it is declared before them.
      std::unique_ptr<Decryptor> decryptor;
      if (!password.empty()) {
        const auto cryptor = LocalKeyCryptor::open(kTestRoot.directory).value();
        const SecretStore secrets(cryptor, kTestRoot.directory);
        auto keySet = openPlanKeySet(slfs, std::string(kPlan), {}, secrets, nullptr, password);
        ASSERT_TRUE(keySet);
        decryptor = Decryptor::create(std::make_shared<const KeySet>(*std::move(keySet))).value();
      }
      const BackupRecordReader records(slfs, std::string(kPlan), decryptor.get());
      const auto folders = records.backupFolderUUIDs(nullptr).value();
      ASSERT_EQ(folders.size(), 1U);
      const auto record = records.latestCompleteBackupRecordForBackupFolderUUID(folders[0], nullptr);
      ASSERT_TRUE(record) << record.error().description();
      Comparison comparison(slfs, decryptor.get());
      comparison.compare(*record->node, source);
      // The source itself, two directories, four files and a link make 8; the last variant adds a
      // file.
      EXPECT_EQ(comparison.compared, variant == 7 ? 9 : 8);
    }
    fs::remove_all(location);
  }
}

}  // namespace
}  // namespace kiv
