#include "kivevicter/KivEvicter.h"

#include <grp.h>
#include <pwd.h>

#include "core/base/ZoLog.h"
#include "core/io/FieldIO.h"
#include "kivevicter/KivEvicterProtocol.h"
#include "platform/System.h"

namespace kiv {
namespace {

constexpr std::string_view kErrorDomain = "KivEvicterErrorDomain";

Result<> becomeUser(uid_t uid) {
  if (uid == ::getuid()) return {};
  errno = 0;
  const passwd* user = ::getpwuid(uid);
  if (!user) return fail(posixError(errno ? errno : EINVAL, "setuid"));
  // The groups first: the new user has no right to change them.
  if (::initgroups(user->pw_name, user->pw_gid) != 0 || ::setgid(user->pw_gid) != 0 || ::setuid(uid) != 0)
    return fail(posixError(errno, "setuid"));
  return {};
}

}  // namespace

Result<> KivEvicter::start() {
  const auto logs = TRY(StringIO::read(in_));
  const uint32_t level = TRY(IntegerIO::readUInt32(in_));
  const uint32_t uid = TRY(IntegerIO::readUInt32(in_));
  TRY(becomeUser(uid));
  const std::string system = System::productVersion().value_or("unknown system");
  auto& log = ZoLog::shared();
  auto logging = log.initializeWithLogsDir(logs.value_or(""), kKivevicter, system);
  if (!logging) logging = log.initializeWithLogsDir("/tmp/kivevicter", kKivevicter, system);  // a user without a home
  log.setZoLogLevel(static_cast<int32_t>(level));
  if (!logging) LOG_DEBUG("kivevicter has no log: {}", logging.error());
  LOG_DEBUG("kivevicter started; euid={}", ::geteuid());
  return {};
}

Result<> KivEvicter::reply(const Result<>& result) {
  Bytes reply;
  BooleanIO::write(result.has_value(), reply);
  if (!result) NSErrorIO::write(result.error(), reply);
  return out_.writeFully(reply);
}

int KivEvicter::run() {
  if (const auto started = start(); !started) {
    if (const auto replied = reply(started); !replied) LOG_ERROR("{}", replied.error());
    LOG_ERROR("init error: {}", started.error());
    return 1;
  }
  while (true) {
    const auto command = IntegerIO::readUInt32(in_);
    if (!command) {
      LOG_DEBUG("stdin closed: {}", command.error());
      return 0;
    }
    if (*command == evicter::kExit) return 0;
    Result<> result;
    if (*command == evicter::kEvictPath) {
      const auto path = StringIO::read(in_);
      if (!path) {
        LOG_ERROR("failed to read path: {}", path.error());
        return 1;
      }
      if (*path) result = evictor_.evictPathSynchronously(**path);
    } else {
      result = fail(kErrorDomain, -1, fmt::format("unknown command ID: 0x{:04x}", *command));
    }
    if (const auto replied = reply(result); !replied) {
      LOG_ERROR("write error: {}", replied.error());
      return 1;
    }
  }
}

}  // namespace kiv
