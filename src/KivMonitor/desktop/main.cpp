#include <QApplication>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "KivMonitor/KivMonitorConstants.h"
#include "KivMonitor/desktop/Desktop.h"
#include "KivMonitor/desktop/Images.h"
#include "core/base/ZoLog.h"
#include "core/io/StandardStreams.h"
#include "platform/System.h"

int main(int argc, char** argv) {
  kiv::keepPlacesOfStandardStreams();
  if (argc > 1 && std::string_view(argv[1]) == "--version") return std::puts(KIV_VERSION) < 0;
  std::signal(SIGPIPE, SIG_IGN);
  const auto& constants = kiv::KivMonitorConstants::shared();
  const auto logging = kiv::ZoLog::shared().initializeWithLogsDir(
      constants.monitorLogsDir, kiv::kKivMonitor, kiv::System::productVersion().value_or("unknown system"));
  if (!logging) LOG_ERROR("{}", logging.error());

  QApplication application(argc, argv);
  QApplication::setApplicationName(constants.appName);
  QApplication::setWindowIcon(kiv::statusImage("Monitor"));
  QApplication::setQuitOnLastWindowClosed(false);
  const kiv::Desktop desktop;
  std::_Exit(QApplication::exec());  // a request may still wait for the agent
}
