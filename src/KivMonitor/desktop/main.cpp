#include <QApplication>
#include <QLockFile>
#include <QRegularExpression>
#include <QStandardPaths>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "KivMonitor/KivMonitorConstants.h"
#include "KivMonitor/desktop/Desktop.h"
#include "KivMonitor/desktop/Images.h"
#include "agentapi/AgentAPIConstants.h"
#include "core/base/ZoLog.h"
#include "core/io/StandardStreams.h"
#include "platform/System.h"

namespace {

constexpr const char* kUsage = "usage: KivMonitor [--version]\n"
                               "Shows in the panel how the backups go, until the desktop ends.\n";
constexpr int kIsRunningAlready = 3;  // kivmonitor.service relies on this number

// One lock for each desktop and agent: both a service and the desktop's autostart list may start the monitor.
QString lockPath() {
  QString desktop = qEnvironmentVariable("DISPLAY", qEnvironmentVariable("WAYLAND_DISPLAY"));
  desktop.remove(QRegularExpression("\\.\\d+$")).replace('/', '-');  // ":0.0" is ":0"
  return QString("%1/KivMonitor-%2-%3.lock")
      .arg(QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation), desktop)
      .arg(kiv::AgentAPIConstants().webSocketPort);
}

}  // namespace

int main(int argc, char** argv) {
  kiv::keepPlacesOfStandardStreams();
  const std::string_view option = argc > 1 ? argv[1] : "";
  if (option == "--version") return std::puts(KIV_VERSION) < 0;
  if (option == "--help") return std::fputs(kUsage, stdout) < 0;
  std::signal(SIGPIPE, SIG_IGN);

  QApplication application(argc, argv);  // takes Qt's own arguments out, which a restored session adds
  if (argc > 1) {
    std::fputs(kUsage, stderr);
    return 1;
  }
  QLockFile lock(lockPath());
  lock.setStaleLockTime(0);
  if (!lock.tryLock() && lock.error() == QLockFile::LockFailedError) {
    std::fputs("KivMonitor is running already\n", stderr);
    return kIsRunningAlready;
  }

  const auto& constants = kiv::KivMonitorConstants::shared();
  const auto logging = kiv::ZoLog::shared().initializeWithLogsDir(
      constants.monitorLogsDir, kiv::kKivMonitor, kiv::System::productVersion().value_or("unknown system"));
  if (!logging) LOG_ERROR("{}", logging.error());
  QApplication::setApplicationName(constants.appName);
  QApplication::setWindowIcon(kiv::statusImage("Monitor"));
  QApplication::setQuitOnLastWindowClosed(false);
  const kiv::Desktop desktop;
  std::_Exit(QApplication::exec());  // a request may still wait for the agent
}
