/*
 * Plays through about twenty months of backups in one backup set, thinning after each, to see that
 * what remains is still whole. A real run makes the set; a loop then writes blobs, a tree and a
 * record straight through a writer, and the thinner removes what the plan no longer keeps at that
 * record's date. Writer and thinner come to share one index and decryptor, and a callback counts
 * deletions for the final comparison.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>

#include "TestRuns.h"
#include "backupset/format/BackupConfig.h"
#include "backupset/read/PlanKeySet.h"
#include "backupset/write/BackupSetWriter.h"
#include "kivagent/upkeep/BackupRecordThinnerInitializer.h"

namespace kiv {
namespace {

TEST(ThinBackupSet, LeavesASetWholeOverYears) {
  const std::string password = "secret";
  TestRuns runs(password);
  runs.plan.retainAll = true;
  std::ofstream(runs.source() + "/file") << "content";
  ASSERT_EQ(runs.run().errorCount, 0);

  BackupPlan plan = runs.plan;
  plan.retainHours = 24;
  plan.retainDays = 14;
  plan.retainWeeks = 8;
  plan.retainMonths = 12;
  const RecordsInUse nobody;
  size_t deleted = 0;
  const auto location = StorageLocationFS::open(runs.storageLocation, runs.storage(), nullptr);
  ASSERT_TRUE(location);
  const auto opened = BackupRecordThinnerInitializer::createBackupRecordThinner(
      plan, *location, runs.storageLocation.providerType, runs.storage().secrets, nobody, [](const std::string&) {},
      [&](auto&, Date) { ++deleted; }, nullptr);
  ASSERT_TRUE(opened) << opened.error().description();
  // These names refer into opened, so it has to outlive the writer, which is given the decryptor
  // and the index.
  const auto& [decryptor, reader, index, cleaner, thinner] = **opened;
  const auto keySet = std::make_shared<const KeySet>(
      openPlanKeySet(*location, plan.planUUID, plan.planDbId, runs.storage().secrets, nullptr).value());
  const auto encryptor = Encryptor::create(keySet).value();
  BackupSetWriter writer(*location, plan, encryptor.get(), decryptor.get(), BackupConfig::kSHA256, *index, false);

  // Each backup has a new file, and others that change every few backups: packs are shared by records that stay and
  // records that go.
  BufferSet buffers("test");
  const int count = 150;
  for (int i = 0; i < count; ++i) {
    std::vector<Tree::Child> files;
    // At i = 7 the contents are "1 7", "2 3", "5 1", "30 0" and "200 0". The last stays the same
    // for all 150 rounds. The divisor in front keeps files with equal quotients from having equal
    // contents.
    for (int every : {1, 2, 5, 30, 200}) {
      const std::string content = fmt::format("{} {}", every, i / every);
      const auto put = writer.putBlob(bytesOf(content), "file", "FOLDER", buffers, {});
      ASSERT_TRUE(put);
      files.push_back({std::to_string(every),
                       std::make_shared<const Node>(Node{
                           .dataBlobLocs = {put->blobLoc}, .itemSize = content.size(), .containedFilesCount = 1})});
    }
    const Tree folder(std::move(files));
    const auto tree = writer.putTree(folder, "FOLDER", buffers, {});
    ASSERT_TRUE(tree);
    // The first record is 150 * 97 = 14,550 hours old, about 606 days, so the history outlasts the
    // twelve months kept.
    const Date date = now() - (count - i) * std::chrono::hours(97);
    ASSERT_TRUE(
        writer.putBackupRecord({.isComplete = true,
                                .version = BackupRecord::kCurrentVersion,
                                .computerOSType = Node::kMacOS,
                                .backupFolderUUID = "FOLDER",
                                .backupPlanUUID = plan.planUUID,
                                .creationDate = date,
                                .backupRecordErrors = std::vector<BackupRecordError>(),
                                .storageClass = "STANDARD",
                                .node = std::make_shared<const Node>(Node{
                                    .treeBlobLoc = *tree, .itemSize = folder.itemSize(), .containedFilesCount = 5})},
                               {}));
    // Thinning as of the record's date, not today's, moves the retention periods along with the
    // history.
    ASSERT_TRUE(thinner->thinBackupRecordsAsOf(date, nullptr));
  }
  // The one extra record is that of the real run.
  EXPECT_EQ(runs.records().size(), count + 1 - deleted);
  EXPECT_LT(runs.records().size(), 14 + 8 + 12);
  EXPECT_GT(runs.records().size(), 12);
  EXPECT_EQ(runs.check(password), "");
}

}  // namespace
}  // namespace kiv
