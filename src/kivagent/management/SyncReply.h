#pragma once

#include <functional>

#include "core/crypto/RSAKey.h"
#include "kivagent/server/KivServer.h"

// What the management service wants changed on this computer. Nothing is written where nothing differs: the service may
// send the same reply again and again, and a plan that is saved restarts its backup.
namespace kiv {

// Leaves out what can't be applied. The error names all such parts.
Result<> applyReply(KivServer& server, const Json& reply, const RSAKey& groupKey,
                    const std::function<void()>& appPasswordDidChange);

// Deactivates the plans and storage locations that groups have brought, except those of the given group.
Result<> deactivateManagedRecords(KivServer& server, const std::optional<std::string>& exceptOfGroup = {});

// The active plan with this UUID, else the one that was changed last. -2 when there is none.
Result<BackupPlan> backupPlanWithUUID(KivServer& server, const std::string& uuid);

}  // namespace kiv
