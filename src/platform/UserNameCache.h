#pragma once

#include <sys/types.h>

#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

namespace kiv {

// Names and ids of users. Every answer is remembered, "no such user" too, so that a job asks the system once and not
// for every file. Owned by one backup run or restore job; any of its threads may ask.
class UserNameCache final {
 public:
  std::optional<std::string> userNameForUID(uid_t uid);
  std::optional<uid_t> uidForUserName(const std::optional<std::string>& name);

 private:
  std::mutex mutex_;  // guards both maps, also while the system is asked: the others mostly want the same name
  std::unordered_map<uid_t, std::optional<std::string>> userNamesByUID_;
  std::unordered_map<std::string, std::optional<uid_t>> uidsByUserName_;
};

}  // namespace kiv
