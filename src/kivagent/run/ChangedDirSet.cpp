#include "kivagent/run/ChangedDirSet.h"

#include <fmt/format.h>

#include "core/base/Text.h"

namespace kiv {

namespace {
// Some 20 MB. To remember more costs more than to look at every directory once.
constexpr size_t kMostEntries = 200'000;
}  // namespace

void ChangedDirSet::addSubtreeRealPath(std::string_view path) {
  add(slashed(path), true);
}

void ChangedDirSet::addScanDirectoryRealPath(std::string_view path) {
  add(slashed(path), false);
}

void ChangedDirSet::unionChangedDirSet(const ChangedDirSet& other) {
  for (const auto& [path, isSubtree] : other.entries_) add(path, isSubtree);
}

ChangedDirSet ChangedDirSet::seenFrom(std::string_view path, std::string_view realPath) const {
  const std::string there = slashed(path), real = slashed(realPath);
  ChangedDirSet seen;
  if (subtreeAround(real) != entries_.end()) seen.add(there, true);
  for (auto entry = entries_.lower_bound(real); entry != entries_.end() && entry->first.starts_with(real); ++entry)
    seen.add(there + entry->first.substr(real.size()), entry->second);
  return seen;
}

ChangedDirSet::Entries::const_iterator ChangedDirSet::subtreeAround(std::string_view slashedPath) const {
  auto next = entries_.upper_bound(slashedPath);
  if (next == entries_.begin()) return entries_.end();
  const auto entry = --next;
  return entry->second && slashedPath.starts_with(entry->first) ? entry : entries_.end();
}

void ChangedDirSet::add(const std::string& slashedPath, bool isSubtree) {
  if (subtreeAround(slashedPath) != entries_.end()) return;
  if (isSubtree) {
    auto entry = entries_.lower_bound(slashedPath);
    while (entry != entries_.end() && entry->first.starts_with(slashedPath)) entry = entries_.erase(entry);
  }
  entries_[slashedPath] = isSubtree;
  if (entries_.size() > kMostEntries) entries_ = {{"/", true}};
}

bool ChangedDirSet::realPathIsChanged(std::string_view path) const {
  const std::string slashedPath = slashed(path);
  const auto next = entries_.lower_bound(slashedPath);
  return (next != entries_.end() && next->first.starts_with(slashedPath)) ||
         subtreeAround(slashedPath) != entries_.end();
}

std::string ChangedDirSet::description() const {
  std::string text;
  size_t count = 0;
  for (const auto& [path, isSubtree] : entries_) {
    if (++count > 100) return text + fmt::format(" and {} more", entries_.size() - 100);
    text.append(count > 1 ? ", " : "").append(path).append(isSubtree ? " (subtree)" : "");
  }
  return text;
}

}  // namespace kiv
