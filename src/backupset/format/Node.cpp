// A node in stored form. All fields are written, whatever the tree's version; a reader takes those of the version.
//
//   isTree           BooleanIO
//   treeBlobLoc      location, when isTree
//   computerOSType   UInt32
//   dataBlobLocs     UInt64 count, locations
//   aclBlobLoc       present (BooleanIO), location
//   xattrsBlobLocs   UInt64 count, locations
//   ...              the fields listed in fields() below, 16-bit ones as UInt32
//   holes            UInt64 count, each with UInt64 offset and UInt64 length; version 4 and later
#include "backupset/format/Node.h"

#include "backupset/format/JSONFields.h"
#include "backupset/format/TreeIO.h"

namespace kiv {

namespace {

// A number is the tree version that introduced the field.
void fields(auto& node, auto&& visit) {
  // For the binary form the order of these calls is the format: moving one makes existing trees
  // unreadable. Each time is stored as two fields, seconds and nanoseconds.
  visit("itemSize", node.itemSize);
  visit("containedFilesCount", node.containedFilesCount);
  visit("modificationTime_sec", node.modificationTime.seconds);
  visit("modificationTime_nsec", node.modificationTime.nanoseconds);
  visit("changeTime_sec", node.changeTime.seconds);
  visit("changeTime_nsec", node.changeTime.nanoseconds);
  visit("creationTime_sec", node.creationTime.seconds);
  visit("creationTime_nsec", node.creationTime.nanoseconds);
  visit("userName", node.userName);
  visit("groupName", node.groupName);
  visit("deleted", node.deleted);
  visit("mac_st_dev", node.mac_st_dev);
  visit("mac_st_ino", node.mac_st_ino);
  visit("mac_st_mode", node.mac_st_mode);
  visit("mac_st_nlink", node.mac_st_nlink);
  visit("mac_st_uid", node.mac_st_uid);
  visit("mac_st_gid", node.mac_st_gid);
  visit("mac_st_rdev", node.mac_st_rdev);
  visit("mac_st_flags", node.mac_st_flags);
  visit("winAttrs", node.winAttrs);
  // In a tree of version 3, this field and the next are the last of a node; version 4 adds the
  // other six and the holes.
  visit("reparseTag", node.reparseTag, 3);
  visit("reparsePointIsDirectory", node.reparsePointIsDirectory, 3);
  visit("addedTime_sec", node.addedTime.seconds, 4);
  visit("addedTime_nsec", node.addedTime.nanoseconds, 4);
  visit("documentID", node.documentID, 4);
  visit("hasDocumentID", node.hasDocumentID, 4);
  visit("isSparse", node.isSparse, 4);
  visit("sparseLogicalSize", node.sparseLogicalSize, 4);
}

// A count may come from a damaged file: lists grow as their elements arrive.
Result<std::vector<BlobLoc>> readBlobLocs(TreeInput& from) {
  std::vector<BlobLoc> locs;
  for (uint64_t left = TRY(IntegerIO::readUInt64(from.stream)); left > 0; left--) {
    // The size is that of the element in memory, not of its stored form. A failure here ends the
    // list before the next location is read.
    TRY(from.willTake(sizeof(BlobLoc)));
    BlobLoc loc = TRY(BlobLoc::read(from));
    locs.push_back(std::move(loc));
  }
  return locs;
}

void writeBlobLocs(const std::vector<BlobLoc>& locs, Bytes& to) {
  IntegerIO::writeUInt64(locs.size(), to);
  for (const BlobLoc& loc : locs) loc.write(to);
}

Result<std::vector<BlobLoc>> blobLocsFromJSON(const Json& json, std::string_view key) {
  std::vector<BlobLoc> locs;
  if (auto list = json::array(json, key)) {
    // One bad location fails the whole list, since leaving it out would hide a gap in the data. A
    // missing list counts as an empty one.
    for (const Json& element : *list) {
      BlobLoc loc = TRY(BlobLoc::fromJSON(element));
      locs.push_back(std::move(loc));
    }
  }
  return locs;
}

Json blobLocsToJSON(const std::vector<BlobLoc>& locs) {
  // Starting from Json::array() makes an empty list [] rather than null.
  Json list = Json::array();
  for (const BlobLoc& loc : locs) list.push_back(loc.toJSON());
  return list;
}

}  // namespace

bool Node::describesSameItemAs(const Node& other) const {
  // The lists of holes are compared by content first, so that different holes settle the matter at
  // once.
  if (*holes != *other.holes) return false;
  if (holes == other.holes) return *this == other;
  // Two Shared can hold equal lists and still compare as different. The copy takes over the
  // other's, so that == decides about the remaining fields alone.
  Node copy = *this;
  copy.holes = other.holes;
  return copy == other;
}

// BackupRecord shares its node as const, so the change goes into a copy and the original stays as
// it was.
Node Node::copyWithDeleted(bool deleted) const {
  Node copy = *this;
  copy.deleted = deleted;
  return copy;
}

Result<Node> Node::read(TreeInput& from) {
  Node node;
  // The flag tells whether a location follows. The reads must keep the order in which write() puts
  // the fields out, as nothing in the stream marks where one begins.
  if (TRY(BooleanIO::read(from.stream))) node.treeBlobLoc = TRY(BlobLoc::read(from));
  node.computerOSType = TRY(IntegerIO::readUInt32(from.stream));
  node.dataBlobLocs = TRY(readBlobLocs(from));
  if (TRY(BooleanIO::read(from.stream))) node.aclBlobLoc = TRY(BlobLoc::read(from));
  node.xattrsBlobLocs = TRY(readBlobLocs(from));
  fields(node, from);
  // Failures within fields() show only here. Without this check a node with half of its values
  // would be returned.
  if (from.error) return fail(*from.error);
  // Earlier versions end here; reading a count would take bytes that belong to what follows the
  // node.
  if (from.version < 4) return node;
  std::vector<Hole> holes;
  for (uint64_t left = TRY(IntegerIO::readUInt64(from.stream)); left > 0; left--) {
    const uint64_t offset = TRY(IntegerIO::readUInt64(from.stream));
    const uint64_t length = TRY(IntegerIO::readUInt64(from.stream));
    holes.push_back({offset, length});
  }
  node.holes = std::move(holes);
  return node;
}

void Node::write(Bytes& to) const {
  // read() expects a location exactly when this flag is true, so isTree() must agree with the
  // presence of treeBlobLoc.
  BooleanIO::write(isTree(), to);
  if (treeBlobLoc) treeBlobLoc->write(to);
  IntegerIO::writeUInt32(computerOSType, to);
  writeBlobLocs(dataBlobLocs, to);
  BooleanIO::write(static_cast<bool>(aclBlobLoc), to);
  if (aclBlobLoc) aclBlobLoc->write(to);
  writeBlobLocs(xattrsBlobLocs, to);
  fields(*this, TreeOutput{to});
  // The count is written even when it is 0. Two holes take 8 + 2 * 16 = 40 bytes.
  IntegerIO::writeUInt64(holes->size(), to);
  for (const Hole& hole : *holes) {
    IntegerIO::writeUInt64(hole.offset, to);
    IntegerIO::writeUInt64(hole.length, to);
  }
}

Result<Node> Node::fromJSON(const Json& json) {
  Node node;
  const bool isTree = json::truth(json, "isTree").value_or(false);
  if (auto loc = json::object(json, "treeBlobLoc")) {
    // The location is parsed even when isTree is false: it is then dropped, but a damaged one
    // still fails the node.
    BlobLoc treeBlobLoc = TRY(BlobLoc::fromJSON(*loc));
    if (isTree) node.treeBlobLoc = std::move(treeBlobLoc);
  }
  // A directory that lost its tree would count as a file, and be restored as an empty one.
  if (isTree && !node.isTree()) return fail("NodeErrorDomain", -1, "missing tree location of a directory");
  // This field is not in fields(), since the binary form has it before the lists, so the visitor
  // is called directly.
  ReadFromJSON{json}("computerOSType", node.computerOSType);
  node.dataBlobLocs = TRY(blobLocsFromJSON(json, "dataBlobLocs"));
  if (auto loc = json::object(json, "aclBlobLoc")) node.aclBlobLoc = TRY(BlobLoc::fromJSON(*loc));
  node.xattrsBlobLocs = TRY(blobLocsFromJSON(json, "xattrsBlobLocs"));
  fields(node, ReadFromJSON{json});
  // Without this list the node keeps the holes it was created with.
  if (auto list = json::array(json, "holes")) {
    std::vector<Hole> holes;
    for (const Json& element : *list) {
      const auto offset = json::unsignedInteger(element, "offset"), length = json::unsignedInteger(element, "length");
      // A hole that lacks one of its numbers is skipped, while a location without its identifier
      // fails the node.
      if (offset && length) holes.push_back({*offset, *length});
    }
    node.holes = std::move(holes);
  }
  return node;
}

Json Node::toJSON() const {
  Json holeList = Json::array();
  for (const Hole& hole : *holes) holeList.push_back({{"offset", hole.offset}, {"length", hole.length}});
  Json json = {{"isTree", isTree()},
               {"computerOSType", computerOSType},
               {"dataBlobLocs", blobLocsToJSON(dataBlobLocs)},
               {"xattrsBlobLocs", blobLocsToJSON(xattrsBlobLocs)},
               {"holes", std::move(holeList)}};
  // Absent locations get no key, which fromJSON() takes as none.
  if (treeBlobLoc) json["treeBlobLoc"] = treeBlobLoc->toJSON();
  if (aclBlobLoc) json["aclBlobLoc"] = aclBlobLoc->toJSON();
  // These keys go into the same object, so a name in fields() must differ from those above, or it
  // would overwrite their values.
  fields(*this, WriteToJSON{json});
  return json;
}

}  // namespace kiv
