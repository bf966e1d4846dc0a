#pragma once

#include <sys/types.h>

#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

namespace kiv {

// The same for groups as UserNameCache for users.
class GroupNameCache final {
 public:
  std::optional<std::string> groupNameForGID(gid_t gid);
  std::optional<gid_t> gidForGroupName(const std::optional<std::string>& name);

 private:
  std::mutex mutex_;  // guards both maps
  std::unordered_map<gid_t, std::optional<std::string>> groupNamesByGID_;
  std::unordered_map<std::string, std::optional<gid_t>> gidsByGroupName_;
};

}  // namespace kiv
