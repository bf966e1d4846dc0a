#pragma once

#include <QObject>
#include <QSystemTrayIcon>
#include <QTimer>
#include <memory>
#include <optional>

#include "KivMonitor/Monitor.h"
#include "KivMonitor/desktop/MonitorWindow.h"
#include "KivMonitor/desktop/StatusMenu.h"
#include "KivMonitor/desktop/UserNotifications.h"

namespace kiv {

// All that a person sees: draws the monitor's states and sends the commands back. Lives on the thread of the windows.
class Desktop final : public QObject {
 public:
  Desktop();
  ~Desktop() override;

 private:
  MonitorDesktop callbacks();
  Commands commands();
  void draw(const MonitorState& state);
  void makeIcon();
  void drawMenu();
  void showIconOrWindow();
  void openKiv(bool showAlertOnFailure);
  void showUpdate(const std::string& version);
  void notificationClicked(const MonitorNotification& notification);

  MonitorState state_;
  StatusMenu menu_;
  MonitorWindow window_;
  std::unique_ptr<QSystemTrayIcon> icon_;
  UserNotifications notifications_;
  QTimer panelTimer_;
  std::unique_ptr<Monitor> monitor_;  // declared last, so that it ends first: until then it calls the others
};

}  // namespace kiv
