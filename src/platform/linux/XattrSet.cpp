#include "platform/XattrSet.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/xattr.h>

#include <cstring>

#include "core/base/Utf8.h"
#include "core/io/Descriptor.h"
#include "core/io/FieldIO.h"
#include "core/io/SystemCall.h"

namespace kiv {
namespace {

constexpr std::string_view kErrorDomain = "XattrSetErrorDomain";
constexpr std::string_view kHeader = "XAttrSetV002";

bool holdsACL(std::string_view name) {
  return name == "system.posix_acl_access" || name == "system.posix_acl_default";
}

}  // namespace

Result<XattrSet> XattrSet::fromPath(const std::string& path) {
  const Descriptor item(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!item && errno == ENOENT) return fail(kErrorDomain, code::kNotFound, path + " not found");
  if (!item) return callFailed("open", path, "failed to open " + path);
  return fromItem(item.get(), path);
}

Result<XattrSet> XattrSet::fromItem(int item, const std::string& path) {
  const std::string held = heldPath(item);
  const auto failure = [&](const std::string& text) -> Result<XattrSet> {
    if (errno == ENOTSUP) return XattrSet();
    return callFailed("listxattr", path, text);
  };
  // Nearly every file has no attributes, and needs only this call.
  const ssize_t size = listxattr(held.c_str(), nullptr, 0);
  if (size < 0) return failure(fmt::format("failed to get size of extended attributes of {}", path));
  XattrSet set;
  if (size == 0) return set;

  // The system's own limits, so that nothing can outgrow its buffer between two calls.
  char names[XATTR_LIST_MAX];
  uint8_t value[XATTR_SIZE_MAX];
  const ssize_t length = listxattr(held.c_str(), names, sizeof names);
  if (length < 0) return failure(fmt::format("failed to list extended attributes of {} ({} bytes)", path, size));

  for (const char* name = names; name < names + length; name += std::strlen(name) + 1) {
    if (holdsACL(name)) continue;
    if (!isUTF8(name)) {
      LOG_ERROR("skipping xattrs {} of {}: its name is not UTF-8", name, path);
      continue;
    }
    const ssize_t valueLength = getxattr(held.c_str(), name, value, sizeof value);
    if (valueLength < 0) {
      LOG_ERROR("{}", posixError(errno, fmt::format("skipping xattrs {} of {}", name, path)));
      continue;
    }
    set.values_.emplace(name, Bytes(value, value + valueLength));
  }
  return set;
}

Result<XattrSet> XattrSet::fromData(ByteView data) {
  DataInputStream in(data, "xattrs");
  uint8_t header[kHeader.size()];
  TRY(in.readExactly(ByteSpan(header)));
  if (textOf(header) != kHeader) return fail(kErrorDomain, -1, "invalid XattrSet header");

  XattrSet set;
  for (uint64_t left = TRY(IntegerIO::readUInt64(in)); left > 0; --left) {
    auto name = TRY(StringIO::read(in));
    auto value = TRY(DataIO::read(in));
    if (name)
      set.values_.insert_or_assign(std::move(*name), std::move(value));
    else
      LOG_WARN("skipping an extended attribute without a name");
  }
  return set;
}

Bytes XattrSet::toData() const {
  const ByteView header = bytesOf(kHeader);
  Bytes data(header.begin(), header.end());
  IntegerIO::writeUInt64(values_.size(), data);
  for (const auto& [name, value] : values_) {
    StringIO::write(name, data);
    DataIO::write(value, data);
  }
  return data;
}

std::vector<std::string> XattrSet::names() const {
  std::vector<std::string> names;
  for (const auto& [name, value] : values_) names.push_back(name);
  return names;
}

const Bytes* XattrSet::valueForName(std::string_view name) const {
  const auto found = values_.find(name);
  return found == values_.end() ? nullptr : &found->second;
}

XattrSet XattrSet::without(std::string_view name) && {
  if (const auto found = values_.find(name); found != values_.end()) values_.erase(found);
  return std::move(*this);
}

std::string XattrSet::linuxName(std::string_view name) {
  for (const std::string_view space : {"user.", "trusted.", "security.", "system.", "btrfs."})
    if (name.starts_with(space)) return std::string(name);
  return "user." + std::string(name);
}

}  // namespace kiv
