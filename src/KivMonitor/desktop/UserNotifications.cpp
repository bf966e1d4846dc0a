/*
 * Notifications go to the desktop's service as asynchronous D-Bus calls. When the service answers
 * with its id for a notification, shown_ files the notification under that id. The id then serves
 * two ends: a later notification with the same identifier replaces the one on screen, and a signal
 * about a click finds what was clicked. The signal for a closed notification removes its entry.
 */
#include "KivMonitor/desktop/UserNotifications.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusPendingReply>
#include <QImage>
#include <algorithm>

#include "KivMonitor/KivMonitorConstants.h"
#include "KivMonitor/desktop/Images.h"
#include "core/base/ZoLog.h"

// The form in which a notification carries its image.
static QDBusArgument& operator<<(QDBusArgument& argument, const QImage& image) {
  // Pairs with the conversion to RGBA8888 in deliver(): the constants true, 8 and 4 below say that
  // there is alpha, 8 bits a channel and 4 channels, so another pixel format would come out
  // garbled. An image 48 pixels wide has rows of 192 bytes.
  const QByteArray bytes(reinterpret_cast<const char*>(image.constBits()), image.sizeInBytes());
  argument.beginStructure();
  argument << image.width() << image.height() << static_cast<int>(image.bytesPerLine()) << true << 8 << 4 << bytes;
  argument.endStructure();
  return argument;
}
// Qt needs this function, too, but the service never sends an image.
static const QDBusArgument& operator>>(const QDBusArgument& argument, QImage&) {
  return argument;
}

namespace kiv {
namespace {

const QString kService = "org.freedesktop.Notifications", kPath = "/org/freedesktop/Notifications";

}  // namespace

UserNotifications::UserNotifications(std::function<void(const MonitorNotification&)> clicked)
    : clicked_(std::move(clicked)) {
  // Must come before the first deliver(), which puts a QImage into a variant: D-Bus can't marshal
  // a type that isn't registered.
  qDBusRegisterMetaType<QImage>();
  auto bus = QDBusConnection::sessionBus();
  bus.connect(kService, kPath, kService, "ActionInvoked", this, SLOT(actionInvoked(uint, QString)));
  bus.connect(kService, kPath, kService, "NotificationClosed", this, SLOT(notificationClosed(uint, uint)));
}

void UserNotifications::deliver(const MonitorNotification& notification, bool canBeClicked) {
  const auto earlier =
      std::ranges::find_if(shown_, [&](const auto& each) { return each.second.identifier == notification.identifier; });
  const QImage image = statusImage(notification.icon).pixmap(48).toImage().convertToFormat(QImage::Format_RGBA8888);
  auto call = QDBusMessage::createMethodCall(kService, kPath, kService, "Notify");
  // The second argument is the id to replace, and 0 asks for a new notification. The action key
  // "default" stands for a click on the notification itself, and -1 leaves it to the service how
  // long to show it.
  call << KivMonitorConstants::appName << (earlier == shown_.end() ? 0U : earlier->first) << QString()
       << QString::fromStdString(notification.title)
       << QString::fromStdString(notification.body).toHtmlEscaped()  // the service reads this text as markup
       << (canBeClicked ? QStringList{"default", "Open"} : QStringList()) << QVariantMap{{"image-data", image}} << -1;
  // Being a child of this object, the watcher goes when it goes, so the lambda doesn't run with a
  // dangling `this`.
  auto* const watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call), this);
  connect(watcher, &QDBusPendingCallWatcher::finished, [this, notification, watcher] {
    const QDBusPendingReply<uint> reply = *watcher;
    if (reply.isError())
      LOG_ERROR("failed to add notification request: {}", reply.error().message().toStdString());
    else
      shown_[reply.value()] = notification;
    // Deleting at once would destroy the watcher in the midst of its own signal.
    watcher->deleteLater();
  });
}

void UserNotifications::actionInvoked(uint id, const QString&) {
  // Ids that aren't in shown_ are ignored, such as those of other programs' notifications.
  if (const auto found = shown_.find(id); found != shown_.end()) clicked_(found->second);
}

void UserNotifications::notificationClosed(uint id, uint) {
  shown_.erase(id);
}

}  // namespace kiv
