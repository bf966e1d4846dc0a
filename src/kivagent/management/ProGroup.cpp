#include "kivagent/management/ProGroup.h"

#include "online/KivProService.h"

namespace kiv {

Result<> setProGroup(KivServer& server, ProSync& sync, const std::string& scriptKeyId,
                     const std::string& scriptPrivateKeyPEM) {
  TRY(server.services.url("management"));  // without the service, nothing of it begins
  const std::string serial = TRY(server.identity.serial());
  const auto keyPair = TRY(server.identity.existingOrNewKeyPair());
  TRY(sync.start());
  TRY(sync.waitForNextCycle());  // so that the service knows the key
  TRY(KivProService(server.services, &server.opDelegate())
          .setProGroup(serial, *keyPair, scriptKeyId, scriptPrivateKeyPEM));
  sync.beginNextCycle();
  return {};
}

}  // namespace kiv
