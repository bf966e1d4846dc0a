#pragma once

#include <QObject>
#include <functional>
#include <map>

#include "KivMonitor/MonitorState.h"

namespace kiv {

// Shows notifications through the desktop's own service, org.freedesktop.Notifications. Without D-Bus nothing appears.
class UserNotifications final : public QObject {
  Q_OBJECT

 public:
  // `clicked` gets the notification that the person has clicked.
  explicit UserNotifications(std::function<void(const MonitorNotification&)> clicked);

  void deliver(const MonitorNotification& notification, bool canBeClicked);

 private:
  Q_SLOT void actionInvoked(uint id, const QString& action);
  Q_SLOT void notificationClosed(uint id, uint reason);

  const std::function<void(const MonitorNotification&)> clicked_;
  std::map<uint, MonitorNotification> shown_;
};

}  // namespace kiv
