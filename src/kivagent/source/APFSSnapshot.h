#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/io/Descriptor.h"
#include "model/Volume.h"

namespace kiv {

// A volume as it was at one moment, until the object goes. It lies in a directory of the volume that only the agent's
// user may enter. One that a killed agent left behind goes when the next agent starts, or when it is in the way. Any
// thread may read it.
//
// It is held open and locked, which ends with the process: so none that is in use is ever deleted, not even by another
// agent, and the volume can't be unmounted meanwhile.
class APFSSnapshot final {
 public:
  static constexpr std::string_view errorDomain = "APFSSnapshotErrorDomain";
  static constexpr std::string_view namePrefix = "com_pellworth_kivagent_";  // of all that the agent makes

  // Where a volume can't have one, that is no error: its files are read live.
  static bool isPossible(const Volume& volume);
  static Result<std::shared_ptr<APFSSnapshot>> create(const Volume& volume, const std::string& uniqueIdentifier);
  ~APFSSnapshot();
  Result<> remove();  // before the object goes, for those who want to know whether it could be done

  // Whoever needs space may delete it, and what is read from it then counts as deleted, too.
  Result<> checkExists() const;
  const std::string& path() const { return path_; }
  const std::string& underlyingVolumeMountPoint() const { return volume_; }

  // Those of the agent that are not in use.
  static void deleteAllSnapshotsForMountedVolumes(const std::vector<Volume>& volumes);

 private:
  APFSSnapshot(std::string volume, std::string path) : volume_(std::move(volume)), path_(std::move(path)) {}

  const std::string volume_, path_;
  Descriptor lock_;
  bool isRemoved_ = false;
};

}  // namespace kiv
