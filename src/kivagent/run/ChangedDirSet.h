#pragma once

#include <map>
#include <string>
#include <string_view>

namespace kiv {

// The directories that changed since some moment, by real path. A plain value.
class ChangedDirSet final {
 public:
  void addSubtreeRealPath(std::string_view path);        // the directory and all below it
  void addScanDirectoryRealPath(std::string_view path);  // only its own entries
  void unionChangedDirSet(const ChangedDirSet& other);
  // The changes at and below the directory, as they are seen from another path that leads there through links.
  ChangedDirSet seenFrom(std::string_view path, std::string_view realPath) const;

  // Whether a backup must look into the directory: it has changed, or something below it, or a subtree around it.
  bool realPathIsChanged(std::string_view path) const;
  bool containsRootDirectory() const { return subtreeAround("/") != entries_.end(); }

  size_t size() const { return entries_.size(); }
  std::string description() const;  // for the log: a hundred paths at most

 private:
  // The changed directories. The value says whether all below the directory counts as changed, too: such a subtree has
  // no entries in it. Paths end with a slash, so that a directory's path is the beginning of all paths in it, and of no
  // others. So the subtree around a path is the last entry up to that path.
  using Entries = std::map<std::string, bool, std::less<>>;

  Entries::const_iterator subtreeAround(std::string_view slashedPath) const;
  void add(const std::string& slashedPath, bool isSubtree);

  Entries entries_;
};

}  // namespace kiv
