#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>
#include <fstream>

#include "core/base/TestRoot.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "kivagent/server/Plans.h"

namespace kiv {

// A whole agent but for its network, in a root of its own, with a folder to back up and one to back up to. Each test
// begins with an empty root.
class TestServer : public testing::Test, private KivServerDelegate {
 protected:
  TestServer() {
    for (const char* name : {"source", "location"}) std::filesystem::create_directories(at(name));
    start();
  }
  ~TestServer() override {
    end();
    for (const auto& entry : std::filesystem::directory_iterator(kTestRoot.directory))
      std::filesystem::remove_all(entry);
  }
  void start() {
    queue_ = std::make_unique<MainQueue>();
    queueThread_ = std::jthread([this] { queue_->run(); });
    server_ = valueOf(KivServer::create(KivAgentConstants::shared(), *queue_, *this));
    queue_->runAndWait([this] { server_->finishInit(); });
  }
  void end() {
    queue_->runAndWait([this] { server_->stop(); });
    queue_->stop();
    queueThread_ = {};
    server_.reset();
  }

  // Returns the value, or ends the test with the error.
  template <class T>
  static T valueOf(Result<T> result) {
    if (!result.has_value()) throw std::runtime_error(result.error().description());
    if constexpr (!std::is_void_v<T>) return *std::move(result);
  }

  // --- Files ---

  static std::string at(std::string_view name) { return fmt::format("{}/{}", kTestRoot.directory, name); }
  static std::string read(const std::string& path) {
    const auto content = contentsOfFile(path);
    return content ? std::string(textOf(*content)) : content.error().description();
  }
  static void write(std::string_view name, std::string_view content) {
    std::filesystem::create_directories(std::filesystem::path(at(name)).parent_path());
    std::ofstream(at(name)) << content;
  }

  // --- Plans ---

  StorageLocation addLocation(const std::string& providerType = "folder") {
    return valueOf(server_->locations.saveStorageLocation(
        {.active = true,
         .uuid = stringWithRandomUUID(),
         .name = "Location",
         .providerType = providerType,
         .path = "ROOT:" + std::filesystem::canonical(at("location")).string()}));
  }
  // The document of a new plan for the folder "source". It is started by hand only.
  Json newPlan(const std::string& encryptionPassword = {}) {
    const auto folder = stringWithRandomUUID();
    Json plan{{"planUUID", stringWithRandomUUID()},
              {"storageLocationId", addLocation().dbId.value()},
              {"scheduleJSON", {{"type", "Manual"}}},
              {"isEncrypted", !encryptionPassword.empty()},
              {"backupFolderPlansByUUID", {{folder, {{"localPath", at("source")}}}}}};
    if (!encryptionPassword.empty()) plan["encryptionPassword"] = encryptionPassword;
    return plan;
  }
  BackupPlan addPlan(const std::string& encryptionPassword = {}) {
    return valueOf(saveBackupPlan(*server_, newPlan(encryptionPassword)));
  }
  // Answers the last activity.
  Activity backUp(const BackupPlan& plan) {
    const size_t before = pushCount();
    valueOf(startBackupPlan(*server_, *plan.planDbId, RunRequest::kBackup));
    return waitForEnd([&](const Activity& activity) { return activity.backupPlanDbId == plan.planDbId; }, before);
  }

  // --- What clients hear ---

  Activity waitForEnd(const std::string& activityUUID) {
    return waitForEnd([&](const Activity& activity) { return activity.uuid == activityUUID; });
  }
  // Waits for the end of such an activity. Ignores the pushes before `next`.
  Activity waitForEnd(const std::function<bool(const Activity&)>& isMeant, size_t next = 0) {
    std::unique_lock lock(mutex_);
    while (true) {
      for (; next < pushes_.size(); ++next) {
        if (pushes_[next].first != "kivServerActivityDidUpdate") continue;
        const auto activity = Activity::fromJSON(pushes_[next].second["activity"]);
        if (activity.finishedDate && isMeant(activity)) return activity;
      }
      if (pushed_.wait_for(lock, std::chrono::seconds(60)) == std::cv_status::timeout) {
        ADD_FAILURE() << "the activity doesn't end";
        return {};
      }
    }
  }
  size_t pushCount() {
    const std::lock_guard lock(mutex_);
    return pushes_.size();
  }
  size_t pushCount(std::string_view command) {
    const std::lock_guard lock(mutex_);
    return static_cast<size_t>(
        std::ranges::count(pushes_, command, [](const auto& push) { return std::string_view(push.first); }));
  }

  std::unique_ptr<KivServer> server_;  // between start() and end()

 private:
  bool hasClients() const override { return true; }
  void push(std::string_view command, Json message) override {
    const std::lock_guard lock(mutex_);
    pushes_.emplace_back(command, std::move(message));
    pushed_.notify_all();
  }

  std::mutex mutex_;  // guards pushes_
  std::condition_variable pushed_;
  std::vector<std::pair<std::string, Json>> pushes_;
  std::unique_ptr<MainQueue> queue_;
  std::jthread queueThread_;
};

}  // namespace kiv
