/*
 * Makes a backup with packs and passes damaged copies of its packs, indexes and bucket settings to
 * the code that reads them, whose results are ignored. An undamaged pack must give exactly the
 * index that lies beside it.
 */
#include "backupset/earlier/PackIndex.h"

#include "backupset/earlier/Kiv5Bucket.h"
#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/earlier/TestEarlierSet.h"

namespace kiv {
namespace {

// These tests damage what tests/Kiv5Sets_test.cpp reads.
using PackIndexTest = TestEarlierSet;

TEST_F(PackIndexTest, DamagedFilesCrashNothing) {
  const Json made = earlierSets("kiv5", "'" + source_ + "' --password p --packs texts");
  const std::string bucket = made["buckets"][0]["bucketUUID"];
  const KeySet keySet = kiv5KeySetWithPassword(slfs_, uuid_, "p", nullptr).value();
  const auto decryptor = Decryptor::create(std::make_shared<const KeySet>(keySet)).value();
  const std::string settings = at("buckets/" + bucket);
  int packs = 0;
  // Goes through a copy of the files, because the loop writes to the original ones.
  for (const auto& [path, file] : std::map(fs_->files)) {
    if (path.ends_with(".pack")) {
      const PackIndex index = PackIndex::ofPack("p", file, *decryptor).value();
      // Cuts off "pack" but keeps the dot, so "x.pack" leads to "x.index".
      EXPECT_EQ(index.file(), fs_->files[path.substr(0, path.size() - 4) + "index"]) << "as version 5 wrote it";
      damage(file, 300, [&](ByteView copy) { std::ignore = PackIndex::ofPack("p", copy, *decryptor); });
      ++packs;
    } else if (path.ends_with(".index")) {
      for (const bool isInVault : {false, true})
        damage(file, 300, [&](ByteView copy) { std::ignore = PackIndex::parse("p", copy, isInVault); });
    } else if (path == settings) {
      damage(file, 300, [&](ByteView copy) {
        // Settings are read through the storage location, so each damaged copy has to replace the
        // file there.
        fs_->files[settings].assign(copy.begin(), copy.end());
        std::ignore = Kiv5Bucket::read(slfs_, uuid_, bucket, keySet, nullptr);
      });
    }
  }
  // Without this, the test would also pass if it had found no packs.
  EXPECT_EQ(packs, 2);
}

}  // namespace
}  // namespace kiv
