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

  // Whether a backup must look into the directory: it changed, or something below it, or all that is around it.
  bool realPathIsChanged(std::string_view path) const;
  bool containsRootDirectory() const { return subtreeAround("/") != entries_.end(); }

  size_t size() const { return entries_.size(); }
  std::string description() const;  // for the log: at most a hundred of them

 private:
  // Whether the whole subtree counts, by slashed path, so that a path begins like all that it lies in. A subtree
  // stands for everything below it: there are no entries there, and the one around a path is its neighbour.
  using Entries = std::map<std::string, bool, std::less<>>;

  Entries::const_iterator subtreeAround(std::string_view slashedPath) const;
  void add(const std::string& slashedPath, bool isSubtree);

  Entries entries_;
};

}  // namespace kiv
