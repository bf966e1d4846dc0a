#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// A plan in the menu and in the window.
struct BackupMenuItem {
  enum class Sign { none, running, errors, fine };  // none: not started yet

  int64_t planDbId = 0;                           // for the commands
  std::string name;                               // "Thesis"
  std::string title;                              // "Thesis (2 errors)": the name comes first
  std::optional<std::string> status, secondLine;  // absent: not shown
  bool canStop = false;                           // "Stop" in place of "Back Up Now"
  Sign sign = Sign::none;
  double progress = 0;  // of a running backup, 0 to 1; 0 while it is unknown

  bool operator==(const BackupMenuItem&) const = default;
};

// All that menu, window and icon show.
struct MonitorState {
  bool iconIsShown = false;           // in the panel
  std::string_view icon = "Monitor";  // the image's name: "Monitor", "MonitorWarning", "MonitorBusy1" to "MonitorBusy4"
  std::optional<std::string> paused;  // the paused item's title. It takes the place of "Pause Backups…"
  bool canPause = false;              // and resume: there is an agent to ask
  int64_t defaultPauseMinutes = 120;  // what the pause dialog begins with
  std::vector<BackupMenuItem> plans;
  std::string line;                     // in the place of the plans: why there are none
  bool lineAsksForAppPassword = false;  // a click on the line opens the dialog for the app password

  bool operator==(const MonitorState&) const = default;
};

struct MonitorNotification {
  std::string identifier;  // replaces an earlier notification with the same identifier
  std::string title, body;
  std::string_view icon = "Monitor";         // or "MonitorWarning"
  std::optional<std::string> updateVersion;  // a click opens the update window, else the desktop application
};

// What the monitor asks of the desktop. All but appPassword and setAppPassword are called on the monitor's own thread
// and must return at once: hand the work to the thread of the windows.
struct MonitorDesktop {
  std::function<void(const MonitorState&)> show;  // after every change
  std::function<void(const MonitorNotification&)> notify;
  std::function<void(const Error&)> alert;                     // a command failed
  std::function<void(const std::string& version)> showUpdate;  // the update window
  std::function<void()> openKiv;                               // opens the desktop application; no alert on failure
  std::function<void()> quit;                                  // the program was replaced: end with status 0

  // Read and write the app password in the person's keychain, on a thread that may wait. appPassword is called before
  // each attempt to connect, every three seconds while the agent can't be reached. It fails with -2 if there is no such
  // item.
  std::function<Result<std::string>()> appPassword;
  std::function<Result<>(const std::string& password)> setAppPassword;
};

}  // namespace kiv
