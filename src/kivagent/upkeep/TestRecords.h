/*
 * Sets up a backup set for tests of thinning, with a writer to fill it and a reader, cleaner and
 * index to thin it. Tests put records in with putRecord, hand environment to a thinner, and then
 * look at records and packFiles for what is left. The callbacks note what they hear in lines_ and
 * deleted_, so the fixture has to outlive the thinner that calls them.
 */
#pragma once

#include "backupset/index/TestIndex.h"
#include "backupset/read/TestLocation.h"
#include "backupset/write/BackupSetWriter.h"
#include "kivagent/upkeep/BackupRecordThinner.h"

namespace kiv {

// Backup records of several folders, in a set for which a job has all that it needs to delete some.
class TestRecords : public TestLocation, public TestIndex {
 protected:
  TestRecords() {
    for (const std::string uuid : {"A", "B"})
      plan_.backupFolderPlansByUUID[uuid] = {.backupFolderUUID = uuid, .name = uuid, .blobStorageClass = "STANDARD"};
  }

  // Puts a record with a file that no other record has.
  std::string putRecord(const std::string& folder, std::chrono::nanoseconds age, BackupRecord record = {}) {
    // The content is made of folder and age, so two records differ in their data as long as one of
    // these differs.
    const auto text = fmt::format("{} {}", folder, age.count());
    const auto file = writer_.putBlob(bytesOf(text), "file", folder, buffers_, {}).value();
    record.backupFolderUUID = folder;
    record.backupPlanUUID = uuid_;
    // Ages count back from now_, which is fixed for the whole fixture, so the distances between
    // records are exact.
    record.creationDate = now_ - age;
    record.storageClass = "STANDARD";
    record.node = std::make_shared<const Node>(Node{.dataBlobLocs = {file.blobLoc}});
    EXPECT_TRUE(writer_.putBackupRecord(record, {}));
    return record.relativePath();
  }
  BackupRecordThinner::Environment environment() {
    return {.reader = reader_,
            .cleaner = cleaner_,
            .index = *db_,
            .recordsInUse = inUse_,
            .storageLocationDbId = dbId_,
            .writeLine = [&](const std::string& line) { lines_.push_back(line); },
            .recordWasDeleted = [&](auto& folder, auto) { deleted_ += folder; }};
  }
  size_t packFiles() const { return rows("SELECT 1 FROM pack_files").size(); }
  std::vector<std::string> records(const std::string& folder) {
    return reader_.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder, nullptr).value();
  }

  const Date now_ = now();
  BackupPlan plan_{.planUUID = uuid_, .cpuUsage = 100};
  BufferSet buffers_{"test"};
  BackupSetWriter writer_{slfs_, plan(), nullptr, nullptr, 2, *db_, false};
  BackupSetCleaner cleaner_{slfs_, plan(), nullptr, *db_};
  const BackupRecordReader reader_{slfs_, uuid_, nullptr};
  RecordsInUse inUse_;
  std::vector<std::string> lines_;
  std::string deleted_;

 private:
  BackupPlan plan() const {
    // Unlike plan_, this one also has a folder "unknown", so the writer's plan covers a folder
    // that plan_ lacks.
    BackupPlan plan{.planUUID = uuid_};
    for (const std::string uuid : {"A", "B", "unknown"})
      plan.backupFolderPlansByUUID[uuid] = {.backupFolderUUID = uuid, .blobStorageClass = "STANDARD"};
    return plan;
  }
};

}  // namespace kiv
