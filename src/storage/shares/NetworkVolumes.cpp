#include "storage/shares/NetworkVolumes.h"

#include <unistd.h>

#include <algorithm>

#include "core/base/Json.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"

namespace kiv {

namespace {

// Earlier releases saved some paths with backslashes.
std::string withSlashes(std::string path) {
  std::ranges::replace(path, '\\', '/');
  return path;
}

}  // namespace

// --- Records ---

Json NetworkVolume::toJSON() const {
  Json object = {{"protocol", protocol}, {"uncPath", uncPath}, {"hasPassword", hasPassword}};
  json::setIfPresent(object, "username", username);
  return object;
}

Result<NetworkVolume> NetworkVolume::fromData(ByteView data) {
  const Json object = TRY(json::parse(data));
  const auto uncPath = json::text(object, "uncPath"), protocol = json::text(object, "protocol");
  if (!uncPath || !protocol) return fail(NetworkVolumes::errorDomain, -1, "not a network volume");
  return NetworkVolume{withSlashes(*uncPath), *protocol, json::text(object, "username"),
                       json::truth(object, "hasPassword").value_or(false)};
}

NetworkVolumes::NetworkVolumes(const SecretStore& secrets, ShareMounter& mounter)
    : secrets_(secrets),
      directory_(KivAgentConstants::shared().applicationSupportDir + "/networkvolumes"),
      factory_(mounter, KivAgentConstants::shared().uncMountsDir) {}

std::string NetworkVolumes::pathForUNCPath(const std::string& uncPath) const {
  std::string name = withSlashes(uncPath);
  std::ranges::replace(name, '/', '_');
  return directory_ + "/" + name;
}

Result<std::vector<NetworkVolume>> NetworkVolumes::allExisting() const {
  std::vector<NetworkVolume> volumes;
  const auto names = contentsOfDirectory(directory_);
  if (!names && names.error().isNotFound()) return volumes;
  if (!names) return fail(names.error());
  for (const auto& name : *names) {
    if (name.starts_with(kTemporaryPrefix)) continue;
    const Bytes data = TRY(contentsOfFile(directory_ + "/" + name));
    volumes.push_back(TRY(NetworkVolume::fromData(data)));
  }
  return volumes;
}

Result<NetworkVolume> NetworkVolumes::existing(const std::string& uncPath) const {
  const std::string path = pathForUNCPath(uncPath);
  const auto data = contentsOfFile(path);
  if (!data && !data.error().isNotFound()) return fail(data.error());
  if (data) {
    NetworkVolume volume = TRY(NetworkVolume::fromData(*data));
    // "//server/a_b" and "//server/a/b" have the same file.
    if (volume.uncPath == withSlashes(uncPath)) return volume;
  }
  return fail(errorDomain, code::kNotFound, path + " not found");
}

Result<NetworkVolume> NetworkVolumes::existingForPath(const std::string& path) const {
  for (NetworkVolume& share : TRY(allExisting()))
    if (isAtOrBelow(path, share.uncPath)) return std::move(share);
  return fail(errorDomain, code::kNotFound, "network volume not found: " + path);
}

Result<> NetworkVolumes::save(const NetworkShare& share) const {
  TRY(UNCVolumeFactory::checkUNCPath(share.uncPath));
  const std::string username = share.username.value_or(""), password = share.password.value_or("");
  const NetworkVolume volume{.uncPath = share.uncPath,
                             .protocol = share.protocol,
                             .username = username.empty() ? std::nullopt : std::optional(username),
                             .hasPassword = !password.empty()};
  const std::string path = pathForUNCPath(share.uncPath);
  TRY(ensureParentPathExists(path));
  TRY(writeAtomically(path, bytesOf(json::writeIndented(volume.toJSON())), 0600));
  const Secret secret = Secret::passwordForUNCPath(share.uncPath);
  return volume.hasPassword ? secrets_.save(secret, password) : secrets_.deleteExisting(secret);
}

Result<> NetworkVolumes::remove(const std::string& uncPath, const IsInUse& isInUse) const {
  const auto volume = existing(uncPath);
  if (!volume && volume.error().isNotFound()) return {};
  if (TRY(isInUse(uncPath))) return fail(errorDomain, -1, uncPath + " is used by a backup plan or a storage location");
  TRY(secrets_.deleteExisting(Secret::passwordForUNCPath(uncPath)));
  const std::string path = pathForUNCPath(uncPath);
  if (::unlink(path.c_str()) != 0 && errno != ENOENT) return callFailed("unlink", path, "failed to delete " + path);
  return {};
}

// --- Use ---

Result<std::shared_ptr<UNCVolume>> NetworkVolumes::acquire(const std::string& uncPath) {
  const NetworkVolume volume = TRY(existing(uncPath));
  const auto password = secrets_.load(Secret::passwordForUNCPath(uncPath));
  if (!password && !password.error().isErrorWithDomain(SecretStore::errorDomain, code::kNotFound))
    return fail(password.error());
  return factory_.acquire({.protocol = volume.protocol,
                           .uncPath = volume.uncPath,
                           .username = volume.username,
                           .password = password ? std::optional(*password) : std::nullopt});
}

Result<std::shared_ptr<UNCVolume>> acquireNetworkVolume(NetworkVolumes* volumes, const std::string& uncPath) {
  if (volumes) {
    auto volume = volumes->acquire(uncPath);
    if (volume || !volume.error().isErrorWithDomain(NetworkVolumes::errorDomain, code::kNotFound)) return volume;
  }
  return fail(NetworkVolumes::errorDomain, -1, "network volume not found: " + uncPath);
}

}  // namespace kiv
