#pragma once

#include <string>

#include "core/base/Error.h"

namespace kiv::CacheUsageSummary {

// What a cache usage report says, as text: an overview for users, and details for whoever helps them. Agent and clients
// share it, so it uses only the report's document. Values that the document lacks count as 0 or are left out.
std::string textForReport(const Json& report);

}  // namespace kiv::CacheUsageSummary
