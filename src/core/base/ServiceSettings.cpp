#include "core/base/ServiceSettings.h"

#include <filesystem>
#include <fstream>
#include <iterator>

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
  const std::string text(std::istreambuf_iterator<char>(file), {});
  if (auto parsed = json::parse(text))
    settings.settings_ = *std::move(parsed);
  else
    LOG_ERROR("{}: {}", settings.path_, parsed.error());
  return settings;
}

Result<ServiceSettings::Client> ServiceSettings::client(std::string_view service) const {
  const Json* const entry = json::object(settings_, service);
  const auto text = [&](const char* key) { return entry ? json::text(*entry, key).value_or("") : ""; };
  Client client{text("clientId"), text("clientSecret"), text("redirectURI")};
  if (!client.id.empty()) return client;
  return fail(errorDomain, -1,
              fmt::format("This installation is not registered with the service. Its administrator needs to write the "
                          "\"clientId\" and \"clientSecret\" of \"{}\" into {} and restart the agent.",
                          service, path_));
}

}  // namespace kiv
