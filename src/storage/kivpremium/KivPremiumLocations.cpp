#include "storage/kivpremium/KivPremiumLocations.h"

#include "core/base/Settings.h"
#include "core/base/ZoLog.h"
#include "online/KivService.h"
#include "storage/StorageLocationFS.h"
#include "storage/kivpremium/KivPremiumStorage.h"

namespace kiv {
namespace {

// Finds the region with the account's data. The location remembers it, unless it is inactive.
Result<> completeRegion(ItemFSRequest& request, const KivPremiumStorage::Account& account,
                        const ServiceSettings& settings) {
  StorageLocation& location = request.location;
  if (!location.regionName.value_or("").empty()) return {};
  const auto region =
      KivService(settings, request.opDelegate).getKivPremiumRegionName(account.gcsCreds, account.computerSerial);
  if (!region) {
    TRY(shouldContinue(request.opDelegate));
    LOG_ERROR("failed to get region name for Kiv Premium: {}", region.error().description());
    std::string text = "The region name of the premium storage is missing. " + region.error().description();
    if (!settings::kSupportAddress.empty())
      text += fmt::format(" Please e-mail {} for assistance.", settings::kSupportAddress);
    return fail(StorageLocationFS::errorDomain, -1, std::move(text));
  }
  location.regionName = *region;
  return location.active ? request.saveLocation() : Result<>();
}

}  // namespace

void registerKivPremiumLocations(ItemFSRegistry& registry, CloudServices& services, ComputerIdentity& identity) {
  registry.add("kivpremium", [&](ItemFSRequest& request) -> Result<OpenedItemFS> {
    const KivPremiumStorage::Account account{request.password.value_or(""), TRY(identity.serial())};
    TRY(completeRegion(request, account, services.settings));
    std::string url = TRY(KivPremiumStorage::urlForRegionName(*request.location.regionName, services.settings));
    return OpenedItemFS{
        .itemFS = std::make_unique<KivPremiumStorage>(services, request.options, account, std::move(url)),
        .pathPrefix = request.location.path.value_or("")};
  });
}

}  // namespace kiv
