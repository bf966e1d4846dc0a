#include "platform/GroupNameCache.h"

#include <grp.h>

#include "core/base/ZoLog.h"
#include "platform/linux/Accounts.h"

namespace kiv {

std::optional<std::string> GroupNameCache::groupNameForGID(gid_t gid) {
  const std::lock_guard lock(mutex_);
  const auto [place, isNew] = groupNamesByGID_.try_emplace(gid);
  if (isNew) {
    group found;
    std::vector<char> texts;
    const int error = askAccounts(getgrgid_r, gid, found, texts);
    if (error == 0)
      place->second = found.gr_name;
    else
      LOG_DEBUG("{}", posixError(error, fmt::format("failed to get group name for group ID {}", gid)));
  }
  return place->second;
}

std::optional<gid_t> GroupNameCache::gidForGroupName(const std::optional<std::string>& name) {
  if (!name) return std::nullopt;
  const std::lock_guard lock(mutex_);
  const auto [place, isNew] = gidsByGroupName_.try_emplace(*name);
  if (isNew) {
    group found;
    std::vector<char> texts;
    const int error = askAccounts(getgrnam_r, name->c_str(), found, texts);
    if (error == 0)
      place->second = found.gr_gid;
    else
      LOG_WARN("{}", posixError(error, fmt::format("failed to get gid for group name {}", *name)));
  }
  return place->second;
}

}  // namespace kiv
