#include "kivagent/management/ProGroup.h"

#include "online/KivProService.h"

namespace kiv {

Result<> setProGroup(KivServer& server, ProSync& sync, const std::string& scriptKeyId,
                     const std::string& scriptPrivateKeyPEM) {
  // The address and the key are checked before anything else: the service never forgets a computer that it knows.
  TRY(server.services.url("management"));
  const auto scriptKey = TRY(KivProService::ScriptKey::open(scriptKeyId, scriptPrivateKeyPEM));
  const std::string serial = TRY(server.identity.serial());
  const auto keyPair = TRY(server.identity.existingOrNewKeyPair());
  TRY(sync.start());
  // The synchronisation tells the service this computer's key. That works even if a part of the reply can't be applied
  // here: a bad plan must not hold the computer in its present group.
  const auto synchronised = sync.waitForNextCycle();
  const auto joined = KivProService(server.services, &server.opDelegate()).setProGroup(serial, *keyPair, scriptKey);
  if (!joined) return synchronised ? joined : synchronised;
  sync.beginNextCycle();
  return {};
}

}  // namespace kiv
