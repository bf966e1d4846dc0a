/*
 * Checks the JSON forms of records, configurations and folder descriptions by writing, reading
 * back and comparing, and the paths of a set against literal strings. The record tests mostly
 * start from fullRecord(), whose values reach edge cases such as a fraction of a second or a key
 * the code does not know. Changing a value there changes the results expected further down.
 */
#include "backupset/format/BackupRecord.h"

#include <gtest/gtest.h>

#include "backupset/format/BackupConfig.h"
#include "backupset/format/BackupFolderInfo.h"
#include "backupset/format/BackupSetPaths.h"

namespace kiv {
namespace {

BackupRecord fullRecord() {
  BackupRecord record;
  record.isComplete = true;
  record.version = BackupRecord::kCurrentVersion;
  record.computerOSType = 1;
  record.kivVersion = "7.1";
  record.backupFolderUUID = "F";
  record.backupPlanUUID = "P";
  // The fraction shows that dates are cut to whole seconds, not rounded.
  record.creationDate = dateFromSeconds(1'600'000'000.9);
  record.backupPlanJSON = {{"objectLockDays", 30}, {"objectLockUpdateIntervalDays", 7}};
  // The highest severity is neither first nor last, so maxErrorSeverity() must look at the whole
  // list to find it.
  record.backupRecordErrors = {{.errorMessage = "bad", .severity = 3, .errorDomain = "D", .errorCode = -2},
                               {.pathIsDirectory = true, .relativePath = "/x", .severity = 4},
                               {.severity = 3}};
  record.localPath = "/home";
  record.storageClass = "STANDARD";
  record.kiv5TreeBlobKey = {{"sha1", "ab"}, {"unknown", 5}};
  Node node;
  node.itemSize = 5;
  node.holes = std::vector<Hole>();
  record.node = std::make_shared<const Node>(node);
  return record;
}

TEST(BackupRecord, JSONFormKeepsEverything) {
  const BackupRecord record = fullRecord();
  const Json json = record.toJSON();
  EXPECT_EQ(json["creationDate"], 1'600'000'000);
  // 1600000000 is padded to the 12 digits 001600000000 and split after the fifth.
  EXPECT_EQ(json["relativePath"], "/P/backupfolders/F/backuprecords/00160/0000000.backuprecord");
  EXPECT_FALSE(json.contains("volumeName"));
  EXPECT_FALSE(json.contains("errorCount"));

  const auto read = BackupRecord::fromJSON(json);
  ASSERT_TRUE(read);
  // The JSON forms are compared, since the date read back has lost its fraction and differs from
  // the original's.
  EXPECT_EQ(read->toJSON(), json);
  EXPECT_EQ(read->creationDate, dateFromSeconds(1'600'000'000));
  EXPECT_EQ(read->backupRecordErrors, record.backupRecordErrors);
  EXPECT_EQ(read->maxErrorSeverity(), 4);
  EXPECT_EQ(*read->node, *record.node);
}

TEST(BackupRecord, ReadWithoutErrorsKnowsTheirNumber) {
  const auto record = BackupRecord::fromJSON(fullRecord().toJSON(), BackupRecord::Errors::counted);
  EXPECT_FALSE(record->backupRecordErrors);
  EXPECT_EQ(record->errorCount(), 3u);
  // The list was not read, so its highest severity of 4 is unknown here.
  EXPECT_EQ(record->maxErrorSeverity(), 0);
  // The number survives being written again although the list is gone.
  EXPECT_EQ(record->toJSON()["errorCount"], 3);
  EXPECT_EQ(fullRecord().toJSON(BackupRecord::Errors::counted)["errorCount"], 3);
}

TEST(BackupRecord, OnlyABadNodeFailsIt) {
  EXPECT_EQ(BackupRecord::fromJSON(Json::object())->nodeTreeVersion, 0);
  // A location without a blobIdentifier fails, and the failure passes through the node to the
  // record.
  EXPECT_FALSE(BackupRecord::fromJSON({{"node", {{"dataBlobLocs", {Json::object()}}}}}));
}

TEST(BackupRecord, LockedForTheDaysOfThePlan) {
  BackupRecord record = fullRecord();
  // The plan's 30 days and its interval of 7 are added up.
  EXPECT_EQ(record.objectLockRetainUntilDate(), *record.creationDate + std::chrono::days(37));
  record.backupPlanJSON.erase("objectLockDays");
  EXPECT_FALSE(record.objectLockRetainUntilDate());
}

TEST(BackupSetPaths, FollowTheLayout) {
  const BackupSetPaths paths("P");
  // The time is cut to 999 and padded to 000000000999.
  EXPECT_EQ(paths.backupRecord("F", dateFromSeconds(999.9)),
            "/P/backupfolders/F/backuprecords/00000/0000999.backuprecord");
  // Here the seconds are rounded: .6 goes up, while the record path above drops .9.
  EXPECT_EQ(paths.keySetCopy(dateFromSeconds(1'700'000'000.6)), "/P/keyset_history/encryptedkeyset_1700000001.dat");
  EXPECT_EQ(BackupSetPaths::pack(paths.treePacks(), "ABCD-EF"), "/P/treepacks/AB/CD-EF.pack");
  EXPECT_EQ(BackupSetPaths::object(*paths.objects("GLACIER_IR"), "0123"), "/P/s3glacierirobjects/01/23");
  EXPECT_FALSE(paths.objects("FROZEN"));
  EXPECT_EQ(paths.newBackupFolders()["standardIAObjectDirs"], Json::array({"/P/standardiaobjects"}));
}

TEST(BackupConfig, JSONForm) {
  BackupConfig config;
  config.backupName = "Home";
  config.additionalUnpackedBlobDirs = {"/P/objects"};
  EXPECT_EQ(BackupConfig::fromData(bytesOf(json::writeIndented(config.toJSON()))), config);
  // Broken JSON must give an error that names what was being parsed.
  EXPECT_TRUE(
      BackupConfig::fromData(bytesOf("{")).error().description().starts_with("Error parsing BackupConfig JSON: "));
}

TEST(BackupFolderInfo, JSONForm) {
  const BackupFolderInfo info = {.uuid = "F", .name = "home", .storageClass = "STANDARD", .localPath = "/home"};
  EXPECT_FALSE(info.toJSON().contains("diskIdentifier"));
  EXPECT_EQ(BackupFolderInfo::fromJSON(info.toJSON()), info);
}

}  // namespace
}  // namespace kiv
