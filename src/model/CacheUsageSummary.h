#pragma once

#include <string>

#include "core/base/Error.h"

namespace kiv::CacheUsageSummary {

// What a cache usage report says, as text: an overview for users, and details for whoever helps them. Agent and clients
// share it, so it knows nothing but the report's document. What that lacks counts as 0 or is left out.
std::string textForReport(const Json& report);

}  // namespace kiv::CacheUsageSummary
