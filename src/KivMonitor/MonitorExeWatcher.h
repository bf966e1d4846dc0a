#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>
#include <functional>
#include <string>

#include "core/base/MainQueue.h"
#include "core/base/Result.h"
#include "core/base/Settings.h"

namespace kiv {

// Tells once when the running program's file was replaced by another version. Lives on `queue`; asks the new program
// for its version on `requests`, since that may take a while.
class MonitorExeWatcher final {
 public:
  static constexpr std::string_view errorDomain = "MonitorExeWatcherErrorDomain";

  MonitorExeWatcher(MainQueue& queue, MainQueue& requests, std::string exe, std::function<void()> versionDidChange,
                    std::string version = std::string(settings::kVersion));

 private:
  void watch();
  void appFilesChanged();
  Result<std::string> versionOnDisk() const;

  MainQueue& queue_;
  MainQueue& requests_;
  const std::string exe_;
  const std::function<void()> versionDidChange_;
  const std::string version_;
  boost::asio::posix::stream_descriptor events_;
};

}  // namespace kiv
