#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "storage/cloud/CloudClient.h"

namespace kiv {

constexpr std::string_view kMSGraphErrorDomain = "MSGraphErrorDomain";

// One user's permission to use an account at Microsoft. With each access token comes a new refresh token, and each of
// those ends 90 days after its issue: only who keeps the newest stays logged in. Any number of threads.
class MSGraphLogin final {
 public:
  // Hears of each new refresh token, and which one it replaces.
  using DidChange = std::function<void(const std::string& before, const std::string& refreshToken)>;

  // `owner` keeps apart those who begin with the same refresh token and each store the next one.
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
