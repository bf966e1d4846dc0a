#include "storage/shares/UNCVolumeFactory.h"

#include <algorithm>
#include <filesystem>
#include <ranges>
#include <vector>

#include "core/base/Sleep.h"
#include "core/crypto/Random.h"

namespace kiv {

// The mount table has paths without links.
static std::string withoutLinks(const std::string& path) {
  std::error_code error;
  const auto real = std::filesystem::weakly_canonical(path, error);
  return error ? path : real.string();
}

UNCVolumeFactory::UNCVolumeFactory(ShareMounter& mounter, const std::string& mountsDir,
                                   std::chrono::nanoseconds idleTime)
    : mounter_(mounter),
      mountsDir_(withoutLinks(mountsDir)),
      idleTime_(idleTime),
      unmounter_([this](std::stop_token stop) { unmountIdleVolumes(stop); }) {}

Result<> UNCVolumeFactory::checkUNCPath(const std::string& uncPath) {
  if (!uncPath.starts_with("//"))
    return fail(UNCVolume::errorDomain, -1, "unexpected network volume path (doesn't start with //): " + uncPath);
  // A colon separates the share from the folder in it, in the paths of storage locations.
  bool isValid = uncPath.find_first_of(std::string_view(":\0", 2)) == uncPath.npos;
  int count = 0;
  for (const auto part : std::views::split(std::string_view(uncPath).substr(2), '/')) {
    const std::string_view component(part.begin(), part.end());
    if (component.empty() || component == "." || component == "..") isValid = false;
    ++count;
  }
  if (!isValid || count < 2) return fail(UNCVolume::errorDomain, -1, "not the path of a network share: " + uncPath);
  return {};
}

Result<std::shared_ptr<UNCVolume>> UNCVolumeFactory::acquire(const NetworkShare& share) {
  TRY(checkUNCPath(share.uncPath));
  UNCVolume* volume;
  {
    const std::lock_guard lock(mutex_);
    auto& known = byUNCPath_[share.uncPath];
    if (!known) {
      // The path becomes a single name, so that no share is mounted inside another.
      std::string name = share.uncPath.substr(2);
      std::ranges::replace(name, '/', ':');
      known = std::make_unique<UNCVolume>(share.uncPath, mountsDir_ + "/" + name, mounter_);
    }
    volume = known.get();
  }
  TRY(volume->beginUse(share));
  return std::shared_ptr<UNCVolume>(volume, [this](UNCVolume* used) {
    used->endUse();
    const std::lock_guard lock(mutex_);
    wasReleased_ = true;
    released_.notify_one();
  });
}

Result<> UNCVolumeFactory::test(const NetworkShare& share) {
  TRY(checkUNCPath(share.uncPath));
  return UNCVolume(share.uncPath, mountsDir_ + "/test-" + stringWithRandomUUID(), mounter_).beginUse(share);
}

void UNCVolumeFactory::unmountIdleVolumes(std::stop_token stop) {
  while (true) {
    {
      std::unique_lock lock(mutex_);
      if (!released_.wait(lock, stop, [this] { return wasReleased_; })) return;
      wasReleased_ = false;
    }
    if (!sleepUntil(stop, std::chrono::steady_clock::now() + idleTime_)) return;
    std::vector<UNCVolume*> volumes;
    {
      const std::lock_guard lock(mutex_);
      for (const auto& [uncPath, volume] : byUNCPath_) volumes.push_back(volume.get());
    }
    for (UNCVolume* volume : volumes) volume->unmountIfIdleFor(idleTime_);
  }
}

}  // namespace kiv
