#include "platform/ServiceManager.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <cstddef>
#include <cstdlib>

#include "core/io/Descriptor.h"
#include "core/io/SystemCall.h"

namespace kiv {

Result<> ServiceManager::tellReady() {
  const char* name = std::getenv("NOTIFY_SOCKET");
  if (!name || !*name) return {};
  constexpr std::string_view kReady = "READY=1";
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  const size_t length = std::string_view(name).copy(address.sun_path, sizeof address.sun_path);
  if (address.sun_path[0] == '@') address.sun_path[0] = '\0';  // a socket without a file
  const Descriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket ||
      ::sendto(socket.get(), kReady.data(), kReady.size(), MSG_NOSIGNAL, reinterpret_cast<const sockaddr*>(&address),
               static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + length)) < 0)
    return callFailed("sendto", name, "failed to tell the service manager that the agent is ready");
  return {};
}

}  // namespace kiv
