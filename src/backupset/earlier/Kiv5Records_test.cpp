/*
 * Checks the record readers against backups that a helper makes in a range of commit and tree
 * versions. Each stored record must give the same JSON as the helper's own, and must be refused
 * when its last byte is gone. Headers of other versions must fail with a text that names them. A
 * separate test writes one blob key and reads it back as three tree versions, to show which fields
 * each of them has.
 */
#include "backupset/earlier/Kiv5Records.h"

#include "backupset/earlier/BlobKeyIO.h"
#include "backupset/earlier/TestEarlierSet.h"
#include "core/crypto/Encoding.h"

namespace kiv {
namespace {

class Kiv5Records : public TestEarlierSet {};

TEST_F(Kiv5Records, AreReadInAllVersions) {
  // Each string is put into the command without quotes, so it counts as several options. The tree
  // versions here are those that the set at the end of the test expects.
  for (const char* versions :
       {"--commit 2 --tree 10", "--commit 3 --tree 11 --second-parent", "--commit 4 --tree 12", "--commit 5 --tree 14",
        "--commit 7 --tree 15", "--commit 8 --tree 16 --missing other", "--commit 9 --tree 17 --incomplete",
        "--commit 10 --tree 18 --missing other", "--commit 10 --tree 19", "--commit 12 --tree 22"})
    earlierSets("kiv5", fmt::format("'{}' '{}/small' --password p --change small acl=x --change link uid=-2 "
                                    "--failed /x denied {}",
                                    source_, source_, versions));

  std::set<int64_t> versions;
  for (const Json& record : earlierSets("records5", "--password p")) {
    const Bytes bytes = hexStringToData(json::text(record, "bytes").value()).value();
    // A record doesn't come with its kind, so its first characters decide which reader gets it.
    const bool isTree = textOf(bytes).starts_with("TreeV");
    const auto read = [&](ByteView from) -> Result<Json> {
      if (isTree) return TRY(readKiv5Tree(from)).toJSON();
      return TRY(readKiv5Commit(from)).toJSON();
    };
    EXPECT_EQ(read(bytes).value(), record["json"]);
    EXPECT_FALSE(read(ByteView(bytes).first(bytes.size() - 1)));
    damage(bytes, 50, read);
    if (isTree) versions.insert(json::integer(record["json"], "treeVersion").value());
  }
  EXPECT_EQ(versions, (std::set<int64_t>{10, 11, 12, 14, 15, 16, 17, 18, 19, 22}));
}

TEST_F(Kiv5Records, AreRefusedInUnknownVersions) {
  const auto tree = [](std::string_view header) { return readKiv5Tree(bytesOf(header)).error().description(); };
  // 9 is refused as a header but 13 as a version, so the two texts differ.
  EXPECT_EQ(tree("TreeV009"), "invalid Tree header: TreeV009");
  EXPECT_EQ(tree("Commit12"), "invalid Tree header: Commit12");
  EXPECT_EQ(tree("TreeV013"), "invalid Tree version 13");
  const auto commit = [](std::string_view header) { return readKiv5Commit(bytesOf(header)).error().description(); };
  EXPECT_EQ(commit("CommitV001"), "invalid Commit version 1");
  EXPECT_EQ(commit("CommitV013"), "invalid Commit version 13");
  // Ten characters, as many as "CommitV001" has, and the message quotes them all.
  EXPECT_EQ(commit("TreeV02200"), "invalid header TreeV02200");
}

TEST(BlobKeyIO, ReadsWhatTheTreesVersionHas) {
  BlobKey key = BlobKey::withSHA1(std::string(40, 'a')).value();
  key.storageType = BlobKey::kGlacier;
  key.archiveId = "A";
  key.archiveSize = 5;
  key.archiveUploadedDate = dateFromSeconds(6);
  key.stretchEncryptionKey = true;
  key.compressionType = 2;
  Bytes bytes;
  BlobKeyIO::write(key, bytes);
  // The last number is how many of the same bytes a version reads: 16 takes one more than 13, for
  // the stretch flag, and 17 takes 31 more, for the storage type and the archive's fields.
  const std::tuple<int32_t, uint32_t, bool, size_t> cases[] = {
      {13, BlobKey::kStandard, false, 49}, {16, BlobKey::kStandard, true, 50}, {17, BlobKey::kGlacier, true, 81}};
  for (const auto& [version, storageType, stretches, length] : cases) {
    DataInputStream from(bytes);
    const auto read = BlobKeyIO::read(from, version, 2).value().value();
    EXPECT_EQ(read.storageType, storageType);
    EXPECT_EQ(read.stretchEncryptionKey, stretches);
    EXPECT_EQ(from.bytesReceived(), length);
    // Older versions lose the storage type and the archive, so only 17 gives back the key that was
    // written.
    EXPECT_EQ(read == key, version == 17);
  }
}

}  // namespace
}  // namespace kiv
