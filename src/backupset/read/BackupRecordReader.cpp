#include "backupset/read/BackupRecordReader.h"

#include <charconv>
#include <ranges>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/CachedFile.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/codec/LZ4Compressor.h"

namespace kiv {

// --- Listing ---

// Network drives put directories of their own beside ours.
static Result<std::vector<std::string>> subdirectories(const StorageLocationFS& slfs, const std::string& directory,
                                                       OpDelegate* opDelegate) {
  const auto items = TRY(slfs.itemsByNameIfPresent(directory, opDelegate));
  std::vector<std::string> names;
  for (const auto& [name, item] : items)
    if (item.isDirectory && name != "@eaDir") names.push_back(name);
  return names;
}

// The digits of the path after "backuprecords/" are the seconds since 1970: "00170/0000000.backuprecord". Other systems
// leave files of their own in these directories.
std::optional<Date> BackupRecordReader::creationDate(std::string_view relativePath) {
  constexpr std::string_view kExtension = ".backuprecord";
  if (!relativePath.ends_with(kExtension)) return {};
  relativePath.remove_suffix(kExtension.size());
  const std::string digits =
      lastPathComponent(stringByDeletingLastPathComponent(relativePath)) + lastPathComponent(relativePath);
  uint64_t seconds = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), seconds);
  if (error != std::errc() || end != digits.data() + digits.size()) return {};
  return dateFromSeconds(static_cast<double>(seconds));
}

Result<> BackupRecordReader::visitRecordFiles(const std::string& backupFolderUUID, OpDelegate* opDelegate,
                                              const Visit& visit) const {
  const auto visitIfThere = [&](const std::string& relativePath, Date created) -> Result<bool> {
    const auto goOn = visit(relativePath, created);
    if (!goOn.has_value() && goOn.error().isNotFound()) return true;  // the record was deleted after the listing
    return goOn;
  };
  std::vector<std::pair<std::string, Date>> ofFuture;
  const Date future = BackupRecord::beginOfFuture();
  const std::string directory = BackupSetPaths(backupSetUUID_).backupRecords(backupFolderUUID);
  const auto names = TRY(subdirectories(slfs_, directory, opDelegate));
  for (const auto& subdirectory : names | std::views::reverse) {
    const auto files = TRY(slfs_.itemsByNameIfPresent(directory + "/" + subdirectory, opDelegate));
    for (const auto& name : files | std::views::keys | std::views::reverse) {
      const std::string relativePath = fmt::format("{}/{}/{}", directory, subdirectory, name);
      const auto created = creationDate(relativePath);
      if (!created) {
        LOG_ERROR("cannot parse backup record create time: {}", relativePath);
        continue;
      }
      if (*created >= future)
        ofFuture.emplace_back(relativePath, *created);
      else if (!TRY(visitIfThere(relativePath, *created)))
        return {};
    }
  }
  for (const auto& [relativePath, created] : ofFuture)
    if (!TRY(visitIfThere(relativePath, created))) break;
  return {};
}

Result<std::vector<std::string>> BackupRecordReader::backupFolderUUIDs(OpDelegate* opDelegate) const {
  return subdirectories(slfs_, BackupSetPaths(backupSetUUID_).backupFolders(), opDelegate);
}

Result<std::set<std::string>> BackupRecordReader::unfinishedFolderUUIDs(OpDelegate* opDelegate) const {
  const std::string path = BackupSetPaths(backupSetUUID_).backupFoldersJSON();
  const Bytes contents = TRY(slfs_.contentsOfFileAtRelativePath(path, nullptr, opDelegate));
  const Json backupFolders = TRY(json::parse(contents));
  std::set<std::string> folders;
  if (const Json* const unfinished = json::array(backupFolders, BackupSetPaths::kUnfinishedFolders))
    for (const Json& uuid : *unfinished)
      if (const auto* text = uuid.get_ptr<const std::string*>()) folders.insert(*text);
  return folders;
}

Result<std::vector<std::string>> BackupRecordReader::reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
    const std::string& backupFolderUUID, OpDelegate* opDelegate) const {
  std::vector<std::string> paths;
  TRY(visitRecordFiles(backupFolderUUID, opDelegate, [&](const std::string& relativePath, Date) -> Result<bool> {
    paths.push_back(relativePath);
    return true;
  }));
  return paths;
}

Result<std::optional<std::string>> BackupRecordReader::relativePathOfLatestBackupRecordForBackupFolderUUID(
    const std::string& backupFolderUUID, OpDelegate* opDelegate) const {
  std::optional<std::string> path;
  TRY(visitRecordFiles(backupFolderUUID, opDelegate, [&](const std::string& relativePath, Date) -> Result<bool> {
    path = relativePath;
    return false;
  }));
  return path;
}

