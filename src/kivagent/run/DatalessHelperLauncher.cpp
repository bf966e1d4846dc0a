#include "kivagent/run/DatalessHelperLauncher.h"

#include <map>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/FieldIO.h"
#include "kivevicter/KivEvicterProtocol.h"
#include "platform/FileStatus.h"

namespace kiv {
namespace {

// Returns the reason if the helper refuses to evict the file. Fails if the helper can't be talked to any more.
Result<std::optional<Error>> askToEvict(const std::string& path, HelperProcess& helper,
                                        std::chrono::milliseconds longestAnswer) {
  Bytes request;
  IntegerIO::writeUInt32(evicter::kEvictPath, request);
  StringIO::write(path, request);
  BufferedInputStream& in = *TRY(helper.ask(request, longestAnswer));
  if (const bool isEvicted = TRY(BooleanIO::read(in)); isEvicted) return std::nullopt;
  const auto error = TRY(NSErrorIO::read(in));
  return error.value_or(Error("DatalessHelperLauncherErrorDomain", -1, "no reason given"));
}

}  // namespace

DatalessHelperLauncher::Paths DatalessHelperLauncher::evictPaths(const Paths& paths) const {
  Paths failed;
  std::map<uid_t, Paths> groups;
  for (const std::string& path : paths) {
    if (const auto status = FileStatus::ofPath(path)) {
      groups[status->uid].push_back(path);
    } else {
      LOG_DEBUG("lstat {}: {}; skipping evict", path, status.error());
      failed.push_back(path);
    }
  }
  for (const auto& [owner, group] : groups) {
    const Paths left = evictGroup(group, owner);
    failed.insert(failed.end(), left.begin(), left.end());
  }
  LOG_DEBUG("kivevicter handled {}/{} path{}; {} could not be evicted", paths.size() - failed.size(), paths.size(),
            plural(paths.size()), failed.size());
  return failed;
}

DatalessHelperLauncher::Paths DatalessHelperLauncher::evictGroup(const Paths& paths, uid_t owner) const {
  const auto helper = HelperProcess::start(program_, owner);
  if (!helper) {
    LOG_ERROR("{}; {} path{} will not be evicted", helper.error(), paths.size(), plural(paths.size()));
    return paths;
  }
  Paths failed;
  bool isBroken = false;
  for (const std::string& path : paths) {
    if (!isBroken) {
      const auto refusal = askToEvict(path, **helper, longestAnswer_);
      if (refusal && !*refusal) continue;
      if (refusal) {
        LOG_INFO("kivevicter could not evict {}: {}", path, **refusal);
      } else {
        LOG_ERROR("talking to kivevicter about {} failed: {}; treating remainder as failed", path, refusal.error());
        isBroken = true;
      }
    }
    failed.push_back(path);
  }

  if (!isBroken) {
    Bytes request;
    IntegerIO::writeUInt32(evicter::kExit, request);
    if (const auto written = (*helper)->ask(request, longestAnswer_); !written)
      LOG_DEBUG("kivevicter exit write failed: {}", written.error());
  }
  const auto exitCode = (*helper)->finish(longestEnd_);
  if (!exitCode)
    LOG_ERROR("kivevicter of user {} doesn't end; terminating it", owner);
  else if (*exitCode != 0)
    LOG_INFO("kivevicter of user {} exited with status {}", owner, *exitCode);
  return failed;
}

}  // namespace kiv
