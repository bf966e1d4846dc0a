#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "storage/cloud/CloudClient.h"

namespace kiv {

constexpr std::string_view kMSGraphErrorDomain = "MSGraphErrorDomain";

// One user's permission to use an account at Microsoft. With each access token comes a new refresh token. Each expires
// after 90 days, so the newest must be kept to stay logged in. Any number of threads.
class MSGraphLogin final {
 public:
  // Called with each new refresh token, and with the one that it replaces.
  using DidChange = std::function<void(const std::string& before, const std::string& refreshToken)>;

  // `owner` keeps locations apart that begin with the same refresh token, but each store the next ones.
  explicit MSGraphLogin(std::string refreshToken, std::string_view owner = "", DidChange didChange = {});

  const std::string key;  // in AccessTokens
  std::string refreshToken() const;
  Result<AccessToken> grant(CloudServices& services, const CloudClient& client, OpDelegate* opDelegate);

 private:
  const DidChange didChange_;
  mutable std::mutex mutex_;  // guards the refresh token
  std::string refreshToken_;
};

// Sends requests to Microsoft Graph. Without a login, for links that carry their own permission.
CloudClient msGraphClient(CloudServices& services, const StorageLocationOptions& options,
                          std::shared_ptr<MSGraphLogin> login);

}  // namespace kiv
