#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <thread>

#include "kivevicter/CloudProvider.h"

namespace kiv {

// Frees the disk space of files whose contents are in a cloud, too. Used by one thread.
class ICloudFileEvictor final {
 public:
  using Sleep = std::function<void(std::chrono::seconds)>;

  explicit ICloudFileEvictor(
      CloudProvider& provider, Sleep sleep = [](auto time) { std::this_thread::sleep_for(time); })
      : provider_(provider), sleep_(std::move(sleep)) {}

  // A file that belongs to no cloud is left as it is, which is no error. A busy file is tried again, for half a minute.
  Result<> evictPathSynchronously(const std::string& path);

  static bool isTransientBusyError(const Error& error);
  static bool pathIsUnderMobileDocuments(const std::string& path);

 private:
  struct ProviderItem {
    std::string domain, identifier;
  };
  std::optional<ProviderItem> resolveFileProvider(const std::string& path);
  Result<> performEvict(std::string_view name, const std::string& path, const std::function<Result<>()>& evict);

  CloudProvider& provider_;
  const Sleep sleep_;
};

}  // namespace kiv
