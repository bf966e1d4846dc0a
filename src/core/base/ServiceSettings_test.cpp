#include "core/base/ServiceSettings.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "core/base/TestRoot.h"

namespace kiv {
namespace {

TEST(ServiceSettings, SaysWhatIsMissing) {
  const std::string path = kTestRoot.directory + "/services.json";
  for (const char* text : {"", "{", "[]", R"({"microsoft": 1})", R"({"microsoft": {"clientSecret": "x"}})"}) {
    std::ofstream(path) << text;
    EXPECT_THAT(ServiceSettings::read(kTestRoot.directory).client("microsoft").error().description(),
                testing::AllOf(testing::HasSubstr(path), testing::HasSubstr("microsoft")));
  }
  std::ofstream(path) << R"({"microsoft": {"clientId": "kiv", "clientSecret": "x", "redirectURI": "https://kiv"}})";
  const auto settings = ServiceSettings::read(kTestRoot.directory);
  EXPECT_EQ(settings.client("microsoft").value().redirectURI, "https://kiv");
  EXPECT_FALSE(settings.client("googleDrive"));
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
}

TEST(ServiceSettings, TakesOnlyAddressesThatKeepSecrets) {
  const auto url = [](const char* text) { return ServiceSettings(Json{{"online", {{"url", text}}}}).url("online"); };
  EXPECT_EQ(url("https://kiv.example.com/").value(), "https://kiv.example.com");
  EXPECT_EQ(url("http://127.0.0.1:8080").value(), "http://127.0.0.1:8080");
  for (const char* text :
       {"", "http://kiv.example.com", "http://127.0.0.1.example.com", "http://127.0.0.1:1@example.com"})
    EXPECT_EQ(url(text).error().domain(), ServiceSettings::errorDomain) << text;
}

}  // namespace
}  // namespace kiv
