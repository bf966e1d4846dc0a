#pragma once

namespace kiv {

// Who changes a record or a setting. A user's change marks it for the management service. A change that comes from the
// service leaves the mark as it is.
enum class ChangedBy { user, service };

}  // namespace kiv
