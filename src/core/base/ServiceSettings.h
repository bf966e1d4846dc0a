#pragma once

#include <string>
#include <string_view>

#include "core/base/Json.h"
#include "core/base/Result.h"

namespace kiv {

// What a deployment has arranged with services elsewhere, as its administrator wrote it into "services.json" in the
// agent's directory. Read once at the start.
//
//   {"googleDrive": {"clientId": "...", "clientSecret": "..."},
//    "microsoft": {"clientId": "...", "clientSecret": "...", "redirectURI": "..."}}
class ServiceSettings final {
 public:
  static constexpr std::string_view errorDomain = "ServiceSettingsErrorDomain";

  // As whom the agent asks a service for access tokens.
  struct Client {
    std::string id;
    std::string secret;
    std::string redirectURI;  // empty where none is needed
  };

  ServiceSettings() = default;  // nothing is arranged
  explicit ServiceSettings(Json settings) : settings_(std::move(settings)) {}
  // Without the file nothing is arranged. From now on only its owner can read it.
  static ServiceSettings read(const std::string& directory);

  // Or an error that tells the administrator what is missing, and where.
  Result<Client> client(std::string_view service) const;

 private:
  Json settings_ = Json::object();
  std::string path_ = "services.json";
};

}  // namespace kiv
