#pragma once

#include <atomic>

#include "core/codec/GZip.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/ProEncryptedObject.h"
#include "core/http/TestHTTPServer.h"
#include "kivagent/server/TestServer.h"

namespace kiv {

// Making a key takes seconds, so the tests use one for both the computer and its group.
inline const RSAKey& testKey() {
  static const RSAKey made = RSAKey::generate("TestErrorDomain").value();
  return made;
}

// A managed computer, and a service that answers each synchronisation alike.
class TestManagement : public TestServer {
 protected:
  TestManagement() {
    end();
    const std::string& directory = KivAgentConstants::shared().applicationSupportDir;
    const Json services{{"management", {{"url", service_.url()}, {"sharedSecret", "secret"}}}};
    const Json keys{{"privateKeyPEM", valueOf(testKey().privateKeyPEM())}};
    valueOf(writeAtomically(directory + "/services.json", bytesOf(json::write(services)), 0600));
    valueOf(writeAtomically(directory + "/computerKeys.json", bytesOf(json::write(keys)), 0600));
    start();
    join("G");
  }

  void join(const std::string& groupUUID) {
    reply_ = {{"encryptedGroupPrivateKeyPEM", valueOf(testKey().privateKeyPEM())},
              {"encryptedGroupPrivateKeyPassphrase", encodeBase64(valueOf(testKey().encrypt(bytesOf("passphrase"))))},
              {"proGroupUUID", groupUUID}};
  }

  // The service's thread uses these during a request.
  Json reply_, request_;
  std::function<void()> duringRequest_ = [] {};
  std::atomic<int> status_ = 200;
  std::chrono::milliseconds delay_{0};

 private:
  TestHTTPServer service_{[this](const TestHTTPRequest& request) -> TestHTTPResponse {
    request_ = valueOf(json::parse(valueOf(gzipInflate(bytesOf(request.body)))));
    duringRequest_();
    return {.status = status_, .body = json::write(reply_), .delay = delay_};
  }};
};

}  // namespace kiv
