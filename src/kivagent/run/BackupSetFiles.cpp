#include "kivagent/run/BackupSetFiles.h"

#include "kivagent/run/FreeSpace.h"

namespace kiv {

Result<Bytes> decryptSetFile(const PreparedRun& prepared, Bytes content) {
  if (prepared.decryptor) return prepared.decryptor->decrypt(content, true);
  if (textOf(content).starts_with(envelope::kMagic))
    return fail(RunControl::errorDomain, code::kWrongPassword,
                "encountered encrypted data but no encryption password available");
  return content;
}

Result<> writeSetFile(Run& run, const PreparedRun& prepared, CachedFile& file, const Json& json) {
  const std::string text = json::writeIndented(json);
  const auto lockUntil = prepared.uploadOptions(nullptr, nullptr).lockUntil();
  const Bytes encrypted = prepared.encryptor ? TRY(prepared.encryptor->encrypt(bytesOf(text), true)) : Bytes();
  auto written = file.writeData(prepared.encryptor ? encrypted : bytesOf(text), lockUntil, &run.control);
  if (written) return {};
  // At a full storage location, the run must go on to make room. The next one writes the file.
  const auto free = prepared.slfs->freeBytesAtRelativePath(BackupSetPaths(prepared.plan.planUUID).directory());
  if (!free || *free >= FreeSpace::kLeast) return written;
  run.errors.errorOccurred(written.error());
  return {};
}

Result<> storeBackupPlan(Run& run, const PreparedRun& prepared) {
  CachedFile file(*prepared.slfs, prepared.plan.planUUID, BackupSetPaths(prepared.plan.planUUID).backupPlan());
  const auto isCurrent = file.read(&run.control, [&](const CachedFile::Content& content) -> Result<bool> {
    Bytes stored = TRY(content.all());
    const auto bytes = decryptSetFile(prepared, std::move(stored));
    if (!bytes && !prepared.decryptor) return fail(bytes.error());
    const auto json = json::parse(bytes.value_or(Bytes()));
    if (!json || !json->is_object())
      return fail(RunControl::errorDomain, code::kDamaged, file.relativePath() + " is damaged");
    return BackupPlan::fromJSON(*json).isEqualToBackupPlan(prepared.plan);
  });
  if (!isCurrent.has_value() && !isCurrent.error().isNotFound() &&
      !isCurrent.error().isErrorWithDomain(RunControl::errorDomain, code::kDamaged))
    return fail(isCurrent.error());
  if (!run.request.backsUp()) return {};

  if (!isCurrent.value_or(false)) return writeSetFile(run, prepared, file, prepared.plan.toJSON());
  const auto lockUntil = prepared.uploadOptions(nullptr, nullptr).lockUntil();
  return lockUntil ? prepared.slfs->lockFileAtRelativePath(file.relativePath(), *lockUntil, &run.control) : Result<>();
}

}  // namespace kiv
