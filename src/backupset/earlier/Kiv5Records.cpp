// Commits and trees begin with a name and the version in three digits, which says what fields there are. "n:" and
// "n-m:" are the versions that have a field.
//
//   "CommitV012"
//   author, comment            StringIO
//   parents                    UInt64 count, each a name (StringIO) and 4: stretchEncryptionKey; only the first counts
//   tree                       name, 4: stretchEncryptionKey, 8-9: is it gzip (BooleanIO), 10: compressionType (Int32)
//   location                   StringIO
//   common ancestor            -7: name, 4-7: stretchEncryptionKey; unused
//   creationDate               DateIO
//   failed files               3: UInt64 count, each a path and an error message (StringIO)
//   hasMissingNodes            8: BooleanIO
//   isComplete                 9: BooleanIO
//   settings of the folder     5: DataIO
//   kivVersion                 12: StringIO
//
//   "TreeV022"
//   compression types          of extended attributes and ACL. 12-18: is it gzip (BooleanIO), 19: Int32
//   xattrsBlobKey, xattrsSize  see BlobKeyIO; UInt64
//   aclBlobKey
//   ...                        the fields listed in kiv5Fields()
//   size of all files          11-16: UInt64; unused
//   creation time              15: two Int64
//   missing nodes              18: like the next
//   nodes                      UInt32 count, each a name (StringIO) and a node:
//
//   isTree                     BooleanIO
//   treeContainsMissingItems   18: BooleanIO
//   compression types          as above, of the content first
//   dataBlobKeys               Int32 count, blob keys
//   uncompressedDataSize       UInt64
//   two blob keys              -17: unused
//   xattrsBlobKey, xattrsSize, aclBlobKey
//   ...                        the fields listed in kiv5Fields()
#include "backupset/earlier/Kiv5Records.h"

#include <charconv>

#include "backupset/earlier/BlobKeyIO.h"
#include "backupset/earlier/VersionedInput.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

constexpr std::string_view kTreeErrorDomain = "Kiv5TreeErrorDomain", kCommitErrorDomain = "Kiv5CommitErrorDomain";
using Text = std::optional<std::string>;

struct Header {
  std::string text;
  std::optional<int32_t> version;  // none behind another name
};

Result<Header> readHeader(BufferedInputStream& from, std::string_view name) {
  const Bytes bytes = TRY(from.readExactly(name.size() + 3));
  Header header{std::string(textOf(bytes)), {}};
  int32_t version = 0;
  const char* const digits = header.text.data() + name.size();
  if (header.text.starts_with(name) && std::from_chars(digits, digits + 3, version).ec == std::errc())
    header.version = version;
  return header;
}

// --- Commits ---

Result<BlobKey> readCommitKey(VersionedInput& input) {
  const auto sha1 = TRY(input.read<Text>());
  BlobKey key = TRY(BlobKey::withSHA1(sha1.value_or("")));
  key.stretchEncryptionKey = TRY(input.read<bool>(4));
  return key;
}

// --- Trees ---

// Visits the fields of kiv5Fields().
struct ReadFields {
  VersionedInput& input;
  std::optional<Error>& error;  // of the first that could not be read; no more are read then

  template <class Field>
  void operator()(std::string_view, Field& field) {
    if (error) return;
    if (auto result = input.read<Field>(); result.has_value())
      field = *std::move(result);
    else
      error = std::move(result).error();
  }
};

Result<int32_t> readCompressionType(VersionedInput& input) {
  const bool isGZip = TRY(input.read<bool>(12, 18));
  const auto type = TRY(input.read<int32_t>(19));
  return isGZip ? 1 : type;
}

// Reads the fields after the compression types, which stand before all keys.
Result<> readAttributes(VersionedInput& input, auto& record, int32_t xattrsCompressionType,
                        int32_t aclCompressionType) {
  record.treeVersion = input.version;
  record.xattrsBlobKey = TRY(BlobKeyIO::read(input.from, input.version, xattrsCompressionType));
  record.xattrsSize = TRY(input.read<uint64_t>());
  record.aclBlobKey = TRY(BlobKeyIO::read(input.from, input.version, aclCompressionType));
  std::optional<Error> error;
  kiv5Fields(record, ReadFields{input, error});
  return error ? Result<>(fail(*error)) : Result<>();
}

