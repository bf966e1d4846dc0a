#include "KivMonitor/KivMonitorConstants.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "core/base/KivAgentConstants.h"

namespace kiv {
namespace {

std::string libraryInHome() {
  const char* home = std::getenv("HOME");
  if (!home || !*home) {
    const passwd* const user = ::getpwuid(::getuid());
    home = user ? user->pw_dir : "";
  }
  return KivAgentConstants::shared().root + home + "/Library";
}

}  // namespace

KivMonitorConstants::KivMonitorConstants()
    : monitorLogsDir(libraryInHome() + "/Logs/KivMonitor"),
      kivApplicationSupportDir(libraryInHome() + "/Application Support/Kiv") {}

const KivMonitorConstants& KivMonitorConstants::shared() {
  static const KivMonitorConstants constants;
  return constants;
}

}  // namespace kiv
