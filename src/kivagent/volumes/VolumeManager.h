#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <thread>
#include <vector>

#include "core/base/MainQueue.h"
#include "platform/MountTable.h"
#include "storage/VolumeLookup.h"

namespace kiv {

// Hears on the main queue what happens to volumes.
class VolumeManagerListener {
 public:
  virtual ~VolumeManagerListener() = default;
  virtual void volumeManagerVolumeDidMount(const Volume& volume) = 0;
  virtual void volumeManagerVolumeDidChange(const Volume& from, const Volume& to) = 0;
  virtual void volumeManagerVolumeWillOrDidUnmount(const Volume& volume) = 0;
};

// The live list of mounted volumes. The agent has one, made at its start and gone after the main queue has stopped. Any
// thread may use it.
class VolumeManager final : public VolumeLookup {
 public:
  static constexpr std::string_view errorDomain = "VolumeManagerErrorDomain";

  VolumeManager(MountTable& table, MainQueue& queue, std::chrono::nanoseconds readdDelay = std::chrono::seconds(15));

  // A volume that is mounted in several places is listed once.
  std::vector<Volume> mountedVolumes() const;
  Result<Volume> volumeForDiskIdentifier(const std::string& diskIdentifier) override;
  Result<Volume> volumeForMountPoint(const std::string& mountPoint) override;
  Result<Volume> volumeForPath(const std::string& path) override;

  // These wait for the main queue. A listener that was removed is not called any more.
  void addListener(VolumeManagerListener& listener);
  void removeListener(VolumeManagerListener& listener);

  // For systems that announce an unmount. If the volume is still there after a while, it counts as mounted again. Linux
  // tells only afterwards, through the mount table.
  void volumeWillUnmount(const std::string& mountPoint);

  // Reads the mount table at once. False if that failed.
  bool reload();

 private:
  struct Entry {
    Volume volume;
    bool isRepeated = false;  // the same file system, mounted elsewhere, is in the list already
  };
  using Entries = std::vector<Entry>;
  static Entries entriesOf(const std::vector<MountedFileSystem>& table);
  static const Volume* find(const Entries& entries, const std::string Volume::*field, const std::string& value);

  std::shared_ptr<const Entries> entries() const;
  std::optional<Volume> lookUp(const std::string Volume::*field, const std::string& value);
  bool reloadAfterLookupMiss();
  void publish(Entries entries);
  void tellListeners();

  MountTable& table_;
  MainQueue& queue_;
  const std::chrono::nanoseconds readdDelay_;
  std::mutex reloadMutex_;    // held from reading the table to publishing it, or an older table could win
  mutable std::mutex mutex_;  // guards entries_ and lastLookupMissReloadTime_
  std::shared_ptr<const Entries> entries_;
  std::optional<std::chrono::steady_clock::time_point> lastLookupMissReloadTime_;
  // On the main queue only:
  std::set<VolumeManagerListener*> listeners_;
  std::shared_ptr<const Entries> told_;  // what listeners know
  std::jthread watcher_;                 // declared last: it uses all the others
};

}  // namespace kiv
