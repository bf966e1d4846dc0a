#pragma once

#include <QDialog>
#include <QString>
#include <functional>
#include <string>

#include "KivMonitor/Monitor.h"

// The monitor's dialogs. Each lies above other windows, frees itself when it is closed, and comes to the front instead
// of opening a second time. Confirming one sends a request to the agent; if that fails, the dialog stays and shows the
// error.
namespace kiv {

void showPauseDialog(int64_t minutes, std::function<void(int64_t minutes, Monitor::Done)> pause);
void showAppPasswordDialog(std::function<void(std::string password, Monitor::Done)> set);

struct UpdateCommands {
  std::function<void(Monitor::Done)> skip, install;
};
void showUpdateDialog(const std::string& version, UpdateCommands commands);

void showAlert(const QString& message, QWidget* parent = nullptr);

}  // namespace kiv
