#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/base/OpDelegate.h"
#include "core/base/Result.h"

namespace kiv {

// What a service grants after a login, for some time.
struct AccessToken {
  std::string text;
  std::optional<Date> expirationDate;
  Json details;  // what else the service sent: B2 names its servers there
};

// The access tokens of all accounts, in memory only. Any number of threads.
class AccessTokens final {
 public:
  // Asks the service for a new token, with all repetitions.
  using Grant = std::function<Result<AccessToken>(OpDelegate*)>;

  // Gives the present token. If there is none, or it ends within a quarter of an hour, one thread asks for a new token
  // while the others wait. When that fails, a token that still holds is good enough.
  Result<AccessToken> token(const std::string& key, const Grant& grant, OpDelegate* opDelegate);

  // Forgets a token that the service refused. If it was replaced meanwhile, the new one stays.
  void refuse(const std::string& key, const std::string& text);

 private:
  struct Entry {
    std::timed_mutex renewal;  // held while a new token is asked for
    std::mutex mutex;          // guards the token
    std::optional<AccessToken> token;
  };
  Entry& entry(const std::string& key);

  std::mutex mutex_;
  std::map<std::string, std::unique_ptr<Entry>> entries_;
};

}  // namespace kiv
