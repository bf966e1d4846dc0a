#pragma once

#include <string>

#include "core/base/Date.h"

namespace kiv {

// A name beside the one that is wanted. What has it goes, unless it was moved.
class TemporaryName {
 public:
  explicit TemporaryName(int directory);
  ~TemporaryName();
  TemporaryName(const TemporaryName&) = delete;

  const char* text() const { return name_.c_str(); }
  bool moveTo(const char* name, unsigned flags);

  // Removes the files and links that had such a name in the directory before the date, when their restore was killed.
  // Not directories: whoever owns this one could give the name to somebody else's.
  static void removeOld(int directory, Date before);

 private:
  const int directory_;
  const std::string name_;
  bool isGone_ = false;
};

}  // namespace kiv
