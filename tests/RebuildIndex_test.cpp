/*
 * Checks that a lost index can be built again from the backup set alone. One test backs up,
 * deletes the index, loads it from the set and backs up again, expecting the stored objects to be
 * the same as before. The other loads sets written by a Python script into new indexes. Both go
 * through the same loading step, which opens the set, fills the index and then compares it with
 * the files on disk.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "TestBackupSet.h"
#include "backupset/index/Removal.h"
#include "backupset/loader/BackupSetDBLoader.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

// Both tests work in this directory and remove it at their end.
const std::string kRoot = kTestRoot.directory + "/rebuild";

void writeFile(const fs::path& path, size_t length, char character) {
  std::ofstream(path) << std::string(length, character);
}

void makeObjectsOfEachKind(const fs::path& source) {
  fs::create_directories(source / "directory/empty");
  writeFile(source / "directory/nothing", 0, 'a');
  writeFile(source / "directory/small", 100, 'b');
  writeFile(source / "large", 256'001, 'c');
  writeFile(source / "standalone", 20'000'001, 'd');
  fs::create_symlink("no such file", source / "link");
}

// Packs and standalone objects, with their lengths.
std::map<std::string, uint64_t> objects(const fs::path& set) {
  // Other files of the set are left out, so whatever else a second backup writes doesn't disturb
  // the comparison. The match is on the full path, so the set's own path must not contain either
  // word with its slash.
  std::map<std::string, uint64_t> lengths;
  for (const auto& entry : fs::recursive_directory_iterator(set))
    if (entry.is_regular_file() &&
        (entry.path().string().contains("packs/") || entry.path().string().contains("objects/")))
      lengths[entry.path()] = entry.file_size();
  return lengths;
}

// Loads the set in the location's folder, and expects the index to know for each object what needs it.
void rebuild(const std::string& location, const std::string& indexDirectory, int64_t dbId,
             const std::string& password = {}) {
  const StorageLocationFS slfs({std::make_unique<LocalItemFS>(), location, false, false}, Provider::ofType("folder"),
                               dbId);
  const std::string plan(TestBackupSet::kPlanUUID);
  std::unique_ptr<Decryptor> decryptor;
  if (!password.empty()) {
    const auto cryptor = LocalKeyCryptor::open(kTestRoot.directory).value();
    auto keySet = openPlanKeySet(slfs, plan, {}, SecretStore(cryptor, kTestRoot.directory), nullptr, password).value();
    decryptor = Decryptor::create(std::make_shared<const KeySet>(std::move(keySet))).value();
  }
  const BackupRecordReader records(slfs, plan, decryptor.get());
  BlobLocReader blobs(slfs, plan, decryptor.get());
  const auto index = BackupSetDB::open(indexDirectory, "folder").value();
  BackupSetDBLoader loader(slfs, plan, *index, records, blobs);
  const auto loaded = loader.loadWithDelegate(nullptr, nullptr);
  ASSERT_TRUE(loaded) << loaded.error().description();
  EXPECT_EQ(loader.countOfLoadedBackupRecords(), 1U);
  EXPECT_EQ(loader.unknownUnpackedBlobs().count, 0U);

  // Has to come before the two checks below: once blobs that nothing needs are gone from the
  // index, no pack or object may be left without a use, even counting those of unknown use.
  ASSERT_TRUE(index->deleteUnreferencedPackedBlobs());
  EXPECT_TRUE(index->unreferencedPackFilesWithIncludeUnknown(true).value().empty());
  EXPECT_TRUE(index->unreferencedUnpackedBlobsWithIncludeUnknown(true).value().empty());
  uint64_t bytes = 0;
  // The sum of the file sizes must match the index's total, so an object that the index misses or
  // counts twice shows up here.
  for (const auto& [path, length] : objects(location + "/" + plan)) bytes += length;
  EXPECT_EQ(index->totalStoredBytes().value(), bytes);
}

TEST(RebuildIndex, NothingIsStoredTwiceAfterwards) {
  const std::string source = kRoot + "/source";
  makeObjectsOfEachKind(source);
  for (const std::string password : {"", "secret"}) {
    const std::string directory = kRoot + "/set" + password;
    TestBackupSet set(directory, password);
    ASSERT_TRUE(set.backUp(source, set.itemFS()));
    // Taken before the index is deleted. The equal map at the end means that the second backup
    // added no pack or object, removed none and changed no length.
    const auto before = objects(set.path());
    ASSERT_TRUE(BackupSetDB::deleteFiles(directory + "/index"));
    // The id is 1 without a password and 7 with "secret", so the two sets don't share one.
    rebuild(directory + "/location", directory + "/index", password.size() + 1, password);
    ASSERT_TRUE(set.backUp(source, set.itemFS()));
    EXPECT_EQ(objects(set.path()), before);
  }
  fs::remove_all(kRoot);
}

// Sets made by a writer that shares no code with ours.
TEST(RebuildIndex, LoadsWhatOthersWrote) {
  const std::string source = kRoot + "/source", script = fs::path(__FILE__).parent_path() / "backupset.py";
  makeObjectsOfEachKind(source);
  int64_t dbId = 1000;
  // Three sets of options with two passwords make six sets. An empty option only leaves extra
  // spaces in the command, which the shell ignores.
  for (const std::string options : {"", "--standalone --compression 1", "--tree-version 1 --compression 0"}) {
    for (const std::string password : {"", "secret"}) {
      SCOPED_TRACE(options + password);
      // The number is both the folder's name and the id, from 1001 to 1006.
      const std::string location = fmt::format("{}/{}", kRoot, ++dbId);
      fs::create_directories(location);
      ASSERT_EQ(std::system(fmt::format("/usr/bin/python3 '{}' write {} {} {}/{} {}", script, options,
                                        password.empty() ? "" : "--password " + password, location,
                                        TestBackupSet::kPlanUUID, source)
                                .c_str()),
                0);
      // The index lies beside the set's location, not in it, and starts out empty.
      rebuild(location, location + "-index", dbId, password);
    }
  }
  fs::remove_all(kRoot);
}

}  // namespace
}  // namespace kiv
