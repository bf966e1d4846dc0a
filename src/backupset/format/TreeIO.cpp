#include "backupset/format/TreeIO.h"

#include "core/base/Utf8.h"

namespace kiv {

Result<Shared<std::string>> TreeInput::sharedText() {
  const auto text = TRY(StringIO::readInPlace(stream));
  if (!text) return Shared<std::string>();
  auto& shared = texts_[*text];
  if (!shared) shared = std::string(*text);
  return shared;
}

}  // namespace kiv
