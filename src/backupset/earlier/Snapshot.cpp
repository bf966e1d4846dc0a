/*
 * Turns version-6.0 snapshots, with their volumes and errors, into JSON and back, and makes a
 * record of today's form from one volume. Each type has one field list for both directions:
 * fromJSON hands it a reader and toJSON a writer, so a field added there is both read and written.
 * Nodes, dates, the plan and the nested containers don't go through the lists and need a line in
 * each direction. Passwords stay in the plan in memory but are removed from whatever is made from
 * it here.
 */
#include "backupset/earlier/Snapshot.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "backupset/format/JSONFields.h"
#include "core/io/FieldIO.h"

namespace kiv {

namespace {

// As the parameter is auto&, it binds to a const object when writing and to a mutable one when
// reading.
void fieldsOfError(auto& error, auto&& visit) {
  visit("errorMessage", error.errorMessage);
  visit("diskIdentifier", error.diskIdentifier);
  visit("volumeName", error.volumeName);
  visit("relativePath", error.relativePath);
  visit("isDirectory", error.isDirectory);
}

void fieldsOfVolume(auto& volume, auto&& visit) {
  visit("diskIdentifier", volume.diskIdentifier);
  visit("name", volume.name);
  visit("mountPoint", volume.mountPoint);
  visit("isImportedFromKiv5", volume.isImportedFromKiv5);
}

void fieldsOfSnapshot(auto& snapshot, auto&& visit) {
  visit("version", snapshot.version);
  visit("name", snapshot.name);
  visit("isComplete", snapshot.isComplete);
  visit("planUUID", snapshot.planUUID);
  visit("isImportedFromKiv5", snapshot.isImportedFromKiv5);
  visit("kiv5BucketUUID", snapshot.kiv5BucketUUID);
  visit("kiv5BucketName", snapshot.kiv5BucketName);
  visit("isArchived", snapshot.isArchived);
  visit("kivVersion", snapshot.kivVersion);
  visit("computerOSType", snapshot.computerOSType);
  visit("relativePath", snapshot.relativePath);
}

// Takes the plan by value, so the caller's own keeps its passwords. Only keys at the top level are
// removed. An absent plan is null, not an object, and passes through unchanged.
Json withoutPasswords(Json planJSON) {
  for (const char* key : {"encryption_password", "smbPassword"})
    if (planJSON.is_object()) planJSON.erase(key);
  return planJSON;
}

}  // namespace

SnapshotError SnapshotError::fromJSON(const Json& json) {
  SnapshotError error;
  fieldsOfError(error, ReadFromJSON{json});
  return error;
}

Json SnapshotError::toJSON() const {
  Json json;
  fieldsOfError(*this, WriteToJSON{json});
  return json;
}

Result<SnapshotError> SnapshotError::read(BufferedInputStream& from) {
  const Bytes bytes = TRY(DataIO::read(from));
  const Json json = TRY(json::parse(bytes));
  return fromJSON(json);
}

void SnapshotError::write(Bytes& to) const {
  DataIO::write(bytesOf(json::write(toJSON())), to);
}

Result<SnapshotVolume> SnapshotVolume::fromJSON(const Json& json) {
  SnapshotVolume volume;
  // Comes before the node, so that the error below can name the volume.
  fieldsOfVolume(volume, ReadFromJSON{json});
  const Json* const object = json::object(json, "node");
  if (!object) return fail("NodeErrorDomain", -1, "missing node of volume " + volume.diskIdentifier);
  Node node = TRY(Node::fromJSON(*object));
  // Shared, so that backupRecord can hand the root node to a record without copying the tree.
  volume.node = std::make_shared<const Node>(std::move(node));
  return volume;
}

Json SnapshotVolume::toJSON() const {
  // Follows the node unchecked, as the totals below do: a volume made without fromJSON must be
  // given one first.
  Json json = {{"node", node->toJSON()}};
  fieldsOfVolume(*this, WriteToJSON{json});
  return json;
}

// Adds up what the root nodes say of themselves, without walking the trees. Without volumes it is
// 0.
uint64_t Snapshot::totalBytes() const {
  uint64_t sum = 0;
  for (const auto& [disk, volume] : snapshotVolumesByDiskIdentifier) sum += volume.node->itemSize;
  return sum;
}

uint64_t Snapshot::totalFiles() const {
  uint64_t sum = 0;
  for (const auto& [disk, volume] : snapshotVolumesByDiskIdentifier) sum += volume.node->containedFilesCount;
  return sum;
}

BackupRecord Snapshot::backupRecord(const SnapshotVolume& volume, std::string backupFolderUUID,
                                    std::string storageClass) const {
  // The record stands for a whole volume, so its path and its mount point are the same.
  BackupRecord record{.isComplete = isComplete,
                      .copiedFromSnapshot = true,
                      .archived = isArchived,
                      .version = version,
                      .computerOSType = computerOSType,
                      .kivVersion = kivVersion,
                      .backupFolderUUID = std::move(backupFolderUUID),
                      .backupPlanUUID = planUUID,
                      .creationDate = creationDate,
                      .backupPlanJSON = withoutPasswords(planJSON),
                      .localPath = volume.mountPoint,
                      .localMountPoint = volume.mountPoint,
                      .diskIdentifier = volume.diskIdentifier,
                      .storageClass = std::move(storageClass),
                      .node = volume.node};
  // Makes the list present even when the snapshot has no errors: it is then empty, not absent.
  record.backupRecordErrors.emplace();
  // Every error goes in, whichever volume it names. Two volumes and two errors give two records
  // with two errors each.
  for (const SnapshotError& error : snapshotErrors)
    record.backupRecordErrors->push_back({.pathIsDirectory = error.isDirectory,
                                          .errorMessage = error.errorMessage,
                                          .diskIdentifier = error.diskIdentifier,
                                          .volumeName = error.volumeName,
                                          .relativePath = error.relativePath});
  return record;
}

Result<Snapshot> Snapshot::fromJSON(const Json& json) {
  Snapshot snapshot;
  fieldsOfSnapshot(snapshot, ReadFromJSON{json});
  snapshot.creationDate = json::date(json, "creationDate");
  if (const Json* const plan = json::object(json, "planJSON")) snapshot.planJSON = *plan;
  if (const Json* const volumes = json::object(json, "snapshotVolumesByDiskIdentifier")) {
    // The key in the JSON is ignored: the volume's own diskIdentifier becomes the key, and of two
    // volumes with the same one the later stays. One volume without a usable node fails the whole
    // snapshot.
    for (const Json& value : *volumes) {
      SnapshotVolume volume = TRY(SnapshotVolume::fromJSON(value));
      snapshot.snapshotVolumesByDiskIdentifier.insert_or_assign(volume.diskIdentifier, std::move(volume));
    }
  }
  if (const Json* const errors = json::array(json, "snapshotErrors"))
    std::ranges::transform(*errors, std::back_inserter(snapshot.snapshotErrors), SnapshotError::fromJSON);
  return snapshot;
}

Json Snapshot::toJSON() const {
  // Both containers are there from the start, so they are written even when empty, while a null
  // plan is left out.
  Json json = {{"snapshotVolumesByDiskIdentifier", Json::object()}, {"snapshotErrors", Json::array()}};
  fieldsOfSnapshot(*this, WriteToJSON{json});
  json::setDate(json, "creationDate", creationDate);
  if (!planJSON.is_null()) json["planJSON"] = withoutPasswords(planJSON);
  for (const auto& [disk, volume] : snapshotVolumesByDiskIdentifier)
    json["snapshotVolumesByDiskIdentifier"][disk] = volume.toJSON();
  for (const SnapshotError& error : snapshotErrors) json["snapshotErrors"].push_back(error.toJSON());
  return json;
}

// Needs planUUID and creationDate to be set. For plan P and 1600000000.7 seconds the name is
// 001600000000 and the path /P/snapshots/00160/0000000.snapshot. Thanks to the leading zeros,
// names in the order of text are also in the order of time, which SnapshotList::read relies on.
void Snapshot::setNameAndPath() {
  name = fmt::format("{:012}", wholeSecondsSince1970(creationDate.value_or(Date())));
  relativePath = fmt::format("/{}/snapshots/{}/{}.snapshot", planUUID, name.substr(0, 5), name.substr(5));
}

}  // namespace kiv
