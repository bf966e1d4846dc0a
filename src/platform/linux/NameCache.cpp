#include "platform/NameCache.h"

#include <grp.h>
#include <pwd.h>

#include "core/base/ZoLog.h"
#include "platform/linux/Accounts.h"

namespace kiv {

// The remembered answer for the key. The first time, it is the field of the entry that the system finds.
template <class Known, class Ask, class Key, class Entry, class Field, class Failed>
static typename Known::mapped_type lookUp(Known& known, Ask ask, Key key, Field Entry::*field, Failed&& failed) {
  const auto [place, isNew] = known.try_emplace(key);
  if (isNew) {
    Entry entry;
    std::vector<char> texts;
    if (const int error = askAccounts(ask, key, entry, texts))
      failed(error);
    else
      place->second = entry.*field;
  }
  return place->second;
}

std::optional<std::string> NameCache::userNameForUID(uid_t uid) {
  const std::lock_guard lock(mutex_);
  return lookUp(userNames_, getpwuid_r, uid, &passwd::pw_name, [&](int error) {
    if (error == ENOENT)
      LOG_INFO("failed to get username for user ID {}: no such user", uid);
    else
      LOG_ERROR("{}", posixError(error, fmt::format("failed to get username for user ID {}", uid)));
  });
}

std::optional<uid_t> NameCache::uidForUserName(const std::optional<std::string>& name) {
  if (!name) return std::nullopt;
  const std::lock_guard lock(mutex_);
  return lookUp(uids_, getpwnam_r, name->c_str(), &passwd::pw_uid, [&](int error) {
    LOG_WARN("{}", posixError(error, fmt::format("failed to get uid for username {}", *name)));
  });
}

std::optional<std::string> NameCache::groupNameForGID(gid_t gid) {
  const std::lock_guard lock(mutex_);
  return lookUp(groupNames_, getgrgid_r, gid, &group::gr_name, [&](int error) {
    LOG_DEBUG("{}", posixError(error, fmt::format("failed to get group name for group ID {}", gid)));
  });
}

std::optional<gid_t> NameCache::gidForGroupName(const std::optional<std::string>& name) {
  if (!name) return std::nullopt;
  const std::lock_guard lock(mutex_);
  return lookUp(gids_, getgrnam_r, name->c_str(), &group::gr_gid, [&](int error) {
    LOG_WARN("{}", posixError(error, fmt::format("failed to get gid for group name {}", *name)));
  });
}

}  // namespace kiv
