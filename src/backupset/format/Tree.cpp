#include "backupset/format/Tree.h"

#include <unicode/normalizer2.h>

#include <algorithm>
#include <functional>
#include <ranges>

#include "backupset/format/TreeIO.h"
#include "core/base/Utf8.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "TreeErrorDomain";

bool isASCII(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

bool equalChildren(const Tree& a, const Tree& b, auto equalNodes) {
  return a.version() == b.version() &&
         std::ranges::equal(a.children(), b.children(), [&](const Tree::Child& left, const Tree::Child& right) {
           return left.name == right.name && equalNodes(*left.node, *right.node);
         });
}

// The stored order: the UTF-16 units of the names' canonical decompositions, and their bytes where those are equal.
Result<std::vector<const Tree::Child*>> inStoredOrder(const std::vector<Tree::Child>& children) {
  std::vector<const Tree::Child*> order;
  for (const Tree::Child& child : children) order.push_back(&child);
  if (std::ranges::all_of(children, isASCII, &Tree::Child::name)) return order;  // for these it is the order of bytes

  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* decomposition = icu::Normalizer2::getNFDInstance(status);
  std::vector<std::pair<icu::UnicodeString, const Tree::Child*>> keys;
  for (const Tree::Child& child : children) {
    if (!isUTF8(child.name)) return fail(kErrorDomain, -1, "file name is not UTF-8: " + child.name);
    if (U_SUCCESS(status))
      keys.emplace_back(decomposition->normalize(icu::UnicodeString::fromUTF8(child.name), status), &child);
  }
  if (U_FAILURE(status)) return fail(kErrorDomain, -1, std::string("can't order names: ") + u_errorName(status));
  std::ranges::stable_sort(keys, [](const auto& a, const auto& b) { return a.first.compare(b.first) < 0; });
  std::ranges::transform(keys, order.begin(), [](const auto& key) { return key.second; });
  return order;
}

}  // namespace

Tree::Tree(std::vector<Child> children, uint32_t version) : version_(version), children_(std::move(children)) {
  if (std::ranges::adjacent_find(children_, std::greater_equal(), &Child::name) == children_.end()) return;
  std::ranges::stable_sort(children_, {}, &Child::name);
  // Goes from the end, so that the later of two children with one name stays.
  const auto dropped = std::ranges::unique(children_ | std::views::reverse, {}, &Child::name);
  children_.erase(children_.begin(), dropped.begin().base());
}

std::shared_ptr<const Node> Tree::childNodeWithName(std::string_view name) const {
  const auto found = std::ranges::lower_bound(children_, name, {}, &Child::name);
  return found != children_.end() && found->name == name ? found->node : nullptr;
}

uint64_t Tree::itemSize() const {
  uint64_t sum = 0;
  for (const Child& child : children_) sum += child.node->itemSize;
  return sum;
}

uint64_t Tree::containedFilesCount() const {
  uint64_t sum = 0;
  for (const Child& child : children_) sum += child.node->containedFilesCount;
  return sum;
}

bool Tree::operator==(const Tree& other) const {
  return equalChildren(*this, other, std::equal_to());
}

bool Tree::describesSameItemsAs(const Tree& other) const {
  return equalChildren(*this, other, std::mem_fn(&Node::describesSameItemAs));
}

Result<Tree> Tree::decode(ByteView bytes) {
  TreeInput from(bytes);
  from.version = TRY(IntegerIO::readUInt32(from.stream));
  std::vector<Child> children;
  for (uint64_t left = TRY(IntegerIO::readUInt64(from.stream)); left > 0; left--) {
    TRY(from.willTake(sizeof(Child) + sizeof(Node)));
    auto name = TRY(StringIO::read(from.stream));
    // If the child were left out, clean-up would take its data for unreferenced.
    if (!name) return fail(kErrorDomain, -1, "missing file name");
    Node node = TRY(Node::read(from));
    children.push_back({*std::move(name), std::make_shared<const Node>(std::move(node))});
  }
  return Tree(std::move(children), from.version);
}

Result<> Tree::writeToData(Bytes& to) const {
  const auto order = TRY(inStoredOrder(children_));
  // A file takes about 512 bytes. In large directories, growing by doubling costs several times as much as the writing.
  to.reserve(to.size() + 12 + 512 * order.size());
  IntegerIO::writeUInt32(kCurrentVersion, to);  // nodes are written with all their fields
  IntegerIO::writeUInt64(order.size(), to);
  for (const Child* child : order) {
    StringIO::write(child->name, to);
    child->node->write(to);
  }
  return {};
}

Result<Tree> Tree::fromJSON(const Json& json) {
  std::vector<Child> children;
  if (auto nodes = json::object(json, "childNodesByName")) {
    for (const auto& [name, value] : nodes->items()) {
      Node node = TRY(Node::fromJSON(value));
      children.push_back({name, std::make_shared<const Node>(std::move(node))});
    }
  }
  return Tree(std::move(children), static_cast<uint32_t>(json::unsignedInteger(json, "version").value_or(0)));
}

std::string Tree::jsonText() const {
  std::string text = "{\"childNodesByName\":{";
  text.reserve(100 + 2000 * children_.size());  // twice what a file takes; the unused rest takes no memory
  for (const Child& child : children_) {
    if (text.back() != '{') text += ',';
    text.append(json::write(child.name)).append(":").append(json::write(child.node->toJSON()));
  }
  text.append("},\"version\":").append(std::to_string(version_)).append("}");
  return text;
}

}  // namespace kiv
