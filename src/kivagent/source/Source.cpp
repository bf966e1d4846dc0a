/*
 * Builds the path of a directory's entry from the names of its parents, up to the nearest kept
 * path.
 */
#include "kivagent/source/Source.h"

#include <ranges>

namespace kiv {

Source::Directory::Directory(Directory* parent, std::string name)
    : parent_(parent), name_(std::move(name)), depth_(parent ? parent->depth_ + 1 : 0) {
  if (depth_ > 0 && depth_ % 100 == 0) path_ = path();
}

std::string Source::Directory::pathOf(const std::string& name) const {
  std::vector<const std::string*> names{&name};
  const Directory* directory = this;
  // From level 250, this collects the names up to level 201 and stops at the path kept by level
  // 200.
  for (; directory->parent_ && directory->path_.empty(); directory = directory->parent_)
    names.push_back(&directory->name_);
  std::string path = directory->path_;
  for (const std::string* part : std::views::reverse(names)) path.append("/").append(*part);
  return path;
}

}  // namespace kiv
