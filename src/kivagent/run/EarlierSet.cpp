#include "kivagent/run/EarlierSet.h"

#include "kivagent/migration/BackupRecordConverter.h"
#include "kivagent/migration/CommitMigrator.h"
#include "kivagent/migration/SnapshotMigrator.h"

namespace kiv {
namespace {

class Phase {
 public:
  Phase(Run& run, RunPhase phase) : run_(run), before_(run.progress.phase.exchange(phase)) {}
  ~Phase() { run_.progress.phase = before_; }
  Phase(const Phase&) = delete;

 private:
  Run& run_;
  const RunPhase before_;
};

MigrationJob jobOf(Run& run, const PreparedRun& prepared) {
  return {.slfs = *prepared.slfs,
          .plan = prepared.plan,
          .encryptor = prepared.encryptor.get(),
          .decryptor = prepared.decryptor.get(),
          .log = run.log,
          .errorOccurred = [&run](const Error& error) { run.errors.errorOccurred(error); },
          .opDelegate = &run.control,
          .iterationsBetweenSleeps = prepared.plan.iterationsBetweenSleeps(run.request.cpuUsageFactor),
          .didProcess = [&run](uint64_t items) { run.progress.itemsMigrated = items; }};
}

}  // namespace

Result<> migrateSnapshots(Run& run, const PreparedRun& prepared) {
  const Phase phase(run, RunPhase::migratingSnapshots);
  return SnapshotMigrator(jobOf(run, prepared)).migrate();
}

Result<> migrateCommits(Run& run, const PreparedRun& prepared) {
  const Phase phase(run, RunPhase::migratingCommits);
  return CommitMigrator(jobOf(run, prepared), run.request.storageLocation, run.environment.kiv5Indexes).migrate();
}

Result<std::shared_ptr<const BackupRecord>> convertKiv5BackupRecord(Run& run, PreparedRun& prepared,
                                                                    const BackupRecord& record) {
  const Phase phase(run, RunPhase::convertingRecord);
  if (!prepared.encryptor) return fail(Encryptor::errorDomain, -1, "nil KeySet parameter");
  auto whole = TRY(prepared.backupRecordReader->backupRecordWithRelativePath(record.relativePath(), &run.control,
                                                                             BackupRecord::Errors::listed));
  BackupRecordConverter converter({.slfs = *prepared.slfs,
                                   .storageLocation = run.request.storageLocation,
                                   .keySet = prepared.encryptor->keySet(),
                                   .index = *prepared.index,
                                   .writer = *prepared.writer,
                                   .packIndexes = run.environment.kiv5Indexes,
                                   .opDelegate = &run.control},
                                  run.request.activity.uuid);
  BackupRecord converted = TRY(converter.convert(std::move(whole)));
  run.environment.delegate.kivServerBackupRecordWasCreated(run.storageLocationDbId(), converted);
  return std::make_shared<const BackupRecord>(std::move(converted));
}

}  // namespace kiv
