#pragma once

namespace kiv {

// Who changes a record or a setting. A change by its user marks it for the management service; what comes from there
// leaves the mark as it is.
enum class ChangedBy { user, service };

}  // namespace kiv
