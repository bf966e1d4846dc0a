#pragma once

#include "core/base/Result.h"
#include "core/base/ServiceSettings.h"
#include "model/StorageLocation.h"
#include "storage/ItemFSRegistry.h"

namespace kiv {

// Whether a run could work with its storage location now; the error says why not. A login that is refused is the
// POSIX error 80, which no new try will mend. May take as long as connecting does.
Result<> isStorageLocationReachable(const StorageLocation& location, const StorageServices& services,
                                    const ServiceSettings& settings, OpDelegate* opDelegate);

}  // namespace kiv
