/*
 * Builds the paths of a backup set as text alone, without looking at the storage. Longer paths are
 * made from shorter ones, so a change to backupFolders() or backupFolder() moves what lies below
 * them. Storage classes are mapped to directories by kObjectDirectories, which objects(),
 * isInObjectDirectory() and newBackupFolders() share, so a class added to this table is known to
 * all three.
 */
#include "backupset/format/BackupSetPaths.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

namespace kiv {

bool BackupSetPaths::isBackupSetUUID(std::string_view text) {
  if (text.ends_with("-glacier")) text.remove_suffix(8);
  // The comparison also fails when the lengths differ. The mask keeps the argument of isxdigit
  // from being negative, as a char above 127 can be where char is signed.
  return std::ranges::equal(text, std::string_view("XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX"),
                            [](char c, char form) { return form == '-' ? c == '-' : std::isxdigit(c & 0xff) != 0; });
}

std::string BackupSetPaths::keySetCopy(Date written) const {
  // Rounds to the nearest second, unlike backupRecord(), which cuts: 1700000000.6 gives
  // 1700000001.
  return fmt::format("{}/encryptedkeyset_{:.0f}.dat", keySetCopies(), secondsSince1970(written));
}

std::string BackupSetPaths::backupFolder(std::string_view folderUUID) const {
  return fmt::format("{}/{}", backupFolders(), folderUUID);
}

std::string BackupSetPaths::backupFolderInfo(std::string_view folderUUID) const {
  return backupFolder(folderUUID) + "/backupfolder.json";
}

std::string BackupSetPaths::backupRecords(std::string_view folderUUID) const {
  return backupFolder(folderUUID) + "/backuprecords";
}

std::string BackupSetPaths::backupRecord(std::string_view folderUUID, Date created) const {
  // Leading zeros give names of equal length, so that sorting by name is sorting by time.
  const auto digits = fmt::format("{:012}", static_cast<uint64_t>(wholeSecondsSince1970(created)));
  return fmt::format("{}/{}/{}.backuprecord", backupRecords(folderUUID), digits.substr(0, 5), digits.substr(5));
}

std::optional<std::string> BackupSetPaths::objects(std::string_view storageClass) const {
  const auto found = std::ranges::find(kObjectDirectories, storageClass, &ObjectDirectory::storageClass);
  if (found == kObjectDirectories.end()) return {};
  return fmt::format("{}/{}", directory_, found->name);
}

std::vector<std::string> BackupSetPaths::glacierDirectories() const {
  constexpr std::string_view kEnding = "-glacier";
  // For the plan "P-glacier" the directories are /glacier/P-glacier and /glacier/P.
  std::vector<std::string> directories{"/glacier" + directory_};
  if (directory_.ends_with(kEnding))
    directories.push_back("/glacier" + directory_.substr(0, directory_.size() - kEnding.size()));
  return directories;
}

bool BackupSetPaths::isInObjectDirectory(std::string_view relativePath) const {
  // The added "/" keeps a neighbour such as /P/treepacks2 from matching, and the directory itself,
  // too.
  const auto isIn = [&](const std::string& directory) { return relativePath.starts_with(directory + "/"); };
  return isIn(treePacks()) || isIn(blobPacks()) || isIn(largeBlobPacks()) ||
         std::ranges::any_of(kObjectDirectories, [&](const auto& each) { return isIn(*objects(each.storageClass)); });
}

std::string BackupSetPaths::pack(std::string_view directory, std::string_view uuid) {
  return object(directory, uuid) + ".pack";
}

std::string BackupSetPaths::object(std::string_view directory, std::string_view blobIdentifier) {
  // For an identifier shorter than two characters, a fixed 2 would put the second substr beyond
  // the end, where it throws.
  const auto split = std::min<size_t>(2, blobIdentifier.size());
  return fmt::format("{}/{}/{}", directory, blobIdentifier.substr(0, split), blobIdentifier.substr(split));
}

Json BackupSetPaths::newBackupFolders() const {
  Json json = Json::object();
  // The braces around the path make a list with one directory as the value of each key.
  for (const auto& [storageClass, name, key] : kObjectDirectories)
    json[std::string(key)] = {fmt::format("{}/{}", directory_, name)};
  return json;
}

}  // namespace kiv
