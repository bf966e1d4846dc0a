#include "platform/UserNameCache.h"

#include <pwd.h>

#include "core/base/ZoLog.h"
#include "platform/linux/Accounts.h"

namespace kiv {

std::optional<std::string> UserNameCache::userNameForUID(uid_t uid) {
  const std::lock_guard lock(mutex_);
  const auto [place, isNew] = userNamesByUID_.try_emplace(uid);
  if (isNew) {
    passwd user;
    std::vector<char> texts;
    const int error = askAccounts(getpwuid_r, uid, user, texts);
    if (error == 0)
      place->second = user.pw_name;
    else if (error == ENOENT)
      LOG_INFO("failed to get username for user ID {}: no such user", uid);
    else
      LOG_ERROR("{}", posixError(error, fmt::format("failed to get username for user ID {}", uid)));
  }
  return place->second;
}

std::optional<uid_t> UserNameCache::uidForUserName(const std::optional<std::string>& name) {
  if (!name) return std::nullopt;
  const std::lock_guard lock(mutex_);
  const auto [place, isNew] = uidsByUserName_.try_emplace(*name);
  if (isNew) {
    passwd user;
    std::vector<char> texts;
    const int error = askAccounts(getpwnam_r, name->c_str(), user, texts);
    if (error == 0)
      place->second = user.pw_uid;
    else
      LOG_WARN("{}", posixError(error, fmt::format("failed to get uid for username {}", *name)));
  }
  return place->second;
}

}  // namespace kiv
