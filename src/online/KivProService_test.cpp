#include "online/KivProService.h"

#include <gtest/gtest.h>

#include "core/codec/GZip.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/SHA256Hash.h"
#include "core/http/TestHTTPServer.h"
#include "core/io/Files.h"
#include "online/ComputerIdentity.h"

namespace kiv {
namespace {

constexpr std::string_view kDomain = "TestErrorDomain";

class KivProServiceTest : public testing::Test {
 protected:
  std::function<TestHTTPResponse(const TestHTTPRequest&)> answer_ = [](const TestHTTPRequest&) {
    return TestHTTPResponse{.body = "{}"};
  };
  TestHTTPServer server_{[this](const TestHTTPRequest& request) { return answer_(request); }};
  const ServiceSettings settings_{Json{{"management", {{"url", server_.url("")}, {"sharedSecret", "shared"}}}}};
  const KivProService service_{settings_, nullptr, std::chrono::milliseconds(1)};
};

TEST_F(KivProServiceTest, TriesAgainWhileTheTroubleMayPass) {
  answer_ = [this](const TestHTTPRequest&) {
    return server_.requests().size() < 2 ? TestHTTPResponse{.status = 500} : TestHTTPResponse{.body = R"({"a": 1})"};
  };
  EXPECT_EQ(service_.sync({{"b", 2}}).value(), Json({{"a", 1}}));
  ASSERT_EQ(server_.requests().size(), 3u);
  const TestHTTPRequest request = server_.requests().back();
  EXPECT_EQ(request.method + " " + request.path, "POST /computerapi/v1/sync");
  EXPECT_EQ(request.headers.at("X-Kiv-Shared-Secret"), "shared");
  EXPECT_TRUE(request.headers.contains("x-computer-serial-number"));
  EXPECT_EQ(textOf(gzipInflate(bytesOf(request.body)).value()), R"({"b":2})");

  for (const auto& [status, requests] : {std::pair(500, 6u), {503, 1u}}) {
    answer_ = [status](const TestHTTPRequest&) { return TestHTTPResponse{.status = status}; };
    const size_t before = server_.requests().size();
    EXPECT_EQ(service_.saveBackupPlanStats(Json::object()).error().code(), status);
    EXPECT_EQ(server_.requests().size() - before, requests);
  }
  answer_ = [](const TestHTTPRequest&) { return TestHTTPResponse{.body = "[]"}; };
  EXPECT_EQ(service_.sync({}).error().code(), -1);
  EXPECT_EQ(KivProService(ServiceSettings()).sync({}).error().domain(), ServiceSettings::errorDomain);
}

TEST_F(KivProServiceTest, GivesTheGroupsPassphraseToThisComputerOnly) {
  const RSAKey computer = RSAKey::generate(kDomain).value(), script = RSAKey::generate(kDomain).value();
  Json bundle;
  answer_ = [&](const TestHTTPRequest&) { return TestHTTPResponse{.body = json::write(bundle)}; };
  const auto scriptKey = KivProService::ScriptKey::open("key 1", script.privateKeyPEM().value()).value();
  const auto join = [&] { return service_.setProGroup("serial", computer, scriptKey); };

  bundle = {{"encryptedGroupPassphraseForScript", encodeBase64(script.encrypt(bytesOf("passphrase")).value())},
            {"computerPublicKey", ""}};
  EXPECT_EQ(join().error().description(), "groupAssignBundle response is missing fields");
  bundle["computerPublicKey"] = script.publicKeyPEM().value();
  EXPECT_EQ(join().error().domain(), KivProService::errorDomain);
  for (const auto& request : server_.requests()) EXPECT_EQ(request.method, "GET");

  bundle["computerPublicKey"] = computer.publicKeyPEM().value();
  ASSERT_TRUE(join());
  const TestHTTPRequest request = server_.requests().back();
  const auto assignment = json::parse(request.body).value();
  const Bytes encrypted = decodeBase64(json::text(assignment, "encryptedGroupPrivateKeyPassphrase").value());
  EXPECT_EQ(textOf(computer.decrypt(encrypted).value()), "passphrase");
  EXPECT_EQ(json::text(assignment, "computerUUID"), "serial");
  // This kind of signature is the same each time, so it can be compared.
  const std::string text = "POST|/kivpro/v1/script/setComputerGroup||" + request.headers.at("X-Kivpro-Timestamp") +
                           "|" + request.headers.at("X-Kivpro-Nonce") + "|" +
                           hexStringWithData(SHA256Hash::hashData(bytesOf(request.body)));
  EXPECT_EQ(request.headers.at("X-Kivpro-Signature"), encodeBase64(script.signSHA256(bytesOf(text)).value()));
  EXPECT_FALSE(request.headers.contains("X-Kiv-Shared-Secret"));
}

TEST(ComputerIdentity, KeepsItsKeys) {
  std::string directory = createUniqueTempDirectory(testing::TempDir() + "identityXXXXXX").value();
  const std::string path = directory + "/computerKeys.json";
  ComputerIdentity identity(directory);
  EXPECT_FALSE(identity.isManaged());
  EXPECT_EQ(identity.keyPair().error().description(), "ProComputerKeyPair: " + path + " not found");
  const auto made = identity.existingOrNewKeyPair().value();
  EXPECT_EQ(identity.existingOrNewKeyPair().value(), made);
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));

  ComputerIdentity later(directory);
  EXPECT_TRUE(later.keyPair().value()->hasSamePublicKey(*made));
  EXPECT_EQ(later.serial().value(), identity.serial().value());

  // A damaged key file is not replaced: somebody may want to mend it.
  ASSERT_TRUE(writeAtomically(path, bytesOf("{}"), 0600));
  ComputerIdentity damaged(directory);
  EXPECT_TRUE(damaged.isManaged());
  EXPECT_EQ(damaged.existingOrNewKeyPair().error().description(), "missing privateKeyPEM in " + path);
  std::filesystem::remove_all(directory);
}

}  // namespace
}  // namespace kiv
