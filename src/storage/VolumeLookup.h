#pragma once

#include <string>

#include "core/base/Result.h"
#include "model/Volume.h"

namespace kiv {

// What storage locations in folders need to know of mounted volumes. The agent implements it; any thread may ask. "/"
// and the identifier "ROOT" are always found; a volume that is not mounted is -2.
class VolumeLookup {
 public:
  virtual ~VolumeLookup() = default;
  virtual Result<Volume> volumeForDiskIdentifier(const std::string& diskIdentifier) = 0;
  virtual Result<Volume> volumeForMountPoint(const std::string& mountPoint) = 0;
  virtual Result<Volume> volumeForPath(const std::string& path) = 0;  // the one that holds the path
};

}  // namespace kiv
