#include "backupset/earlier/Kiv5Bucket.h"

#include <charconv>

#include "backupset/earlier/Kiv5Commits.h"
#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/earlier/Kiv5Text.h"
#include "backupset/format/BackupSetPaths.h"
#include "core/base/ZoLog.h"
#include "core/codec/PropertyList.h"
#include "core/crypto/Encryptor.h"

namespace kiv {
namespace {

constexpr std::string_view kEncrypted = "encrypted";  // precedes encrypted settings

uint32_t number(const Json& plist, std::string_view key) {
  uint32_t number = 0;
  if (const auto text = json::text(plist, key))
    std::from_chars(text->data(), text->data() + text->size(), number);
  else
    number = static_cast<uint32_t>(json::integer(plist, key).value_or(0));
  return number;
}

std::optional<Date> dateSince2001(const Json& plist, std::string_view key) {
  constexpr double kBeginOf2001 = 978'307'200;
  const auto seconds = json::number(plist, key);
  return seconds ? std::optional(dateFromSeconds(kBeginOf2001 + *seconds)) : std::nullopt;
}

std::string escapedForExpression(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    if (std::string_view("\\^$.*|+?{}()[]").contains(c)) escaped += '\\';
    escaped += c;
  }
  return escaped;
}

// A condition compares names, or is an expression for whole paths.
Kiv5BucketExclude exclude(const Json& condition, std::string_view localPath) {
  const std::string text = kiv5Text(condition, "MatchText").value_or("");
  if (text.empty()) return {};  // the expression for an empty text would match everything
  const std::string path = escapedForExpression(localPath), name = escapedForExpression(text);
  std::optional<std::string> expression;
  uint32_t type = Kiv5BucketExclude::kNone;
  switch (number(condition, "MatchTypeId")) {
    case 2:
      type = Kiv5BucketExclude::kContains;
      expression = fmt::format("^{}.*/[^/]*{}[^/]*$", path, name);
      break;
    case 4:
      type = Kiv5BucketExclude::kEquals;
      expression = fmt::format("^{}.*/{}$", path, name);
      break;
    case 6:
      type = Kiv5BucketExclude::kBeginsWith;
      expression = fmt::format("^{}.*/{}[^/]*$", path, name);
      break;
    case 7:
      type = Kiv5BucketExclude::kEndsWith;
      expression = fmt::format("^{}/.*{}$", path, name);
      break;
  }
  if (number(condition, "ObjectTypeId") == 2) return {Kiv5BucketExclude::kRegularExpression, std::move(expression)};
  return {type, text};
}

std::vector<Kiv5BucketExclude> excludes(const Json& plist, std::string_view localPath) {
  std::vector<Kiv5BucketExclude> result;
  const Json* const all = json::object(plist, "Excludes");
  if (!all) return result;
  if (const Json* conditions = json::array(*all, "Conditions")) {
    for (const Json& condition : *conditions) result.push_back(exclude(condition, localPath));
  } else if (const Json* older = json::array(*all, "excludes")) {
    for (const Json& each : *older) result.push_back({number(each, "type"), kiv5Text(each, "text")});
  }
  return result;
}

// In encryption version 1, settings are encrypted with a salt of their own.
std::shared_ptr<const KeySet> settingsKeySet(const KeySet& keySet) {
  return std::make_shared<const KeySet>(
      keySet.encryptionVersion(), keySet.encryptionKey(), keySet.hmacKey(),
      keySet.encryptionVersion() == 1 ? secretBytes(bytesOf("FenlorQD")) : keySet.blobIdSalt(), SecretBytes());
}

Result<Bytes> decryptSettings(ByteView settings, const KeySet& keySet) {
  const auto decryptor = TRY(Decryptor::create(settingsKeySet(keySet)));
  auto decrypted = decryptor->decrypt(settings, true);
  if (!decrypted) return fail(kiv5ObjectError(decrypted.error()));
  return decrypted;
}

std::string bucketsDirectory(const std::string& computerUUID) {
  return fmt::format("/{}/buckets", computerUUID);
}

// Version 5 removes the head together with a folder that it deletes. A folder that still has it has only lost its
// settings.
Result<bool> hasHead(const StorageLocationFS& slfs, const std::string& computerUUID, const std::string& bucketUUID,
                     OpDelegate* opDelegate) {
  return slfs.itemExistsAtRelativePath(fmt::format("/{}/bucketdata/{}/refs/heads/master", computerUUID, bucketUUID),
                                       opDelegate);
}

}  // namespace

