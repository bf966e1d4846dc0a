#include "online/KivProService.h"

#include <fmt/format.h>

#include "core/base/Date.h"
#include "core/base/ZoLog.h"
#include "core/codec/GZip.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/Random.h"
#include "core/crypto/SHA256Hash.h"
#include "online/ServiceRequest.h"
#include "platform/Computer.h"

namespace kiv {
namespace {

Result<Json> objectIn(ByteView reply) {
  auto parsed = TRY(json::parse(reply));
  if (!parsed.is_object()) return fail(KivProService::errorDomain, -1, "the service's reply is not a JSON object");
  return parsed;
}

}  // namespace

Result<Bytes> KivProService::post(const std::string& path, const Json& body) const {
  const std::string url = TRY(settings_.url("management")) + path;
  const Bytes compressed = TRY(gzipDeflate(bytesOf(json::write(body))));
  const std::string sharedSecret = TRY(settings_.secret("management", "sharedSecret"));
  const ServiceRequest request{.errorDomain = errorDomain,
                               .method = "POST",
                               .url = url,
                               .headers = {{"X-Kiv-Shared-Secret", sharedSecret},
                                           {"x-computer-serial-number", Computer::serialNumber().value_or("")},
                                           {"Content-Type", "application/json"},
                                           {"Content-Encoding", "gzip"}},
                               .body = compressed};
  LOG_DEBUG("sending KivProService POST {}", request.url);
  return request.performPersistently([](const Error& error) { return error.isTransientError(); }, pause_, opDelegate_);
}

Result<Json> KivProService::sync(const Json& params) const {
  return objectIn(TRY(post("/computerapi/v1/sync", params)));
}

Result<> KivProService::saveBackupPlanStats(const Json& params) const {
  TRY(post("/computerapi/v1/backupPlanStats", params));
  return {};
}

Result<Bytes> KivProService::executeSignedScriptRequest(const std::string& method, const std::string& path,
                                                        const std::string& query, const std::string& body,
                                                        const ScriptKey& scriptKey) const {
  const std::string timestamp = std::to_string(wholeSecondsSince1970(now()));
  const std::string nonce = encodeBase64(dataWithRandomBytesOfLength(16));
  const std::string text = fmt::format("{}|{}|{}|{}|{}|{}", method, path, query, timestamp, nonce,
                                       hexStringWithData(SHA256Hash::hashData(bytesOf(body))));
  const std::string url = TRY(settings_.url("management")) + path + (query.empty() ? "" : "?" + query);
  const Bytes signature = TRY(scriptKey.key.signSHA256(bytesOf(text)));
  ServiceRequest request{.errorDomain = errorDomain,
                         .method = method,
                         .url = url,
                         .headers = {{"X-Kivpro-Script-Key-Id", scriptKey.id},
                                     {"X-Kivpro-Timestamp", timestamp},
                                     {"X-Kivpro-Nonce", nonce},
                                     {"X-Kivpro-Signature", encodeBase64(signature)}},
                         .body = {body.begin(), body.end()}};
  if (!body.empty()) request.headers["Content-Type"] = "application/json";
  LOG_DEBUG("sending signed KivProService {} {}", method, request.url);
  return request.perform(opDelegate_);
}

Result<KivProService::ScriptKey> KivProService::ScriptKey::open(const std::string& id, std::string_view privateKeyPEM) {
  if (id.empty() || privateKeyPEM.empty()) return fail(errorDomain, -1, "missing script key credentials");
  return ScriptKey{id, TRY(RSAKey::privateKey(privateKeyPEM, "KivRSAPrivateKeyErrorDomain"))};
}

Result<> KivProService::setProGroup(const std::string& computerUUID, const RSAKey& computerKey,
                                    const ScriptKey& scriptKey) const {
  if (computerUUID.empty()) return fail(errorDomain, -1, "missing computer UUID");
  const Bytes reply = TRY(executeSignedScriptRequest("GET", "/kivpro/v1/script/groupAssignBundle",
                                                     "computerUUID=" + computerUUID, "", scriptKey));
  const Json bundle = TRY(objectIn(reply));
  const std::string encrypted = json::text(bundle, "encryptedGroupPassphraseForScript").value_or("");
  const std::string publicKeyPEM = json::text(bundle, "computerPublicKey").value_or("");
  if (encrypted.empty() || publicKeyPEM.empty())
    return fail(errorDomain, -1, "groupAssignBundle response is missing fields");
  // Whoever holds the other half of this key gets the group's passphrase, and with it all that the group keeps secret.
  if (!TRY(RSAKey::publicKey(publicKeyPEM, "KivRSAPublicKeyErrorDomain")).hasSamePublicKey(computerKey))
    return fail(errorDomain, -1, "the service has another public key for this computer");

  const SecretBytes passphrase = TRY(scriptKey.key.decrypt(decodeBase64(encrypted)));
  const Bytes encryptedForComputer = TRY(computerKey.encrypt(passphrase));
  const Json assignment{{"computerUUID", computerUUID},
                        {"encryptedGroupPrivateKeyPassphrase", encodeBase64(encryptedForComputer)}};
  TRY(executeSignedScriptRequest("POST", "/kivpro/v1/script/setComputerGroup", "", json::write(assignment), scriptKey));
  return {};
}

}  // namespace kiv
