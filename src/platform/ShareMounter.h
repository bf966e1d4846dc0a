#pragma once

#include <optional>
#include <string>

#include "core/base/Result.h"

namespace kiv {

// A folder of a file server, and how to log in there. Empty texts count as absent.
struct NetworkShare {
  std::string protocol = "smb";         // or "afp"
  std::string uncPath;                  // "//server/share", or a folder in it
  std::optional<std::string> username;  // may begin with a domain: "domain\user"
  std::optional<std::string> password;
};

// Makes network shares part of the file system. Any thread.
class ShareMounter {
 public:
  // Codes are those of the system's mount program, whose own text is the description. Only a refused login is an error
  // of the POSIX domain: posix::kEAUTH.
  static constexpr std::string_view errorDomain = "UNCVolumeErrorDomain";

  virtual ~ShareMounter() = default;
  // The mount point is an empty directory. Nobody but this user gets access. May take as long as connecting does.
  virtual Result<> mount(const NetworkShare& share, const std::string& mountPoint) = 0;
  // With `force` this succeeds even while files are open: their use fails from then on, and so do calls that wait for
  // the server.
  static Result<> unmount(const std::string& mountPoint, bool force);
};

// Mounts through the program mount.cifs, which knows SMB only.
class SystemShareMounter final : public ShareMounter {
 public:
  explicit SystemShareMounter(std::string program = "/sbin/mount.cifs") : program_(std::move(program)) {}
  Result<> mount(const NetworkShare& share, const std::string& mountPoint) override;

 private:
  const std::string program_;
};

}  // namespace kiv
