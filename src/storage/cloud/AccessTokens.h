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

// What a service gave for a login, for some time.
struct AccessToken {
  std::string text;
  std::optional<Date> expirationDate;
  Json details;  // what else came with it: B2 names its servers there
};

// The access tokens of all accounts, in memory only. Any number of threads.
class AccessTokens final {
 public:
  // Asks the service for a new token, with all repetitions.
  using Grant = std::function<Result<AccessToken>(OpDelegate*)>;

  // The token of now. Without one, or a quarter of an hour before its end, a new one is asked for: by one thread, while
  // the others wait for it. A token that still holds is good enough when there is no new one.
  Result<AccessToken> token(const std::string& key, const Grant& grant, OpDelegate* opDelegate);

  // The service refused this token. Another one that has come meanwhile stays.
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
