#include "kivevicter/ICloudFileEvictor.h"

#include <algorithm>
#include <filesystem>

#include "core/base/ZoLog.h"

namespace kiv {
namespace {

constexpr int kEvictRetryDelaysSeconds[] = {2, 8, 20};
constexpr int64_t kFileIsLocked = 255;  // of the domain NSCocoaErrorDomain

}  // namespace

Result<> ICloudFileEvictor::evictPathSynchronously(const std::string& path) {
  if (const auto item = resolveFileProvider(path))
    return performEvict("FileProvider", path, [&] { return provider_.evictItem(item->domain, item->identifier); });

  if (!provider_.isUbiquitousItem(path)) {
    if (!pathIsUnderMobileDocuments(path)) {
      LOG_DEBUG("not under a FileProvider or iCloud ubiquity, skipping evict: {}", path);
      return {};
    }
    LOG_INFO("isUbiquitousItemAtURL returned NO for {}; under ~/Library/Mobile Documents/, attempting evict anyway",
             path);
  }
  return performEvict("iCloud ubiquity", path, [&]() -> Result<> {
    if (const bool isEvicted = TRY(provider_.evictUbiquitousItem(path)); isEvicted) return {};
    return fail("ICloudFileEvictor", -1, "evictUbiquitousItemAtURL: returned NO without populating NSError");
  });
}

std::optional<ICloudFileEvictor::ProviderItem> ICloudFileEvictor::resolveFileProvider(const std::string& path) {
  constexpr std::string_view kNext = "trying legacy iCloud ubiquity";
  const auto item = provider_.identifierForUserVisibleFile(path);
  if (!item) {
    if (item.error().isErrorWithDomain(CloudProvider::errorDomain, CloudProvider::kNoSuchItem))
      LOG_DEBUG("FileProvider getIdentifierForUserVisibleFileAtURL {}: {}", path, item.error());
    else
      LOG_INFO("FileProvider getIdentifierForUserVisibleFileAtURL {}: {}; {}", path, item.error(), kNext);
    return std::nullopt;
  }
  if (!item->identifier || !item->domain) {
    LOG_DEBUG("FileProvider getIdentifierForUserVisibleFileAtURL {}: nil identifiers with no error; {}", path, kNext);
    return std::nullopt;
  }
  const auto domains = provider_.domains();
  if (!domains)
    LOG_INFO("FileProvider getDomainsWithCompletionHandler {}: {}; {} (path {})", *item->domain, domains.error(), kNext,
             path);
  else if (std::ranges::find(*domains, *item->domain) == domains->end())
    LOG_INFO("no live FileProvider domain matches identifier {}; {} (path {})", *item->domain, kNext, path);
  else if (!provider_.hasManagerForDomain(*item->domain))
    LOG_INFO("no FileProvider manager for domain {}; {} (path {})", *item->domain, kNext, path);
  else
    return ProviderItem{*item->domain, *item->identifier};
  return std::nullopt;
}

Result<> ICloudFileEvictor::performEvict(std::string_view name, const std::string& path,
                                         const std::function<Result<>()>& evict) {
  constexpr size_t kRetries = std::size(kEvictRetryDelaysSeconds);
  for (size_t attempt = 0;; ++attempt) {
    auto evicted = evict();
    if (evicted) {
      LOG_DEBUG("{} evicted {}", name, path);
      return evicted;
    }
    if (attempt == kRetries || !isTransientBusyError(evicted.error())) {
      LOG_INFO("{} evict {}: {}", name, path, evicted.error());
      return evicted;
    }
    const int delay = kEvictRetryDelaysSeconds[attempt];
    LOG_INFO("{} evict {}: {}; retrying in {}s (attempt {}/{})", name, path, evicted.error(), delay, attempt + 1,
             kRetries);
    sleep_(std::chrono::seconds(delay));
  }
}

bool ICloudFileEvictor::isTransientBusyError(const Error& error) {
  if (error.isErrorWithDomain("NSCocoaErrorDomain", kFileIsLocked) ||
      error.isErrorWithDomain(kPosixErrorDomain, posix::kEBUSY) ||
      error.isErrorWithDomain(kPosixErrorDomain, posix::kEAGAIN))
    return true;
  const auto found = error.info().find("NSUnderlyingError");
  if (found == error.info().end()) return false;
  const auto* underlying = std::get_if<std::shared_ptr<const Error>>(&found->second);
  return underlying && *underlying && isTransientBusyError(**underlying);
}

bool ICloudFileEvictor::pathIsUnderMobileDocuments(const std::string& path) {
  const auto normal = std::filesystem::path(path).lexically_normal();
  const std::vector<std::string> parts(normal.begin(), normal.end());  // the last one is empty after a slash
  return parts.size() > 5 && parts[0] == "/" && parts[1] == "Users" && parts[3] == "Library" &&
         parts[4] == "Mobile Documents" && !parts[5].empty();
}

}  // namespace kiv
