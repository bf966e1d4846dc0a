/*
 * Keeps a list of mounted volumes in step with the mount table and tells listeners what changed.
 * reload reads the table, entriesOf turns it into entries, and publish swaps in the new list and
 * posts tellListeners to the main queue. A published list is not changed any more, so look-ups
 * take a shared pointer to it and search without a lock. Reloads come from the watcher thread,
 * from look-ups that found nothing, and some time after an announced unmount.
 */
#include "kivagent/volumes/VolumeManager.h"

#include <algorithm>
#include <tuple>

#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

// Escapes all but the characters that may stand in the user part of a URL.
std::string percentEncoded(std::string_view text) {
  std::string encoded;
  for (const char c : text)
    encoded += std::string_view("!$&'()*+,;=").contains(c) ? std::string(1, c)
                                                           : stringByEscapingURLCharacters(std::string_view(&c, 1));
  return encoded;
}

Volume volumeOf(const MountedFileSystem& mounted) {
  const std::string& mountPoint = mounted.mountPoint;
  // A source such as /dev/sda1 is shortened to sda1, while one that doesn't begin with /dev/ stays
  // as it is.
  Volume volume{
      .volumeUUID = mounted.uuid,
      .volumeName = mounted.label.value_or(lastPathComponent(mountPoint)),
      .mountPoint = mountPoint,
      .fileSystem = mounted.source.substr(mounted.source.starts_with("/dev/") ? 5 : 0),
      .fsTypeName = mounted.type,
      .device = static_cast<int32_t>(mounted.device),
      .owner = mounted.owner,
      .isMountedDMG = mounted.isDiskImage,
      .isLocallyAttachedDisk = mounted.isLocal,
      .dontBrowse = mounted.isHidden || mountPoint.starts_with(KivAgentConstants::shared().applicationSupportDir),
      .readOnly = mounted.readOnly};
  // Subvolumes share the UUID of their file system, so that each needs its path besides.
  if (volume.volumeUUID && mounted.root != "/") *volume.volumeUUID += mounted.root;
  // The root has a fixed identifier, whatever its UUID. Others without a UUID go by their mount
  // point, so they count as another volume when mounted elsewhere.
  volume.diskIdentifier = mountPoint == "/" ? "ROOT" : percentEncoded(volume.volumeUUID.value_or(mountPoint));
  return volume;
}

}  // namespace

VolumeManager::VolumeManager(MountTable& table, MainQueue& queue, std::chrono::nanoseconds readdDelay)
    : table_(table), queue_(queue), readdDelay_(readdDelay) {
  const auto mounted = table_.read();
  if (!mounted) LOG_ERROR("error reading volume list: {}", mounted.error());
  // Both start with the same list, so listeners don't hear of volumes that were there before. If
  // the table could not be read, entriesOf still puts in an entry for the root.
  entries_ = told_ = std::make_shared<Entries>(entriesOf(mounted.value_or(std::vector<MountedFileSystem>())));
  for (const Entry& entry : *told_) LOG_INFO("volume already mounted: {}", entry.volume.description());
  watcher_ = std::jthread([this](std::stop_token stop) {
    while (table_.waitForChange(stop)) reload();
  });
}

// Repeated mounts are left out here, but look-ups by mount point or path still find them.
std::vector<Volume> VolumeManager::mountedVolumes() const {
  std::vector<Volume> volumes;
  for (const Entry& entry : *entries())
    if (!entry.isRepeated) volumes.push_back(entry.volume);
  return volumes;
}

Result<Volume> VolumeManager::volumeForDiskIdentifier(const std::string& diskIdentifier) {
  if (auto volume = lookUp(&Volume::diskIdentifier, diskIdentifier)) return *std::move(volume);
  return fail(errorDomain, code::kNotFound, "volume not found with disk identifier " + diskIdentifier);
}

Result<Volume> VolumeManager::volumeForMountPoint(const std::string& mountPoint) {
  if (auto volume = lookUp(&Volume::mountPoint, mountPoint)) return *std::move(volume);
  return fail(errorDomain, code::kNotFound, "volume not found at mount point " + mountPoint);
}

Result<Volume> VolumeManager::volumeForPath(const std::string& path) {
  // found points into this list, so it must be held until the volume is copied, even if a newer
  // list is published meanwhile.
  const auto all = entries();
  const Volume* found = find(*all, &Volume::mountPoint, "/");  // always there
  for (const Entry& entry : *all) {
    const std::string& mountPoint = entry.volume.mountPoint;
    // The longest mount point wins: with / and /home mounted, /home/a belongs to /home. The root
    // is the fallback, so this look-up doesn't fail.
    if (mountPoint.size() > found->mountPoint.size() && isAtOrBelow(path, mountPoint)) found = &entry.volume;
  }
  return *found;
}

void VolumeManager::addListener(VolumeManagerListener& listener) {
  // listeners_ has no mutex. It is changed on the main queue, where tellListeners reads it.
  queue_.runAndWait([&] { listeners_.insert(&listener); });
}

void VolumeManager::removeListener(VolumeManagerListener& listener) {
  queue_.runAndWait([&] { listeners_.erase(&listener); });
}

