#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/io/Descriptor.h"
#include "model/Volume.h"

namespace kiv {

// A volume as it was at one moment. The snapshot lies in a directory of the volume that only the agent's user may
// enter, and is deleted with this object. What a killed agent left behind is deleted when the next agent starts, or
// when it is in the way. Any thread may read the snapshot.
//
// The snapshot is held open and locked, until the process ends at the latest. So a snapshot in use is never deleted,
// not even by another agent, and the volume can't be unmounted meanwhile.
class APFSSnapshot final {
 public:
  static constexpr std::string_view errorDomain = "APFSSnapshotErrorDomain";
  static constexpr std::string_view namePrefix = "com_pellworth_kivagent_";  // of all snapshots that the agent makes

  // Whether the volume can have snapshots. If not, its files are read live, which is no error.
  static bool isPossible(const Volume& volume);
  static Result<std::shared_ptr<APFSSnapshot>> create(const Volume& volume, const std::string& uniqueIdentifier);
  ~APFSSnapshot();
  Result<> remove();  // to be called before the destructor, by those who want to know whether this worked

  // Fails when somebody has deleted the snapshot, to free space for instance: all files in it would seem to be deleted,
  // too.
  Result<> checkExists() const;
  const std::string& path() const { return path_; }
  const std::string& underlyingVolumeMountPoint() const { return volume_; }

  // Deletes the agent's snapshots that are not in use.
  static void deleteAllSnapshotsForMountedVolumes(const std::vector<Volume>& volumes);

 private:
  APFSSnapshot(std::string volume, std::string path) : volume_(std::move(volume)), path_(std::move(path)) {}

  const std::string volume_, path_;
  Descriptor lock_;
  bool isRemoved_ = false;
};

}  // namespace kiv