Result<Date> BackupRecordReader::beginOfNeededRecords(const std::string& backupFolderUUID,
                                                      OpDelegate* opDelegate) const {
  Date begin = Date::max();
  const Visit visit = [&](const std::string& relativePath, Date created) -> Result<bool> {
    const auto record = backupRecordWithRelativePath(relativePath, opDelegate, BackupRecord::Errors::listed);
    TRY(shouldContinue(opDelegate));
    if (!record) return true;
    const bool needsOthers = record->needsEarlierRecords();
    if (needsOthers || begin != Date::max()) begin = created;
    return needsOthers || !record->isComplete;
  };
  TRY(visitRecordFiles(backupFolderUUID, opDelegate, visit));
  return begin;
}

// --- Reading ---

Result<BackupRecord> BackupRecordReader::backupRecordWithRelativePath(const std::string& relativePath,
                                                                      OpDelegate* opDelegate,
                                                                      BackupRecord::Errors errors) const {
  CachedFile file(slfs_, backupSetUUID_, relativePath);
  // Without keys, an encrypted record gives no value, and no error either, which would have the file downloaded again.
  auto record =
      TRY(file.read(opDelegate, [&](const CachedFile::Content& content) -> Result<std::optional<BackupRecord>> {
        Bytes bytes = TRY(content.all());
        if (decryptor_) {
          auto decrypted = decryptor_->decrypt(bytes, true);
          if (!decrypted)
            return fail(
                errorDomain, -1,
                fmt::format("Error decrypting backup record {}: {}", relativePath, decrypted.error().description()));
          bytes = *std::move(decrypted);
        } else if (textOf(bytes).starts_with(envelope::kMagic)) {
          return std::nullopt;
        }
        const Bytes text = TRY(LZ4Compressor::lz4Inflate(bytes));
        const Json json = TRY(json::parse(text));
        return BackupRecord::fromJSON(json, errors);
      }));
  if (!record) return fail(errorDomain, code::kWrongPassword, "no encryption password given");
  return *std::move(record);
}

bool BackupRecordReader::locationAnswersFor(const std::string& relativePath, OpDelegate* opDelegate) const {
  const auto file = slfs_.contentsOfFileAtRelativePath(relativePath, nullptr, opDelegate);
  return file || file.error().isNotFound();
}

Result<BackupRecordReader::Page> BackupRecordReader::reverseChronoBackupRecordsForBackupFolderUUID(
    const std::string& backupFolderUUID, std::optional<Date> startDate, size_t limit, OpDelegate* opDelegate) const {
  Page page;
  std::optional<Error> damage;
  std::optional<Date> oldest;
  const Visit visit = [&](const std::string& relativePath, Date created) -> Result<bool> {
    // Records with dates in the future come last. No start date leads to them, so all of them are on the last page.
    if (!oldest || created < *oldest) {
      oldest = created;
      if (startDate && created > *startDate) return true;
      if (limit > 0 && page.backupRecords.size() == limit) {
        page.nextStartDate = created;
        return false;
      }
    }
    auto record = backupRecordWithRelativePath(relativePath, opDelegate);
    if (record) {
      page.backupRecords.push_back(*std::move(record));
      return true;
    }
    if (record.error().isNotFound() || !locationAnswersFor(relativePath, opDelegate)) return fail(record.error());
    LOG_ERROR("leaving out a damaged backup record: {}", record.error());
    if (!damage) damage = record.error();
    return true;
  };
  TRY(visitRecordFiles(backupFolderUUID, opDelegate, visit));
  if (page.backupRecords.empty() && damage) return fail(*damage);
  return page;
}

Result<BackupRecord> BackupRecordReader::latest(const std::string& backupFolderUUID, bool onlyComplete,
                                                OpDelegate* opDelegate) const {
  std::optional<BackupRecord> found;
  TRY(visitRecordFiles(backupFolderUUID, opDelegate, [&](const std::string& relativePath, Date) -> Result<bool> {
    BackupRecord record = TRY(backupRecordWithRelativePath(relativePath, opDelegate));
    if (!onlyComplete || record.isComplete) found = std::move(record);
    return !found;
  }));
  if (found) return *std::move(found);
  return fail(errorDomain, code::kNotFound, fmt::format("no {}backup record found", onlyComplete ? "complete " : ""));
}

Result<BackupRecord> BackupRecordReader::latestBackupRecordForBackupFolderUUID(const std::string& backupFolderUUID,
                                                                               OpDelegate* opDelegate) const {
  return latest(backupFolderUUID, false, opDelegate);
}

Result<BackupRecord> BackupRecordReader::latestCompleteBackupRecordForBackupFolderUUID(
    const std::string& backupFolderUUID, OpDelegate* opDelegate) const {
  return latest(backupFolderUUID, true, opDelegate);
}

Result<Json> BackupRecordReader::backupPlanJSONFromLatestBackupRecord(OpDelegate* opDelegate) const {
  const auto folders = TRY(backupFolderUUIDs(opDelegate));
  for (const auto& backupFolderUUID : folders) {
    auto record = latestBackupRecordForBackupFolderUUID(backupFolderUUID, opDelegate);
    if (!record && record.error().code() != code::kNotFound) return fail(record.error());
    if (record && !record->backupPlanJSON.is_null()) return std::move(record->backupPlanJSON);
  }
  return fail(errorDomain, code::kNotFound, "no backup plan JSON found for backup set " + backupSetUUID_);
}

}  // namespace kiv
