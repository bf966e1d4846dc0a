#include "KivMonitor/Monitor.h"

#include <thread>

#include "KivMonitor/MonitorController.h"
#include "KivMonitor/MonitorExeWatcher.h"
#include "platform/ExePath.h"
#include "platform/NetworkState.h"

namespace kiv {

struct Monitor::Parts {
  explicit Parts(MonitorDesktop desktop)
      : watcher(queue, requests, ExePath::pathOfExe().value_or(""), desktop.quit),
        controller(
            std::move(desktop),
            {.queue = queue,
             .requests = requests,
             .agent = {},
             .connect = [this](const APIAuthenticator& key) { socket.connect(key, AgentAPIConstants().webSocketPort); },
             .disconnect = [this] { socket.disconnect(); },
             .now = now,
             .after = [this](auto delay, auto block) { queue.after(delay, std::move(block)); },
             .currentWiFiNetworkName = NetworkState::currentWiFiNetworkName}),
        socket(queue, controller) {
    queue.post([this] { controller.start(); });
  }

  ~Parts() {
    requests.stop();
    queue.stop();
  }

  MainQueue queue, requests;
  MonitorExeWatcher watcher;
  MonitorController controller;
  AgentSocket socket;
  std::jthread requestThread{[this] { requests.run(); }};
  std::jthread thread{[this] { queue.run(); }};
};

Monitor::Monitor(MonitorDesktop desktop) : parts_(std::make_unique<Parts>(std::move(desktop))) {}

Monitor::~Monitor() = default;

void Monitor::menuWillOpen() {
  parts_->queue.post([&to = parts_->controller] { to.menuWillOpen(); });
}

void Monitor::startBackup(int64_t planDbId) {
  parts_->queue.post([&to = parts_->controller, planDbId] { to.startBackup(planDbId); });
}

void Monitor::stopBackup(int64_t planDbId) {
  parts_->queue.post([&to = parts_->controller, planDbId] { to.stopBackup(planDbId); });
}

void Monitor::resumeBackups() {
  parts_->queue.post([&to = parts_->controller] { to.resumeBackups(); });
}

void Monitor::pauseBackups(int64_t minutes, Done done) {
  parts_->queue.post([&to = parts_->controller, minutes, done = std::move(done)] { to.pauseBackups(minutes, done); });
}

void Monitor::setAppPassword(std::string password, Done done) {
  parts_->queue.post([&to = parts_->controller, password = std::move(password), done = std::move(done)] {
    to.setAppPassword(password, done);
  });
}

void Monitor::skipUpdate(std::string version, Done done) {
  parts_->queue.post([&to = parts_->controller, version = std::move(version), done = std::move(done)] {
    to.skipUpdate(version, done);
  });
}

void Monitor::installUpdate(Done done) {
  parts_->queue.post([&to = parts_->controller, done = std::move(done)] { to.installUpdate(done); });
}

}  // namespace kiv
