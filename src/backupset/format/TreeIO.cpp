#include "backupset/format/TreeIO.h"

#include "core/base/WithinMemory.h"

namespace kiv {

Result<> TreeInput::willTake(size_t bytes) {
  taken_ += bytes;
  if (fitsInMemory(taken_)) return {};
  return fail("TreeErrorDomain", -1, "the tree is larger than this computer can hold");
}

Result<Shared<std::string>> TreeInput::sharedText() {
  const auto text = TRY(StringIO::readInPlace(stream));
  if (!text) return Shared<std::string>();
  auto& shared = texts_[*text];
  if (!shared) shared = std::string(*text);
  return shared;
}

}  // namespace kiv