Result<Kiv5Bucket> Kiv5Bucket::read(const StorageLocationFS& slfs, const std::string& computerUUID,
                                    const std::string& bucketUUID, const KeySet& keySet, OpDelegate* opDelegate) {
  // Files on this computer are named after the UUID.
  if (!BackupSetPaths::isBackupSetUUID(bucketUUID))
    return fail(errorDomain, -1, fmt::format("not the UUID of a bucket: {:?}", bucketUUID));
  auto bucket = readFile(slfs, computerUUID, bucketUUID, keySet, opDelegate);
  if (bucket || StorageLocationFS::couldNotRead(bucket.error())) return bucket;
  if (bucket.error().isNotFound() && !TRY(hasHead(slfs, computerUUID, bucketUUID, opDelegate))) return bucket;
  LOG_ERROR("the settings of bucket {} are damaged: {}", bucketUUID, bucket.error());
  if (auto recovered = TRY(recover(slfs, computerUUID, bucketUUID, keySet, opDelegate))) return *std::move(recovered);
  return bucket;
}

Result<Kiv5Bucket> Kiv5Bucket::readFile(const StorageLocationFS& slfs, const std::string& computerUUID,
                                        const std::string& bucketUUID, const KeySet& keySet, OpDelegate* opDelegate) {
  const std::string path = fmt::format("{}/{}", bucketsDirectory(computerUUID), bucketUUID);
  Bytes settings = TRY(slfs.contentsOfFileAtRelativePath(path, nullptr, opDelegate));
  if (textOf(settings).starts_with(kEncrypted))
    settings = TRY(decryptSettings(ByteView(settings).subspan(kEncrypted.size()), keySet));
  auto bucket = parse(computerUUID, bucketUUID, settings);
  if (bucket) return bucket;
  return fail(errorDomain, kUnreadable,
              fmt::format("Error reading Kiv 5 XML data from {}:{}: {}", slfs.description(), path,
                          bucket.error().description()));
}

Result<Kiv5Bucket> Kiv5Bucket::parse(const std::string& computerUUID, const std::string& bucketUUID,
                                     ByteView settings) {
  Json plist = TRY(PropertyList::parse(settings));
  if (!plist.is_object()) return fail(errorDomain, kUnreadable, "not a dictionary");
  Kiv5Bucket bucket{.computerUUID = computerUUID, .bucketUUID = bucketUUID};
  bucket.bucketName = kiv5Text(plist, "BucketName");
  bucket.localPath = kiv5Text(plist, "LocalPath");
  bucket.localMountPoint = kiv5Text(plist, "LocalMountPoint");
  bucket.vaultName = kiv5Text(plist, "VaultName");
  bucket.storageType = number(plist, "StorageType");
  bucket.skipDuringBackup = json::truth(plist, "SkipDuringBackup").value_or(false);
  bucket.skipIfNotMounted = json::truth(plist, "SkipIfNotMounted").value_or(false);
  bucket.excludeItemsWithTimeMachineExcludeMetadataFlag =
      json::truth(plist, "ExcludeItemsWithTimeMachineExcludeMetadataFlag").value_or(false);
  if (const Json* paths = json::array(plist, "IgnoredRelativePaths"))
    for (const Json& each : *paths)
      if (const auto text = each.get_ptr<const std::string*>())
        bucket.ignoredRelativePaths.push_back(xmlUnescaped(*text));
  bucket.bucketExcludes = excludes(plist, bucket.localPath.value_or(""));
  bucket.vaultCreatedDate = dateSince2001(plist, "VaultCreatedTime");
  bucket.plistDeletedDate = dateSince2001(plist, "PlistDeletedTime");
  bucket.jsonRepresentation = std::move(plist);
  return bucket;
}

