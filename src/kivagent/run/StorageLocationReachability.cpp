#include "kivagent/run/StorageLocationReachability.h"

#include <algorithm>
#include <filesystem>

#include "core/base/KivAgentConstants.h"
#include "core/base/ZoLog.h"
#include "core/http/URL.h"
#include "platform/NetworkState.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "StorageLocationReachabilityErrorDomain";

// For services on the internet.
Result<> hostReachable(const std::string& url) {
  const std::string& cloudURL = KivAgentConstants::shared().cloudURLString;
  std::string hostname = URL(cloudURL.empty() ? url : cloudURL).host.value_or("");
  std::erase_if(hostname, [](char c) { return c == '[' || c == ']'; });  // around an address of IPv6
  if (hostname.empty()) return fail(kErrorDomain, -1, "nil hostname argument for hostnameReachable");
  if (!NetworkState::hostIsReachable(hostname)) return fail(kErrorDomain, -1, "storage location not reachable");
  return {};
}

// Lets requests fail early: whoever asks whether a server is there doesn't want to wait until it is.
struct Question final : OpDelegate {
  explicit Question(OpDelegate* asker) : asker(asker) {}
  Result<> opShouldContinue() override { return shouldContinue(asker); }
  bool isAwaited() const override { return true; }
  OpDelegate* asker;
};

// Asks the server for the location's own folder, which need not exist yet.
Result<> canConnect(StorageLocation location, const StorageServices& services, OpDelegate* opDelegate) {
  Question question(opDelegate);
  const auto slfs = TRY(StorageLocationFS::open(location, services, &question));
  TRY(slfs.itemExistsAtRelativePath("/", &question));
  return {};
}

Result<> isFolderReachable(const StorageLocation& location, const StorageServices& services, OpDelegate* opDelegate) {
  const std::string path = location.path.value_or(""), name = location.name.value_or("");
  const auto colons = std::ranges::count(path, ':');
  const bool isShare = path.starts_with("//");
  if (isShare && colons == 1) {
    auto connected = canConnect(location, services, opDelegate);
    if (connected || connected.error().isErrorWithDomain(kPosixErrorDomain, posix::kEAUTH)) return connected;
    const std::string& reason = connected.error().description();
    return fail(
        Error(kErrorDomain, -1, fmt::format("unable to connect to {}{}{}", name, reason.empty() ? "" : ": ", reason))
            .with("NSUnderlyingError", std::make_shared<const Error>(connected.error())));
  }
  if (!isShare && colons == 1) return canConnect(location, services, opDelegate);
  if (isShare || colons > 0 || !path.starts_with('/'))
    return fail(kErrorDomain, -1, "unexpected local-folder storage location path: " + path);
  std::error_code error;
  const auto status = std::filesystem::status(path, error);
  if (std::filesystem::is_directory(status)) return {};
  return fail(
      kErrorDomain, -1,
      (std::filesystem::exists(status) ? "storage location not a folder: " : "storage location not found: ") + path);
}

}  // namespace

Result<> isStorageLocationReachable(const StorageLocation& location, const StorageServices& services,
                                    const ServiceSettings& settings, OpDelegate* opDelegate) {
  const int64_t dbId = location.dbId.value_or(0);
  if (location.hasPassword) TRY(services.secrets.load(Secret::passwordForStorageLocationDbId(dbId)));
  if (location.hasPrivateKeyPassphrase)
    TRY(services.secrets.load(Secret::privateKeyPassphraseForStorageLocationDbId(dbId)));

  const Provider& provider = location.provider();
  if (provider.isFolder) return isFolderReachable(location, services, opDelegate);
  if (provider.hasFingerprint) {
    auto connected = canConnect(location, services, opDelegate);
    // As libssh2 numbers them: a key that can't be used, and refused logins.
    constexpr int64_t kLoginErrors[] = {-16, -18, -19};
    if (connected || connected.error().domain() != "SFTPServerErrorDomain" ||
        !std::ranges::count(kLoginErrors, connected.error().code()))
      return connected;
    return fail(kPosixErrorDomain, posix::kEAUTH, connected.error().description());
  }
  if (provider.isPremium) {
    const std::string url = TRY(settings.url("online"));
    return hostReachable(url);
  }
  if (provider.number == 0) return {};  // opening it says what is wrong
  // S3-compatible providers have several hosts, and the location names one.
  const bool hasOneHost = !provider.host.empty() && !provider.isS3Compatible;
  return hostReachable(fmt::format("https://{}", hasOneHost ? provider.host : location.hostname.value_or("")));
}

}  // namespace kiv
