#include "KivMonitor/desktop/Desktop.h"

#include <QApplication>
#include <QCursor>
#include <QProcess>
#include <QStandardPaths>

#include "KivMonitor/KivMonitorConstants.h"
#include "KivMonitor/desktop/Dialogs.h"
#include "KivMonitor/desktop/Images.h"
#include "core/base/ZoLog.h"
#include "platform/keychain/AppPasswordKeychainItem.h"

namespace kiv {
namespace {

using namespace std::chrono_literals;

// The desktop application's entry; empty where it is not installed.
QString kivEntry() {
  return QStandardPaths::locate(QStandardPaths::ApplicationsLocation,
                                QString(KivMonitorConstants::appBundleIdentifier) + ".desktop");
}

}  // namespace

Desktop::Desktop()
    : menu_(commands()),
      window_(commands()),
      notifications_([this](const MonitorNotification& notification) { notificationClicked(notification); }) {
  connect(&menu_, &QMenu::aboutToShow, this, [this] { monitor_->menuWillOpen(); });
  connect(&menu_, &QMenu::aboutToHide, this, &Desktop::drawMenu, Qt::QueuedConnection);
  // At login the panel often starts later than the monitor, so the monitor keeps looking for it.
  connect(&panelTimer_, &QTimer::timeout, this, &Desktop::showIconOrWindow);
  panelTimer_.start(10s);
  monitor_ = std::make_unique<Monitor>(callbacks());
}

Desktop::~Desktop() = default;

MonitorDesktop Desktop::callbacks() {
  // The monitor calls on threads of its own.
  const auto later = [this](auto function) {
    return [this, function](const auto&... arguments) {
      QMetaObject::invokeMethod(
          this, [=] { function(arguments...); }, Qt::QueuedConnection);
    };
  };
  return {.show = later([this](const MonitorState& state) { draw(state); }),
          .notify = later([this](const MonitorNotification& notification) {
            notifications_.deliver(notification, notification.updateVersion || !kivEntry().isEmpty());
          }),
          .alert = later([](const Error& error) { showAlert(QString::fromStdString(error.description())); }),
          .showUpdate = later([this](const std::string& version) { showUpdate(version); }),
          .openKiv = later([this] { openKiv(false); }),
          .quit = later([] { QCoreApplication::exit(0); }),
          .appPassword = AppPasswordKeychainItem::get,
          .setAppPassword = AppPasswordKeychainItem::set};
}

Commands Desktop::commands() {
  return {.openKiv = [this] { openKiv(false); },
          .pause =
              [this] {
                showPauseDialog(state_.defaultPauseMinutes, [this](int64_t minutes, Monitor::Done done) {
                  monitor_->pauseBackups(minutes, std::move(done));
                });
              },
          .resume = [this] { monitor_->resumeBackups(); },
          .enterAppPassword =
              [this] {
                showAppPasswordDialog([this](std::string password, Monitor::Done done) {
                  monitor_->setAppPassword(std::move(password), std::move(done));
                });
              },
          .start = [this](int64_t planDbId) { monitor_->startBackup(planDbId); },
          .stop = [this](int64_t planDbId) { monitor_->stopBackup(planDbId); }};
}

void Desktop::draw(const MonitorState& state) {
  MonitorState before = std::exchange(state_, state);
  const bool isFirst = !icon_;
  if (isFirst) makeIcon();
  if (isFirst || state.icon != before.icon) icon_->setIcon(statusImage(state.icon));
  before.icon = state.icon;
  if (!isFirst && state == before) return;  // only the icon moves

  icon_->setVisible(state.iconIsShown);
  drawMenu();
  window_.draw(state, !kivEntry().isEmpty());
}

void Desktop::makeIcon() {
  icon_ = std::make_unique<QSystemTrayIcon>();
  icon_->setContextMenu(&menu_);
  icon_->setToolTip(KivMonitorConstants::appName);
  connect(icon_.get(), &QSystemTrayIcon::activated, this, [this](QSystemTrayIcon::ActivationReason reason) {
    if (reason != QSystemTrayIcon::Trigger) return;
    menu_.popup(QCursor::pos());
    drawMenu();
  });
}

void Desktop::drawMenu() {
  // Panels that draw the menu don't say where the icon is. Even there a left click opens the menu as Qt draws it.
  const bool isDrawnByPanel = icon_->geometry().isEmpty() && !menu_.isVisible();
  menu_.draw(state_, !kivEntry().isEmpty(), isDrawnByPanel);
}

void Desktop::showIconOrWindow() {
  window_.setVisible(state_.iconIsShown && !QSystemTrayIcon::isSystemTrayAvailable());
}

void Desktop::openKiv(bool showAlertOnFailure) {
  const QString entry = kivEntry();
  if (!entry.isEmpty() && QProcess::startDetached("gio", {"launch", entry})) return;
  LOG_ERROR("failed to launch Kiv at {}", entry.toStdString());
  if (showAlertOnFailure) showAlert("Failed to launch Kiv");
}

void Desktop::showUpdate(const std::string& version) {
  showUpdateDialog(version,
                   {.skip = [this, version](Monitor::Done done) { monitor_->skipUpdate(version, std::move(done)); },
                    .install = [this](Monitor::Done done) { monitor_->installUpdate(std::move(done)); }});
}

void Desktop::notificationClicked(const MonitorNotification& notification) {
  if (notification.updateVersion)
    showUpdate(*notification.updateVersion);
  else
    openKiv(true);
}

}  // namespace kiv
