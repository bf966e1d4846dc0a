#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "backupset/format/Node.h"

namespace kiv {

// The listing of one backed-up directory: its entries by name. Never changed once made; any thread may read it.
//
//   version      UInt32    which fields of nodes and locations are there
//   child count  UInt64
//   per child    name (StringIO), node
class Tree final {
 public:
  static constexpr uint32_t kCurrentVersion = 4;
  struct Child {
    std::string name;
    std::shared_ptr<const Node> node;  // trees and records share nodes
  };

  // The children may be in any order. Of two children with one name, the later stays.
  explicit Tree(std::vector<Child> children, uint32_t version = kCurrentVersion);

  uint32_t version() const { return version_; }
  const std::vector<Child>& children() const { return children_; }             // ordered by the names' bytes
  std::shared_ptr<const Node> childNodeWithName(std::string_view name) const;  // null when there is none
  uint64_t itemSize() const;
  uint64_t containedFilesCount() const;

  bool operator==(const Tree& other) const;
  // Compares nodes with describesSameItemAs(), for a tree that was read back from storage.
  bool describesSameItemsAs(const Tree& other) const;

  static Result<Tree> decode(ByteView bytes);
  // Appends the stored form, always of the current version. Fails when a name is not UTF-8, which the format has no
  // place for.
  Result<> writeToData(Bytes& to) const;
  static Result<Tree> fromJSON(const Json& json);
  // Writes the text child by child: a large directory as one JSON value would take ten times as much memory.
  std::string jsonText() const;

 private:
  uint32_t version_;
  std::vector<Child> children_;
};

}  // namespace kiv
