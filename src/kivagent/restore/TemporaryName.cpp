#include "kivagent/restore/TemporaryName.h"

#include <dirent.h>
#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include <memory>

#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "platform/FileStatus.h"

namespace kiv {

constexpr size_t kRandomLength = 12;  // other writers' temporary names have another length

TemporaryName::TemporaryName(int directory)
    : directory_(directory), name_(std::string(kTemporaryPrefix) + stringWithRandomCharacters(kRandomLength)) {}

TemporaryName::~TemporaryName() {
  if (!isGone_) ::unlinkat(directory_, name_.c_str(), 0);
}

bool TemporaryName::moveTo(const char* name, unsigned flags) {
  if (::renameat2(directory_, text(), directory_, name, flags) != 0) return false;
  isGone_ = flags != 0;  // a plain rename leaves both names when they are those of one file
  return true;
}

void TemporaryName::removeOld(int directory, Date before) {
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(
      ::fdopendir(::openat(directory, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)), ::closedir);
  while (const dirent* entry = entries ? ::readdir(entries.get()) : nullptr) {
    const std::string_view name = entry->d_name;
    if (name.size() != kTemporaryPrefix.size() + kRandomLength || !name.starts_with(kTemporaryPrefix)) continue;
    const auto status = FileStatus::ofItem(directory, std::string(name));
    if (status && dateFromTimespec(status->changeTime) < before) ::unlinkat(directory, entry->d_name, 0);
  }
}

}  // namespace kiv