Result<std::vector<Kiv5Bucket>> Kiv5Bucket::readAll(const StorageLocationFS& slfs, const std::string& computerUUID,
                                                    const KeySet& keySet, OpDelegate* opDelegate) {
  const std::string directory = bucketsDirectory(computerUUID);
  std::vector<Kiv5Bucket> buckets;
  std::map<std::string, Error> damaged;  // by UUID
  const auto settings = TRY(slfs.itemsByNameInDirectoryWithRelativePath(directory, opDelegate));
  for (const auto& [name, item] : settings) {
    if (!BackupSetPaths::isBackupSetUUID(name)) {
      LOG_WARN("ignoring {}/{}", directory, name);
      continue;
    }
    auto bucket = readFile(slfs, computerUUID, name, keySet, opDelegate);
    if (bucket)
      buckets.push_back(*std::move(bucket));
    else if (StorageLocationFS::couldNotRead(bucket.error()))
      return fail(bucket.error());
    else
      damaged.emplace(name, bucket.error());
  }
  const auto folders = TRY(slfs.itemsByNameIfPresent(fmt::format("/{}/bucketdata", computerUUID), opDelegate));
  for (const auto& [name, item] : folders)
    if (BackupSetPaths::isBackupSetUUID(name) && !settings.contains(name) &&
        TRY(hasHead(slfs, computerUUID, name, opDelegate)))
      damaged.emplace(name, Error(errorDomain, code::kNotFound, "it is missing"));
  for (const auto& [uuid, damage] : damaged) {
    LOG_ERROR("{}/{} is damaged: {}", directory, uuid, damage);
    if (auto bucket = TRY(recover(slfs, computerUUID, uuid, keySet, opDelegate)))
      buckets.push_back(*std::move(bucket));
    else if (damage.code() == code::kWrongPassword && keySet.encryptionVersion() == 1 && buckets.empty())
      return fail(damage);  // nothing else may tell that the password is wrong
  }
  return buckets;
}

Result<std::optional<Kiv5Bucket>> Kiv5Bucket::recover(const StorageLocationFS& slfs, const std::string& computerUUID,
                                                      const std::string& bucketUUID, const KeySet& keySet,
                                                      OpDelegate* opDelegate) {
  const auto decryptor = TRY(Decryptor::create(std::make_shared<const KeySet>(keySet)));
  const auto commits = TRY(readAllKiv5Commits(slfs, computerUUID, bucketUUID, *decryptor, opDelegate));
  const Kiv5Commit* newest = nullptr;
  for (const auto& [name, commit] : commits)
    if (!commit.bucketXMLData.empty() && (!newest || newest->creationDate < commit.creationDate)) newest = &commit;
  if (!newest) return std::nullopt;
  auto bucket = parse(computerUUID, bucketUUID, bytesOf(newest->bucketXMLData));
  if (!bucket) return std::nullopt;
  const auto encryptor = TRY(Encryptor::create(settingsKeySet(keySet)));
  const Bytes encrypted = TRY(encryptor->encrypt(bytesOf(newest->bucketXMLData), true));
  Bytes file(kEncrypted.begin(), kEncrypted.end());
  file.insert(file.end(), encrypted.begin(), encrypted.end());
  const std::string path = fmt::format("{}/{}", bucketsDirectory(computerUUID), bucketUUID);
  const auto stored = slfs.createFile(file, path, {}, {}, nullptr, opDelegate);
  // A failure does no harm: the next one who reads the settings tries again.
  if (!stored) LOG_ERROR("failed to store {}, as the newest backup has it: {}", path, stored.error());
  return bucket;
}

}  // namespace kiv
