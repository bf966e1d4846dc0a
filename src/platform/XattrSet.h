#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// The extended attributes of one item: names as the system gives them, values possibly empty. ACLs, which Linux keeps
// among the attributes, are left out: FileACL carries them. Immutable. Its stored form:
//
//   "XAttrSetV002"   12 bytes
//   count            UInt64
//   count times      name (StringIO), value (DataIO)
class XattrSet final {
 public:
  XattrSet() = default;

  // The attributes of a symbolic link are its own. A missing item is -2; a file system without attributes gives an
  // empty set, and an attribute that cannot be read is left out.
  static Result<XattrSet> fromPath(const std::string& path);
  // The same for an item that is held open, for which O_PATH is enough; the path is for messages.
  static Result<XattrSet> fromItem(int item, const std::string& path);
  static Result<XattrSet> fromData(ByteView data);
  Bytes toData() const;

  size_t count() const { return values_.size(); }
  std::vector<std::string> names() const;
  const Bytes* valueForName(std::string_view name) const;  // null when there is none
  XattrSet without(std::string_view name) &&;

  // The name under which Linux can store an attribute that may come from another system: "user." goes before a name
  // without a namespace of Linux.
  static std::string linuxName(std::string_view name);

 private:
  std::map<std::string, Bytes, std::less<>> values_;
};

}  // namespace kiv
