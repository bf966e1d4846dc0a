/*
 * Tests how version-6.0 snapshots are read, converted and thinned. The tests with the fixture let
 * a script write a set, load its files into fs_ and read them from there; the others make their
 * objects in code. The fixture's read passes on whatever decryptor_ holds, so an encrypted set
 * needs earlierSets first, then encrypt, then read.
 */
#include "backupset/earlier/SnapshotList.h"

#include "backupset/earlier/TestEarlierSet.h"

namespace kiv {
namespace {

class SnapshotLists : public TestEarlierSet {
 protected:
  Result<SnapshotList> read(size_t limit = 0) const {
    return SnapshotList::read(slfs_, uuid_, decryptor_.get(), limit, nullptr);
  }
  // Takes the key set from fs_, so earlierSets must have run with the same password, p.
  void encrypt() {
    const auto keySet = KeySet::openWithPassword(fs_->files.at(at("encryptedkeyset.dat")), "p").value();
    decryptor_ = Decryptor::create(std::make_shared<const KeySet>(keySet)).value();
  }
  std::unique_ptr<Decryptor> decryptor_;
};

TEST_F(SnapshotLists, ReadsNewestFirstAndPastDamage) {
  for (const char* options : {"", "--password p"}) {
    // earlierSets loads everything found at the location, so files from the round before would
    // turn up again.
    std::filesystem::remove_all(location_);
    const std::string common = fmt::format("'{}' '{}/directory' --share //host/share {} ", source_, source_, options);
    // The two dates are a second apart but fall into different groups, 00169/9999999 and
    // 00170/0000000, so reading has to go through both directories in the right order.
    earlierSets("kiv60", common + "--date 1699999999 --archived --imported B");
    const Json made = earlierSets("kiv60", common + "--date 1700000000 --failed /x denied --damaged");
    if (*options) {
      // The missing password must come out as the error of the whole, not as two damaged files.
      EXPECT_EQ(read().error().description(), "no encryption password given");
      encrypt();
    }

    const auto list = read().value();
    ASSERT_EQ(list.reverseChronoSnapshots().size(), 2);
    const Snapshot& newest = *list.newestSnapshot();
    EXPECT_EQ(newest.relativePath, json::text(made, "relativePath"));
    EXPECT_EQ(wholeSecondsSince1970(newest.creationDate.value()), 1'700'000'000);
    EXPECT_EQ(newest.snapshotVolumesByDiskIdentifier.size(), 2);
    EXPECT_EQ(newest.totalFiles(), 4);
    // Compared as JSON, since toJSON drops the passwords and the plan in memory still has them.
    EXPECT_EQ(newest.toJSON(), Snapshot::fromJSON(newest.toJSON())->toJSON());
    EXPECT_EQ(read(1)->newestSnapshot()->relativePath, newest.relativePath);
    EXPECT_TRUE(list.reverseChronoSnapshots()[1].isArchived);

    for (const auto& [disk, volume] : newest.snapshotVolumesByDiskIdentifier) {
      const BackupRecord record = newest.backupRecord(volume, "F", "STANDARD");
      EXPECT_EQ(record.relativePath(), at("backupfolders/F/backuprecords/00170/0000000.backuprecord"));
      EXPECT_EQ(record.localPath, json::text(made["volumes"], disk));
      // Both records have the same count, because each gets the errors of the whole snapshot.
      EXPECT_EQ(record.errorCount(), 2);
      EXPECT_TRUE(record.copiedFromSnapshot && record.isComplete && record.node->isTree());
      EXPECT_EQ(json::write(record.toJSON()).find("nobody may see this"), std::string::npos);
    }
    EXPECT_EQ(json::write(newest.toJSON()).find("nobody may see this"), std::string::npos);
    EXPECT_TRUE(newest.planJSON.contains("smbPassword"));  // needed when the set is adopted
    decryptor_.reset();
  }
}

TEST_F(SnapshotLists, FailsWhenNothingIsReadableOrTheLineBreaks) {
  // Nothing is stored yet, and that is an empty list, not an error.
  EXPECT_EQ(read()->newestSnapshot(), nullptr);
  const std::string path = at("snapshots/00170/0000000.snapshot");
  fs_->files[path] = {1, 2};
  // The only snapshot is damaged, so there is nothing to return but its error.
  EXPECT_FALSE(read());
  // This also clears fs_, so the two-byte file is gone.
  earlierSets("kiv60", fmt::format("'{}' --date 1700000001", source_));
  EXPECT_TRUE(read());
  const Bytes stored = fs_->files.at(at("snapshots/00170/0000001.snapshot"));
  // Results are ignored: some copies stay unchanged and can be read, others can't. What counts is
  // that none of them crashes the reader.
  damage(stored, 500, [&](ByteView copy) {
    fs_->files[path].assign(copy.begin(), copy.end());
    std::ignore = SnapshotList::snapshotAtRelativePath(slfs_, path, nullptr, nullptr);
  });
  // Now the fetch itself fails. Unlike damage, this must fail the whole list, though the snapshot
  // beside it is readable.
  fs_->beforeRead = [&](std::string_view request, const std::string& file) -> Result<> {
    return request == "contents" && file == path ? Result<>(fail("Test", 7, "no line")) : Result<>();
  };
  EXPECT_EQ(read().error().code(), 7);
}

TEST(SnapshotList, ThinsEachGroupButItsLast) {
  std::vector<Snapshot> snapshots(4);
  for (int i = 0; i < 4; i++) {
    snapshots[i].planUUID = "P";
    // The fraction shows that names are cut to whole seconds, not rounded: 1600000000.7 becomes
    // 001600000000.
    snapshots[i].creationDate = dateFromSeconds(1'600'000'000.7 + i);
    snapshots[i].setNameAndPath();
  }
  snapshots[0].isArchived = true;
  snapshots[1].kiv5BucketUUID = "B";
  // The list sorts a copy of its own. The local vector stays oldest first, so its index 0 is the
  // list's last.
  SnapshotList list(snapshots);
  EXPECT_EQ(snapshots[0].relativePath, "/P/snapshots/00160/0000000.snapshot");
  EXPECT_EQ(list.newestSnapshot()->name, "001600000003");
  EXPECT_EQ(list.oldestSnapshotCreationDate(), snapshots[0].creationDate);
  EXPECT_EQ(list.nonArchivedCount(), 3);
  EXPECT_EQ(list.oldestNonArchivedSnapshot()->name, "001600000001");
  // Number 0 is archived and number 1 is the only one from B. Numbers 2 and 3 form the group
  // without a bucket, so 2 may go.
  EXPECT_EQ(list.oldestAvailableSnapshotToDelete()->name, "001600000002");
  const Date from = *snapshots[0].creationDate, to = *snapshots[1].creationDate;
  // Numbers 0 and 1 lie exactly on the bounds and both count.
  EXPECT_EQ(list.reverseChronoSnapshotsBetween(from, to).size(), 2);
  EXPECT_EQ(list.newestSnapshotBetween(from, to)->name, "001600000001");
  // The first three are given, which leaves number 3.
  EXPECT_EQ(list.snapshotsNotInArray({snapshots.begin(), 3}).size(), 1);
  EXPECT_TRUE(list.removeSnapshotWithRelativePath(snapshots[2].relativePath));
  EXPECT_FALSE(list.removeSnapshotWithRelativePath(snapshots[2].relativePath));
  // With 2 gone, number 3 is the last of its group, as number 1 is of B.
  EXPECT_EQ(list.oldestAvailableSnapshotToDelete(), nullptr);
}

TEST(SnapshotError, HasABinaryForm) {
  // Two texts stay unset, so the comparison also checks that absent ones don't come back as empty
  // ones.
  const SnapshotError error{.errorMessage = "denied", .relativePath = "/x", .isDirectory = true};
  Bytes bytes;
  error.write(bytes);
  DataInputStream from(bytes);
  EXPECT_EQ(SnapshotError::read(from).value(), error);
}

}  // namespace
}  // namespace kiv
