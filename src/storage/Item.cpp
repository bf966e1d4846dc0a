#include "storage/Item.h"

#include <fmt/format.h>

namespace kiv {

std::string Item::description() const {
  return fmt::format("<Item: name={},id={},isDir={},fileSize={}>", name, itemId, isDirectory ? "YES" : "NO", fileSize);
}

}  // namespace kiv