void VolumeManager::volumeWillUnmount(const std::string& mountPoint) {
  if (mountPoint == "/") return;  // look-ups count on its entry
  {
    // Held while the list is copied, changed and published, or a reload in between would be
    // overwritten with older entries.
    std::lock_guard lock(reloadMutex_);
    Entries remaining = *entries();
    std::erase_if(remaining, [&](const Entry& entry) { return entry.volume.mountPoint == mountPoint; });
    publish(std::move(remaining));
  }
  queue_.after(readdDelay_, [this] { reload(); });
}

VolumeManager::Entries VolumeManager::entriesOf(const std::vector<MountedFileSystem>& table) {
  Entries entries;
  // Exports of one server may share a device number.
  std::set<std::tuple<dev_t, std::string, std::string>> seen;
  for (const MountedFileSystem& mounted : table) {
    // A file system that shows up again with the same root directory is a repeat, while another
    // subvolume or a bind mount of a subdirectory has a different root and counts as new. The
    // entry for / is never marked, so mountedVolumes lists it in any case.
    const bool isNew = seen.emplace(mounted.device, mounted.source, mounted.root).second;
    entries.push_back({volumeOf(mounted), !isNew && mounted.mountPoint != "/"});
  }
  // After chroot, the table may lack the file system of the root directory.
  if (!find(entries, &Volume::mountPoint, "/")) entries.insert(entries.begin(), {volumeOf({.mountPoint = "/"})});
  return entries;
}

// Gives the first match, as a pointer into entries that lasts no longer than they do.
const Volume* VolumeManager::find(const Entries& entries, const std::string Volume::*field, const std::string& value) {
  const auto found = std::ranges::find_if(entries, [&](const Entry& entry) { return entry.volume.*field == value; });
  return found == entries.end() ? nullptr : &found->volume;
}

std::shared_ptr<const VolumeManager::Entries> VolumeManager::entries() const {
  std::lock_guard lock(mutex_);
  return entries_;
}

std::optional<Volume> VolumeManager::lookUp(const std::string Volume::*field, const std::string& value) {
  auto all = entries();
  const Volume* found = find(*all, field, value);
  if (!found && reloadAfterLookupMiss()) {
    all = entries();
    found = find(*all, field, value);
  }
  return found ? std::optional(*found) : std::nullopt;
}

// The time is noted before the table is read, so that threads that miss at the same moment cause
// one reload, and a failed one counts too. Misses at 0, 10 and 40 seconds reload at 0 and 40. The
// lock must be gone before reload, as publish takes the same mutex.
bool VolumeManager::reloadAfterLookupMiss() {
  {
    std::lock_guard lock(mutex_);
    const auto time = std::chrono::steady_clock::now();
    if (lastLookupMissReloadTime_ && time - *lastLookupMissReloadTime_ < std::chrono::seconds(30)) return false;
    lastLookupMissReloadTime_ = time;
  }
  LOG_INFO("volume lookup miss; reloading mounted-volumes list");
  return reload();
}

bool VolumeManager::reload() {
  std::lock_guard lock(reloadMutex_);
  const auto table = table_.read();
  // The last good list stays in use when the table can't be read.
  if (!table) {
    LOG_ERROR("error reading volume list: {}", table.error());
    return false;
  }
  publish(entriesOf(*table));
  return true;
}

void VolumeManager::publish(Entries entries) {
  {
    std::lock_guard lock(mutex_);
    entries_ = std::make_shared<Entries>(std::move(entries));
  }
  // tellListeners takes the list that is current when it runs. If two lists are published before
  // that, the first call tells the whole difference and the second finds nothing new.
  queue_.post([this] { tellListeners(); });
}

void VolumeManager::tellListeners() {
  const auto tell = [this](auto event, const auto&... volumes) {
    // The loop goes over a copy, since a listener may add or remove some while it is called.
    for (VolumeManagerListener* listener : std::set(listeners_))
      if (listeners_.contains(listener)) (listener->*event)(volumes...);  // another one may have removed it
  };
  const auto current = entries();
  // What listeners know is replaced before they are called, and before keeps the old list alive
  // for the comparison.
  const auto before = std::exchange(told_, current);
  // Volumes that went are told before those that came. If another volume now has the same mount
  // point, listeners hear of the old one's unmount first, and then of the new one's mount.
  for (const auto& [volume, _] : *before) {
    const Volume* now = find(*current, &Volume::mountPoint, volume.mountPoint);
    if (now && now->diskIdentifier == volume.diskIdentifier) continue;
    LOG_INFO("volume will or did unmount: {}", volume.description());
    tell(&VolumeManagerListener::volumeManagerVolumeWillOrDidUnmount, volume);
  }
  for (const auto& [volume, _] : *current) {
    const Volume* old = find(*before, &Volume::mountPoint, volume.mountPoint);
    if (!old || old->diskIdentifier != volume.diskIdentifier) {
      LOG_INFO("volume did mount: {}", volume.description());
      tell(&VolumeManagerListener::volumeManagerVolumeDidMount, volume);
    } else if (*old != volume) {
      LOG_INFO("volume did change: {}", volume.mountPoint);
      tell(&VolumeManagerListener::volumeManagerVolumeDidChange, *old, volume);
    }
  }
}

}  // namespace kiv
