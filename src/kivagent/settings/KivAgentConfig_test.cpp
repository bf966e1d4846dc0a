#include "kivagent/settings/KivAgentConfig.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "core/crypto/Encoding.h"
#include "core/io/Files.h"
#include "kivagent/settings/KivAgentConfigFile.h"

namespace kiv {
namespace {

class KivAgentConfigTest : public testing::Test, public KivAgentConfigDelegate {
 protected:
  ~KivAgentConfigTest() override { std::filesystem::remove_all(directory_); }
  void kivAgentConfigDidChange(const KivAgentConfig& config) override {
    std::lock_guard lock(mutex_);
    told_.push_back(config);
  }
  void write(const std::string& text) { ASSERT_TRUE(writeAtomically(path_, bytesOf(text), 0600)); }
  Json document() { return json::parse(contentsOfFile(path_).value()).value(); }
  Result<KivAgentConfig> read(const Json& json) { return KivAgentConfig::fromJSON(json, cryptor_); }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/config-XXXXXX").value();
  const std::string path_ = directory_ + "/kivagentconfig.json";
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(directory_).value();
  KivAgentConfigFile file_{directory_, cryptor_, *this};
  std::mutex mutex_;
  std::vector<KivAgentConfig> told_;
};

TEST_F(KivAgentConfigTest, FirstStartWritesTheDefaults) {
  const auto missing = file_.load();
  ASSERT_FALSE(missing);
  EXPECT_TRUE(missing.error().isErrorWithDomain(KivAgentConfig::errorDomain, -2));
  EXPECT_EQ(missing.error().description(), path_ + " not found");
  EXPECT_FALSE(file_.change([](KivAgentConfig&) { return Result<>(); }).has_value());

  EXPECT_EQ(file_.writeDefaults().value(), KivAgentConfig());
  EXPECT_EQ(file_.load().value(), KivAgentConfig());
  Json written = document();
  EXPECT_EQ(told_, std::vector{KivAgentConfig()});
  EXPECT_EQ(cryptor_.decrypt(written["appPassword"].get<std::string>()).value(), settings::kDefaultAppPassword);
  written.erase("appPassword");
  EXPECT_EQ(written, Json::parse(R"({"logLevel": 3, "usingAdminKey": false, "throttleDiskIO": false,
      "cpuUsageFactor": 0.9, "hideMenubarIcon": false, "animateMenubarIcon": true, "sendCrashReports": true,
      "autoUpdate": true, "suppressAllUserNotifications": false, "settingsManagedByGroup": false,
      "syncNeeded": true})"));
  struct stat status;
  ASSERT_EQ(stat(path_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0600u);
}

TEST_F(KivAgentConfigTest, WhatAFileLeavesOut) {
  KivAgentConfig expected;
  expected.logLevel = 0;
  EXPECT_EQ(read(Json::object()).value(), expected);
  expected.logLevel = 5;
  EXPECT_EQ(read({{"logLevel", "5"}, {"cpuUsageFactor", 0}, {"autoUpdate", nullptr}}).value(), expected);
  expected.cpuUsageFactor = 0.5;
  expected.syncNeeded = false;
  EXPECT_EQ(read({{"logLevel", 5}, {"cpuUsageFactor", 0.5}, {"syncNeeded", 0}}).value(), expected);
}

TEST_F(KivAgentConfigTest, KeepsKeysEncrypted) {
  KivAgentConfig config;
  config.appPassword = std::nullopt;
  config.derivedAppPassword = SecretBytes(64, 7);
  config.usingAdminKey = true;
  const Json json = config.toJSON(cryptor_).value();
  EXPECT_FALSE(json.contains("appPassword"));
  const std::string plainKey = encodeBase64(*config.derivedAppPassword);
  EXPECT_FALSE(json.dump().contains(plainKey));

  config.appPassword = settings::kDefaultAppPassword;
  config.logLevel = 3;
  EXPECT_EQ(read(json).value(), config);

  // The form that earlier releases wrote. Anything else that can't be decrypted is an error, not another key.
  EXPECT_EQ(read({{"derivedAppPassword", plainKey}})->derivedAppPassword, config.derivedAppPassword);
  std::string damaged = json["derivedAppPassword"];
  damaged[damaged.size() / 2] ^= 1;
  EXPECT_FALSE(read({{"derivedAppPassword", damaged}}));
  EXPECT_FALSE(read({{"derivedAppPassword", encodeBase64(Bytes(63))}}));
  EXPECT_FALSE(read({{"appPassword", "lanterns"}}));
  // Nobody chose the administrators' key, so the agent makes another.
  EXPECT_TRUE(read({{"derivedAppPassword", damaged}, {"usingAdminKey", true}})->usesBuiltInDefaultAppPassword());
}

TEST_F(KivAgentConfigTest, TellsWhetherAnAppPasswordIsSet) {
  const SecretBytes defaultKey = KivAgentConfig::defaultDerivedAppPassword().value();
  const SecretBytes otherKey(64, 7);
  const struct {
    std::optional<std::string> password;
    std::optional<SecretBytes> key;
    bool usingAdminKey, usesDefault, isSet;
  } cases[] = {
      {"lanterns", {}, false, true, false},       {{}, {}, false, true, false},
      {"other", {}, false, false, true},          {"other", defaultKey, false, true, false},
      {"lanterns", otherKey, false, false, true}, {"lanterns", otherKey, true, false, false},
  };
  for (const auto& [password, key, usingAdminKey, usesDefault, isSet] : cases) {
    KivAgentConfig config;
    config.appPassword = password == "lanterns" ? std::string(settings::kDefaultAppPassword) : password;
    config.derivedAppPassword = key;
    config.usingAdminKey = usingAdminKey;
    EXPECT_EQ(config.usesBuiltInDefaultAppPassword(), usesDefault) << password.value_or("none");
    EXPECT_EQ(config.appPasswordIsSet(), isSet) << password.value_or("none");
  }
}

TEST_F(KivAgentConfigTest, ChangesDoNotUndoEachOther) {
  ASSERT_TRUE(file_.writeDefaults());
  told_.clear();
  const auto increment = [this](int32_t KivAgentConfig::*field) {
    for (int i = 0; i < 20; ++i)
      ASSERT_TRUE(file_.change([&](KivAgentConfig& config) { return ++(config.*field), Result<>(); }).value());
  };
  { const std::jthread one(increment, &KivAgentConfig::logLevel), other(increment, &KivAgentConfig::logLevel); }
  EXPECT_EQ(file_.load()->logLevel, 43);
  EXPECT_EQ(told_.size(), 40u);

  EXPECT_FALSE(file_.change([](KivAgentConfig&) { return Result<>(); }).value());
  const auto refused = file_.change([](KivAgentConfig& config) -> Result<> {
    config.logLevel = 1;
    return fail("Test", 1, "refused");
  });
  EXPECT_FALSE(refused.has_value());
  EXPECT_EQ(file_.load()->logLevel, 43);
  EXPECT_EQ(told_.size(), 40u);
}

TEST_F(KivAgentConfigTest, KeepsAnUnreadableFileAside) {
  write("{\"logLevel\": 5, ");
  EXPECT_FALSE(file_.load());
  ASSERT_TRUE(file_.writeDefaults());
  EXPECT_EQ(file_.load().value(), KivAgentConfig());
  EXPECT_EQ(textOf(contentsOfFile(path_ + ".unreadable").value()), "{\"logLevel\": 5, ");
}

}  // namespace
}  // namespace kiv
