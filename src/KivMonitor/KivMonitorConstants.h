#pragma once

#include <string>

namespace kiv {

// The monitor's fixed places, below the user's home directory, and what it is called.
struct KivMonitorConstants {
  KivMonitorConstants();  // reads the environment
  static const KivMonitorConstants& shared();

  const std::string monitorLogsDir;
  const std::string kivApplicationSupportDir;  // the desktop application's; it need not exist

  static constexpr const char* appBundleIdentifier = "com.pellworth.Kiv";  // of the desktop application
  static constexpr const char* appName = "Kiv Monitor";
};

}  // namespace kiv
