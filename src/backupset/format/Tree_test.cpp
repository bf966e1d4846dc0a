#include "backupset/format/Tree.h"

#include <gmock/gmock.h>

#include <charconv>

#include "core/io/FieldIO.h"

namespace kiv {
namespace {

using testing::HasSubstr;

// A tree of one file, whose fields all differ, written by tests/backupset.py.
constexpr std::string_view kVersion4 =
    "0000000400000000000000010100000000000000016600000000010000000000000002010000000000000002643101010100000000000000"
    "022f70000000000000006400000000000000320100000002010000000000000002643200000100000000000000022f710000000000000000"
    "0000000000000032000000000101010000000000000002616301000100000000000000022f70000000000000006400000000000000320100"
    "0000020000000000000001010000000000000002786101000100000000000000022f70000000000000006400000000000000320100000002"
    "000000012a05f2000000000000000001fffffffffffffffe0000000000000003000000000000000400000000000000050000000000000006"
    "0000000000000007010000000000000002c3bc0001fffffff8fffffffffffffff7000081a40000000afffffffe0000000b0000000c000000"
    "0d0000000e0000000f0100000000000000100000000000000011000000120101000000012a05f20000000000000000010000000000001000"
    "0000000000002000";
constexpr std::string_view kVersion1 =
    "0000000100000000000000010100000000000000016600000000010000000000000002010000000000000002643101010000000000000002"
    "2f700000000000000064000000000000003201000000020100000000000000026432000100000000000000022f7100000000000000000000"
    "0000000000320000000001010100000000000000026163010100000000000000022f70000000000000006400000000000000320100000002"
    "00000000000000010100000000000000027861010100000000000000022f7000000000000000640000000000000032010000000200000001"
    "2a05f2000000000000000001fffffffffffffffe000000000000000300000000000000040000000000000005000000000000000600000000"
    "00000007010000000000000002c3bc0001fffffff8fffffffffffffff7000081a40000000afffffffe0000000b0000000c0000000d000000"
    "0e";

Bytes fromHex(std::string_view hex) {
  Bytes bytes(hex.size() / 2);
  for (size_t i = 0; i < bytes.size(); i++) std::from_chars(&hex[2 * i], &hex[2 * i] + 2, bytes[i], 16);
  return bytes;
}

BlobLoc loc(std::string identifier) {
  return {.blobIdentifier = std::move(identifier), .isPacked = true, .relativePath = "/p", .offset = 100, .length = 50};
}

Node fullNode() {
  Node node;
  node.dataBlobLocs = {loc("d1"),
                       {.blobIdentifier = "d2",
                        .relativePath = "/q",
                        .length = 50,
                        .stretchEncryptionKey = false,
                        .compressionType = BlobLoc::kGzip}};
  node.dataBlobLocs[0].isLargePack = true;
  node.aclBlobLoc = loc("ac");
  node.xattrsBlobLocs = {loc("xa")};
  node.itemSize = 5'000'000'000;
  node.containedFilesCount = 1;
  node.modificationTime = {-2, 3};
  node.changeTime = {4, 5};
  node.creationTime = {6, 7};
  node.userName = "ü";
  node.deleted = true;
  node.mac_st_dev = -8;
  node.mac_st_ino = UINT64_MAX - 8;
  node.mac_st_mode = 0100644;
  node.mac_st_nlink = 10;
  node.mac_st_uid = 4294967294;
  node.mac_st_gid = 11;
  node.mac_st_rdev = 12;
  node.mac_st_flags = 13;
  node.winAttrs = 14;
  node.reparseTag = 15;
  node.reparsePointIsDirectory = true;
  node.addedTime = {16, 17};
  node.documentID = 18;
  node.hasDocumentID = true;
  node.isSparse = true;
  node.sparseLogicalSize = 5'000'000'000;
  node.holes = std::vector<Hole>{{4096, 8192}};
  return node;
}

Tree treeOf(std::initializer_list<std::pair<std::string, Node>> children, uint32_t version = 4) {
  std::vector<Tree::Child> list;
  for (const auto& [name, node] : children) list.push_back({name, std::make_shared<const Node>(node)});
  return Tree(std::move(list), version);
}

Bytes written(const Tree& tree) {
  Bytes bytes;
  EXPECT_TRUE(tree.writeToData(bytes));
  return bytes;
}

TEST(Tree, StoredFormIsThatOfTheFormat) {
  const Tree tree = treeOf({{"f", fullNode()}});
  EXPECT_EQ(written(tree), fromHex(kVersion4));
  EXPECT_EQ(Tree::decode(fromHex(kVersion4)), tree);
  EXPECT_EQ(written(treeOf({{"f", fullNode()}}, 1)), fromHex(kVersion4));
  EXPECT_EQ(written(Tree({})), fromHex("000000040000000000000000"));
}

TEST(Tree, OlderVersionsLackTheirLastFields) {
  Node node = fullNode();
  node.addedTime = {};
  node.documentID = 0;
  node.hasDocumentID = node.isSparse = false;
  node.sparseLogicalSize = 0;
  node.holes = {};
  // The fields that version 4 added are at the end of the bytes, after those that version 3 added.
  Bytes bytes = fromHex(kVersion4);
  bytes.resize(bytes.size() - 54);
  bytes[3] = 3;
  EXPECT_EQ(Tree::decode(bytes), treeOf({{"f", node}}, 3));

  node.reparseTag = 0;
  node.reparsePointIsDirectory = false;
  bytes.resize(bytes.size() - 5);
  bytes[3] = 2;
  EXPECT_EQ(Tree::decode(bytes), treeOf({{"f", node}}, 2));

  node.dataBlobLocs[0].isLargePack = false;
  EXPECT_EQ(Tree::decode(fromHex(kVersion1)), treeOf({{"f", node}}, 1));
}

TEST(Tree, DamagedBytesAreErrors) {
  const Bytes whole = fromHex(kVersion4);
  for (size_t length = 0; length < whole.size(); length++) {
    const auto tree = Tree::decode(ByteView(whole).first(length));
    ASSERT_FALSE(tree) << length;
    EXPECT_EQ(tree.error().code(), -4);
  }
  // Any byte may be damaged, also in counts and lengths. Nothing may crash, or take memory for elements that aren't
  // there.
  for (size_t i = 0; i < whole.size(); i++) {
    Bytes bytes = whole;
    bytes[i] ^= 0xFF;
    (void)Tree::decode(bytes);
  }
}

TEST(Tree, LocationsHaveLimits) {
  const auto decodeWith = [](uint64_t offset, uint64_t length) {
    Node node;
    node.treeBlobLoc = BlobLoc{.blobIdentifier = "t", .offset = offset, .length = length};
    const auto tree = Tree::decode(written(treeOf({{"d", node}})));
    return tree ? "" : tree.error().description();
  };
  EXPECT_EQ(decodeWith(1'000'000'000, 1'000'000'000), "");
  EXPECT_EQ(decodeWith(1'000'000'001, 1'000'000'001), "absurd offset value in BlobLoc");
  EXPECT_EQ(decodeWith(0, 1'000'000'001), "absurd length value in BlobLoc");
}

TEST(Tree, NamesAreStoredByTheirDecomposition) {
  const std::vector<std::string> inOrder = {
      "C", "a",          "ab",     "a\u0301", "\u00E1",  // the last two are canonically equal: by their bytes
      "b", "\U0001F600", "\uFF21",                       // in UTF-16 the first begins with D83D
  };
  std::vector<Tree::Child> children;
  for (const auto& name : inOrder) children.push_back({name, std::make_shared<const Node>()});
  std::ranges::reverse(children);
  const Bytes bytes = written(Tree(std::move(children)));

  std::string_view rest = textOf(bytes);
  for (const auto& name : inOrder) {
    Bytes field;
    StringIO::write(name, field);
    const size_t place = rest.find(textOf(field));
    ASSERT_NE(place, rest.npos) << name;
    rest.remove_prefix(place + field.size());
  }
}

TEST(Tree, RefusesNamesThatAreNotUTF8) {
  Bytes bytes;
  EXPECT_FALSE(treeOf({{"caf\xE9", Node()}, {"a", Node()}}).writeToData(bytes));
  EXPECT_TRUE(bytes.empty());
}

TEST(Tree, FindsChildrenAndSumsThem) {
  Node small, large;
  small.itemSize = 1;
  small.containedFilesCount = 1;
  large.itemSize = 10;
  large.containedFilesCount = 2;
  const Tree tree = treeOf({{"b", small}, {"ü", large}, {"a", small}, {"b", large}});
  EXPECT_EQ(tree.children().size(), 3u);
  EXPECT_EQ(tree.childNodeWithName("b")->itemSize, 10u);
  EXPECT_EQ(tree.childNodeWithName("ü")->itemSize, 10u);
  EXPECT_EQ(tree.childNodeWithName("c"), nullptr);
  EXPECT_EQ(tree.itemSize(), 21u);
  EXPECT_EQ(tree.containedFilesCount(), 5u);
}

TEST(Tree, AbsentHoleListReadsBackEmpty) {
  const Tree tree = treeOf({{"f", Node()}});
  const auto stored = Tree::decode(written(tree));
  EXPECT_NE(stored, tree);
  EXPECT_TRUE(stored->describesSameItemsAs(tree));
  EXPECT_FALSE(stored->describesSameItemsAs(treeOf({{"f", Node().copyWithDeleted(true)}})));
  Node sparse;
  sparse.holes = std::vector<Hole>{{0, 1}};
  EXPECT_FALSE(stored->describesSameItemsAs(treeOf({{"f", sparse}})));
}

TEST(Tree, LocationsShareTheirPath) {
  const auto tree = Tree::decode(written(treeOf({{"a", fullNode()}, {"b", fullNode()}})));
  EXPECT_EQ(&*tree->childNodeWithName("a")->aclBlobLoc->relativePath,
            &*tree->childNodeWithName("b")->xattrsBlobLocs[0].relativePath);
}

TEST(Tree, JSONFormKeepsEverything) {
  Node directory;
  directory.treeBlobLoc = loc("t");
  const Tree tree = treeOf({{"f", fullNode()}, {"d", directory}});
  const auto json = json::parse(bytesOf(tree.jsonText()));
  const auto read = Tree::fromJSON(*json);
  ASSERT_TRUE(read);
  EXPECT_TRUE(read->describesSameItemsAs(tree));
}

TEST(Node, JSONFromElsewhere) {
  const auto node = [](std::string_view text) { return Node::fromJSON(*json::parse(text)); };
  EXPECT_EQ(node(R"({"mac_st_mode": 65956})")->mac_st_mode, 420);
  EXPECT_FALSE(node(R"({"holes": 3})")->holes);
  EXPECT_EQ(*node(R"({"holes": [{"offset": 4096}, {"offset": 1, "length": 2}]})")->holes, (std::vector<Hole>{{1, 2}}));
  EXPECT_THAT(node(R"({"dataBlobLocs": [{"offset": 1}]})").error().description(), HasSubstr("missing blob identifier"));
  EXPECT_FALSE(node(R"({"isTree": true})"));

  const auto bare = node(R"({"aclBlobLoc": {"blobIdentifier": "ab"}})")->aclBlobLoc;
  EXPECT_EQ(*bare, (BlobLoc{.blobIdentifier = "ab", .stretchEncryptionKey = false, .compressionType = 0}));
  EXPECT_EQ(bare->description(), "<ab :0-0>");
  EXPECT_EQ(loc("ab").description(), "<ab /p:100-150,packed>");
}

}  // namespace
}  // namespace kiv