Result<Kiv5Node> readNode(VersionedInput& input) {
  Kiv5Node node;
  node.isTree = TRY(input.read<bool>());
  node.treeContainsMissingItems = TRY(input.read<bool>(18));
  const int32_t data = TRY(readCompressionType(input)), xattrs = TRY(readCompressionType(input)),
                acl = TRY(readCompressionType(input));
  for (int32_t left = TRY(input.read<int32_t>()); left > 0; left--) {
    auto key = TRY(BlobKeyIO::read(input.from, input.version, data));
    if (!key) return fail(kTreeErrorDomain, -1, "Node dataBlobKey is nil!");
    node.dataBlobKeys.push_back(*std::move(key));
  }
  node.uncompressedDataSize = TRY(input.read<uint64_t>());
  if (input.version <= 17)
    for (int unused = 0; unused < 2; unused++) TRY(BlobKeyIO::read(input.from, input.version, 0));
  TRY(readAttributes(input, node, xattrs, acl));
  // Records from Windows, which has no inode numbers, name an object for empty files that was never stored.
  if (!node.isTree && node.st_ino == 0 && node.uncompressedDataSize == 0) node.dataBlobKeys.clear();
  return node;
}

Result<std::map<std::string, Kiv5Node>> readNodes(VersionedInput& input, int32_t firstVersion = VersionedInput::kAll) {
  std::map<std::string, Kiv5Node> nodes;
  for (uint32_t left = TRY(input.read<uint32_t>(firstVersion)); left > 0; left--) {
    auto name = TRY(input.read<Text>());
    if (!name) return fail(kTreeErrorDomain, -1, "nodeName is nil!");
    Kiv5Node node = TRY(readNode(input));
    nodes.insert_or_assign(*std::move(name), std::move(node));
  }
  return nodes;
}

}  // namespace

Result<Kiv5Commit> readKiv5Commit(ByteView bytes) {
  DataInputStream from(bytes, "commit");
  const Header header = TRY(readHeader(from, "CommitV"));
  if (!header.version) return fail(kCommitErrorDomain, -20, "invalid header " + header.text);
  if (*header.version < 2 || *header.version > 12)
    return fail(kCommitErrorDomain, -3, fmt::format("invalid Commit version {}", *header.version));

  VersionedInput input{from, *header.version};
  Kiv5Commit commit{.commitVersion = input.version};
  commit.author = TRY(input.read<Text>());
  commit.comment = TRY(input.read<Text>());
  const auto parents = TRY(input.read<uint64_t>());
  for (uint64_t i = 0; i < parents; i++) {
    BlobKey key = TRY(readCommitKey(input));
    if (i == 0)
      commit.parentCommitBlobKey = std::move(key);
    else
      LOG_ERROR("IGNORING EXTRA PARENT COMMIT BLOB KEY!");
  }
  commit.treeBlobKey = TRY(readCommitKey(input));
  const bool treeIsGZip = TRY(input.read<bool>(8, 9));
  const auto compressionType = TRY(input.read<int32_t>(10));
  commit.treeBlobKey.compressionType = treeIsGZip ? 1 : compressionType;
  commit.location = TRY(input.read<Text>());
  TRY(input.read<Text>(VersionedInput::kAll, 7));
  TRY(input.read<bool>(4, 7));
  commit.creationDate = TRY(input.read<std::optional<Date>>());
  for (uint64_t left = TRY(input.read<uint64_t>(3)); left > 0; left--) {
    auto path = TRY(input.read<Text>()), message = TRY(input.read<Text>());
    commit.commitFailedFiles.push_back({std::move(path), std::move(message)});
  }
  commit.hasMissingNodes = TRY(input.read<bool>(8));
  const bool isComplete = TRY(input.read<bool>(9));
  commit.isComplete = isComplete || input.version < 9;
  const Bytes bucketXML = TRY(input.read<Bytes>(5));
  commit.bucketXMLData = textOf(bucketXML);
  commit.kivVersion = TRY(input.read<Text>(12));
  return commit;
}

Result<Kiv5Tree> readKiv5Tree(ByteView bytes) {
  DataInputStream from(bytes, "tree");
  const Header header = TRY(readHeader(from, "TreeV"));
  if (header.version.value_or(0) < 10) return fail(kTreeErrorDomain, -3, "invalid Tree header: " + header.text);
  if (header.version == 13) return fail(kTreeErrorDomain, -3, "invalid Tree version 13");

  VersionedInput input{from, *header.version};
  Kiv5Tree tree;
  const int32_t xattrs = TRY(readCompressionType(input)), acl = TRY(readCompressionType(input));
  TRY(readAttributes(input, tree, xattrs, acl));
  TRY(input.read<uint64_t>(11, 16));
  tree.createTime.seconds = TRY(input.read<int64_t>(15));
  tree.createTime.nanoseconds = TRY(input.read<int64_t>(15));
  tree.missingNodes = TRY(readNodes(input, 18));
  tree.nodes = TRY(readNodes(input));
  return tree;
}

}  // namespace kiv
