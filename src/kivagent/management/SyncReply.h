#pragma once

#include <functional>

#include "core/crypto/RSAKey.h"
#include "kivagent/server/KivServer.h"

// What the management service wants changed on this computer. Nothing is written where nothing differs: the service may
// send the same reply again and again, and a plan that is saved restarts its backup.
namespace kiv {

// What can't be applied is left out. Its error names it, and does so for all others like it.
Result<> applyReply(KivServer& server, const Json& reply, const RSAKey& groupKey,
                    const std::function<void()>& appPasswordDidChange);

// Plans and storage locations that a group has brought, but for those of this one.
Result<> deactivateManagedRecords(KivServer& server, const std::optional<std::string>& exceptOfGroup = {});

// The active one, else the last changed. -2 without one.
Result<BackupPlan> backupPlanWithUUID(KivServer& server, const std::string& uuid);

}  // namespace kiv
