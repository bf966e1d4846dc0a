#pragma once

#include <string>
#include <string_view>

#include "core/base/Json.h"
#include "core/base/Result.h"

namespace kiv {

// The deployment's accounts with outside services, which its administrator writes into "services.json" in the agent's
// directory. Read once at the start.
//
//   {"googleDrive": {"clientId": "...", "clientSecret": "..."},
//    "microsoft": {"clientId": "...", "clientSecret": "...", "redirectURI": "..."},
//    "online": {"url": "https://...", "accountsSecret": "...", "supportSecret": "...", "reportsSecret": "..."},
//    "management": {"url": "https://...", "sharedSecret": "..."},
//    "premium": {"url": "https://%@..."}}
//
// The last three are the maker's own: the online service, central management, and storage with "%@" for its region.
// Asking for an entry that is missing gives an error of this class's domain.
class ServiceSettings final {
 public:
  static constexpr std::string_view errorDomain = "ServiceSettingsErrorDomain";

  // The identity with which the agent asks a service for access tokens.
  struct Client {
    std::string id;
    std::string secret;
    std::string redirectURI;  // empty where none is needed
  };

  ServiceSettings() = default;  // no services
  explicit ServiceSettings(Json settings) : settings_(std::move(settings)) {}
  // A missing file means no services. An existing one is made readable by its owner only, because it holds secrets.
  static ServiceSettings read(const std::string& directory);

  // The error tells the administrator what is missing, and in which file.
  Result<Client> client(std::string_view service) const;
  // The service's URL, without a slash at the end. It must be encrypted (https), or lead to 127.0.0.1.
  Result<std::string> url(std::string_view service) const;
  Result<std::string> secret(std::string_view service, std::string_view name) const;

 private:
  std::string text(std::string_view service, std::string_view key) const;

  Json settings_ = Json::object();
  std::string path_ = "services.json";
};

}  // namespace kiv
