#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "model/StorageLocation.h"
#include "storage/ItemFS.h"
#include "storage/Secret.h"

namespace kiv {

class ItemFSRegistry;
class NetworkVolumes;

// What is needed to open storage locations. The agent makes one and lends it; any thread may use it.
struct StorageServices {
  const ItemFSRegistry& registry;
  const SecretStore& secrets;
  StorageLocationStore& locations;
  NetworkVolumes* networkVolumes = nullptr;  // for users' own files on shares; locations there don't need it
};

struct StorageLocationOptions {
  std::string tempRelativePath = "/temp";  // for providers that write through temporary files
  bool allowConstrainedNetworkAccess = true;
  bool allowExpensiveNetworkAccess = true;
  // Logs in at once, and accepts the server's present key as the right one from now on.
  bool acceptsFingerprint = false;
  OpeningTime openingTime = std::chrono::steady_clock::now();
};

// One location to be opened. A provider that learns something lasting, such as the region, enters it in `location` and
// calls saveLocation().
struct ItemFSRequest {
  StorageLocation& location;
  const StorageServices& services;
  const StorageLocationOptions& options;
  OpDelegate* opDelegate;
  std::optional<std::string> password;  // or key, or token
  std::optional<std::string> privateKeyPassphrase;

  // Saves a changed location, unless it was never saved before: then whoever made it decides whether to keep it.
  Result<> saveLocation();
};

// A provider's item file system for one location, and what the rest of the agent must know of it.
struct OpenedItemFS {
  std::unique_ptr<ItemFS> itemFS;
  std::string pathPrefix;          // stands before every relative path
  bool usesTempFiles = false;      // a run empties the temporary directory at its start
  bool cachesPacksLocally = true;  // false where reading a pack again is as good as a cached copy
  // Deletes an archive of a vault. Empty for providers without vaults.
  std::function<Result<>(const std::string& archiveId, const std::string& vault, OpDelegate*)> deleteArchive;
};

// What a provider's folder registers.
struct ItemFSProvider {
  using Open = std::function<Result<OpenedItemFS>(ItemFSRequest&)>;
  // Takes the parameters that only this provider has from a client's request, for a new location or a saved one, and
  // refuses wrong ones. The names that all providers share (username, password ...) have been taken already.
  using Describe = std::function<Result<>(ItemFSRequest&, const Json& params)>;
  Open open;
  Describe describe;  // may be empty
};

// The providers of this program by provider type. Filled at the start, then only read.
class ItemFSRegistry final {
 public:
  // The type under which folders on a network share are registered. Their path begins with "//".
  static constexpr std::string_view kNetworkShare = "folder on a network share";

  void add(std::string_view providerType, ItemFSProvider::Open open, ItemFSProvider::Describe describe = {}) {
    providers_.insert_or_assign(std::string(providerType), ItemFSProvider{std::move(open), std::move(describe)});
  }
  const ItemFSProvider* provider(std::string_view providerType) const;  // null when nobody registered

 private:
  std::map<std::string, ItemFSProvider, std::less<>> providers_;
};

}  // namespace kiv
