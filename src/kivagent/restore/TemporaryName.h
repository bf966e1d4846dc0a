#pragma once

#include <string>

#include "core/base/Date.h"

namespace kiv {

// A name for an item that is written beside its place, and then moved there. The destructor deletes the item if it
// still has the temporary name.
class TemporaryName {
 public:
  explicit TemporaryName(int directory);
  ~TemporaryName();
  TemporaryName(const TemporaryName&) = delete;

  const char* text() const { return name_.c_str(); }
  bool moveTo(const char* name, unsigned flags);

  // Removes files and links in the directory that have such names and are older than the date: their restore was
  // killed. Directories stay: whoever owns `directory` could have given such a name to somebody else's directory.
  static void removeOld(int directory, Date before);

 private:
  const int directory_;
  const std::string name_;
  bool isGone_ = false;
};

}  // namespace kiv
