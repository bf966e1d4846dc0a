#include "core/base/ServiceSettings.h"

#include <filesystem>
#include <fstream>

#include "core/base/ZoLog.h"

namespace kiv {

ServiceSettings ServiceSettings::read(const std::string& directory) {
  ServiceSettings settings;
  settings.path_ = directory + "/services.json";
  std::error_code error;
  if (!std::filesystem::exists(settings.path_, error)) return settings;
  using std::filesystem::perms;
  std::filesystem::permissions(settings.path_, perms::owner_read | perms::owner_write, error);
  if (error) LOG_ERROR("others may read {}: {}", settings.path_, error.message());
  std::ifstream file(settings.path_);
  std::string text;
  std::getline(file, text, '\0');  // an iterator would throw if the file can't be read
  if (auto parsed = json::parse(text))
    settings.settings_ = *std::move(parsed);
  else
    LOG_ERROR("{}: {}", settings.path_, parsed.error());
  return settings;
}

std::string ServiceSettings::text(std::string_view service, std::string_view key) const {
  const Json* const entry = json::object(settings_, service);
  return entry ? json::text(*entry, key).value_or("") : "";
}

Result<ServiceSettings::Client> ServiceSettings::client(std::string_view service) const {
  Client client{text(service, "clientId"), text(service, "clientSecret"), text(service, "redirectURI")};
  if (!client.id.empty()) return client;
  return fail(errorDomain, -1,
              fmt::format("This installation is not registered with the service. Its administrator needs to write the "
                          "\"clientId\" and \"clientSecret\" of \"{}\" into {} and restart the agent.",
                          service, path_));
}

Result<std::string> ServiceSettings::url(std::string_view service) const {
  std::string url = TRY(secret(service, "url"));
  while (url.ends_with('/')) url.pop_back();
  // Neither "127.0.0.1.example.com" nor "127.0.0.1:1@example.com" is this computer.
  const bool isHere = url.starts_with("http://127.0.0.1:") || url.starts_with("http://127.0.0.1/");
  if (url.starts_with("https://") || (isHere && !url.contains('@'))) return url;
  return fail(errorDomain, -1,
              fmt::format("The \"url\" of \"{}\" in {} must begin with \"https://\".", service, path_));
}

Result<std::string> ServiceSettings::secret(std::string_view service, std::string_view name) const {
  std::string secret = text(service, name);
  if (!secret.empty()) return secret;
  return fail(
      errorDomain, -1,
      fmt::format("This installation does not use the service: {} has no \"{}\" of \"{}\".", path_, name, service));
}

}  // namespace kiv
