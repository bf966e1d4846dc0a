#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "storage/Secret.h"
#include "storage/shares/UNCVolumeFactory.h"

namespace kiv {

// A network share that a user has made known to the agent, without its password.
struct NetworkVolume {
  std::string uncPath;   // "//server/share"
  std::string protocol;  // "smb" or "afp"
  std::optional<std::string> username;
  bool hasPassword = false;

  Json toJSON() const;
  static Result<NetworkVolume> fromData(ByteView data);
};

// The network shares that users have made known: plans back up folders in them, storage locations lie there, restores
// go there. Each is a small file; its password is among the secrets. The agent makes one of these at its start and
// lends it, and it outlives all shares that it lends. Any thread.
class NetworkVolumes final {
 public:
  static constexpr std::string_view errorDomain = "NetworkVolumeErrorDomain";
  using IsInUse = std::function<Result<bool>(const std::string& uncPath)>;

  NetworkVolumes(const SecretStore& secrets, ShareMounter& mounter);

  Result<std::vector<NetworkVolume>> allExisting() const;
  Result<NetworkVolume> existing(const std::string& uncPath) const;      // -2 when it was never saved
  Result<NetworkVolume> existingForPath(const std::string& path) const;  // the share of "//server/share/folder"
  Result<> save(const NetworkShare& share) const;
  // Refuses to remove a share that a plan or a storage location uses. A share that was never saved is no error.
  Result<> remove(const std::string& uncPath, const IsInUse& isInUse) const;

  // Whether the share can be mounted with this login. A refused login is the POSIX error 80.
  Result<> test(const NetworkShare& share) { return factory_.test(share); }
  // The share, mounted with the saved login for as long as the result is held.
  Result<std::shared_ptr<UNCVolume>> acquire(const std::string& uncPath);

 private:
  std::string pathForUNCPath(const std::string& uncPath) const;

  const SecretStore& secrets_;
  const std::string directory_;
  UNCVolumeFactory factory_;
};

// The share of a saved network volume, mounted for as long as the result is held. For reading or writing a user's own
// files there.
Result<std::shared_ptr<UNCVolume>> acquireNetworkVolume(NetworkVolumes* volumes, const std::string& uncPath);

}  // namespace kiv
