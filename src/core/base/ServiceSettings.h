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
//    "microsoft": {"clientId": "...", "clientSecret": "...", "redirectURI": "..."},
//    "online": {"url": "https://...", "accountsSecret": "...", "supportSecret": "...", "reportsSecret": "..."},
//    "management": {"url": "https://...", "sharedSecret": "..."},
//    "premium": {"url": "https://%@..."}}
//
// The last three are the maker's own: the online service, central management, and storage with "%@" for its region.
// What is missing there is an error of this class's domain, and nothing is sent.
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
  // Where the service is, without a slash at the end. Only encrypted connections are taken, and those to 127.0.0.1.
  Result<std::string> url(std::string_view service) const;
  Result<std::string> secret(std::string_view service, std::string_view name) const;

 private:
  std::string text(std::string_view service, std::string_view key) const;

  Json settings_ = Json::object();
  std::string path_ = "services.json";
};

}  // namespace kiv
