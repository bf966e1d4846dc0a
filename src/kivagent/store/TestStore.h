#pragma once

#include <gmock/gmock.h>

#include <filesystem>

#include "core/base/TestRoot.h"
#include "core/io/Files.h"
#include "kivagent/store/ActivityTable.h"
#include "kivagent/store/BackupPlanTable.h"

namespace kiv {

// The agent's database in a directory of its own, with what its tables need.
class TestStore : public testing::Test, public BackupPlanListener, public KivServerDelegate {
 protected:
  ~TestStore() override { std::filesystem::remove_all(directory_); }

  // These keep what they are told, in short.
  void backupPlanWasAdded(const BackupPlan& plan) override { events_.push_back("added " + plan.planUUID); }
  void backupPlanWasModified(const BackupPlan& plan) override { events_.push_back("modified " + plan.planUUID); }
  bool hasClients() const override { return true; }
  void push(std::string_view command, Json) override { events_.emplace_back(command); }

  StorageLocation addLocation() {
    return locations_.saveStorageLocation({.active = true, .uuid = "L", .providerType = "folder"}).value();
  }
  BackupPlan newPlan(const std::string& planUUID, int64_t storageLocationDbId) {
    auto plan = BackupPlan::withDefaults();
    plan.planUUID = planUUID;
    plan.storageLocationDbId = storageLocationDbId;
    return plan;
  }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/store-XXXXXX").value();
  const std::string path_ = directory_ + "/server.db";
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(directory_).value();
  const SecretStore secrets_{cryptor_, directory_};
  std::vector<std::string> events_;
  ServerDatabase database_{path_};
  ActivityTable activities_{database_};
  StorageLocationTable locations_{database_, secrets_, *this};
  BackupPlanTable plans_{database_, locations_, secrets_, *this};
};

}  // namespace kiv
