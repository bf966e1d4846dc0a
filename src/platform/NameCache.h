#pragma once

#include <sys/types.h>

#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

namespace kiv {

// Names and ids of users and groups. Every answer is remembered, "no such user" too, so that a job asks the system once
// and not for every file. Owned by one backup run or restore job; any of its threads may ask.
class NameCache final {
 public:
  std::optional<std::string> userNameForUID(uid_t uid);
  std::optional<uid_t> uidForUserName(const std::optional<std::string>& name);
  std::optional<std::string> groupNameForGID(gid_t gid);
  std::optional<gid_t> gidForGroupName(const std::optional<std::string>& name);

 private:
  using Names = std::unordered_map<id_t, std::optional<std::string>>;
  using Ids = std::unordered_map<std::string, std::optional<id_t>>;

  std::mutex mutex_;  // guards the maps, even while the system is asked: other threads mostly want the same name
  Names userNames_, groupNames_;
  Ids uids_, gids_;
};

}  // namespace kiv
