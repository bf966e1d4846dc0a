#pragma once

#include "online/ComputerIdentity.h"
#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// Makes storage locations at the maker's own service available. Clients can't add one: it comes with the account.
void registerKivPremiumLocations(ItemFSRegistry& registry, CloudServices& services, ComputerIdentity& identity);

}  // namespace kiv
