#pragma once

#include <memory>

#include "KivMonitor/MonitorState.h"

namespace kiv {

// The monitor without its windows. It lives on threads of its own: make one when the desktop is ready (ZoLog must be
// initialised with KivMonitorConstants::monitorLogsDir), and it connects to the agent and tells the desktop what to
// show.
//
//   Monitor monitor({.show = ..., .notify = ..., ...});
//   return application.exec();
//
// Every function returns at once and may be called from any thread. What a command changed arrives as a new state.
// `done` is called on the monitor's thread, as the functions of MonitorDesktop are.
class Monitor final {
 public:
  using Done = std::function<void(const Result<>&)>;

  explicit Monitor(MonitorDesktop desktop);
  // After this the desktop is not called any more. May wait half a minute or longer, for a request or the keychain: a
  // program that ends had better leave by std::_Exit.
  ~Monitor();

  void menuWillOpen();                 // asks the agent until when backups are paused
  void startBackup(int64_t planDbId);  // a failure comes as an alert, here and in the next two
  void stopBackup(int64_t planDbId);
  void resumeBackups();
  void pauseBackups(int64_t minutes, Done done);
  void setAppPassword(std::string password, Done done);  // stores it in the keychain and connects with it
  void skipUpdate(std::string version, Done done);
  void installUpdate(Done done);  // success: the monitor is about to be replaced

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};

}  // namespace kiv
