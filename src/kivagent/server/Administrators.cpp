#include "kivagent/server/Administrators.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cstring>

#include "core/base/Settings.h"
#include "core/base/ZoLog.h"
#include "core/io/Descriptor.h"
#include "platform/NameCache.h"

namespace kiv {

gid_t administratorsGroup() {
  return NameCache().gidForGroupName(std::string(settings::kAdministratorsGroup)).value_or(0);
}

void restrictLogsDirToAdmins(const std::string& path) {
  const Descriptor directory(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!directory)
    LOG_ERROR("failed to open {} to restrict its permissions: {}", path, ::strerror(errno));
  else if (::fchown(directory.get(), 0, administratorsGroup()) != 0 || ::fchmod(directory.get(), 0750) != 0)
    LOG_ERROR("failed to restrict permissions of {}: {}", path, ::strerror(errno));
}

}  // namespace kiv
