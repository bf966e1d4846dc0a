#include "core/crypto/Encoding.h"
#include "kivagent/server/TestServer.h"

namespace kiv {
namespace {

using AgentSettingsTest = TestServer;

TEST_F(AgentSettingsTest, a_start_without_a_whole_key_makes_a_new_one) {
  const std::string& directory = KivAgentConstants::shared().applicationSupportDir;
  const std::string path = directory + "/kivagentconfig.json";
  for (const std::optional<size_t> length : {std::optional<size_t>(), std::optional<size_t>(63)}) {
    Json document = valueOf(json::parse(valueOf(contentsOfFile(path))));
    ASSERT_EQ(document["usingAdminKey"], true);
    document.erase("derivedAppPassword");
    if (length) document["derivedAppPassword"] = valueOf(server_->cryptor.encrypt(encodeBase64(Bytes(*length))));
    end();
    valueOf(writeAtomically(path, bytesOf(json::write(document)), 0600));
    start();
    const SecretBytes key = valueOf(server_->settings.apiAuthenticator())->derivedAppPassword();
    EXPECT_NE(key, KivAgentConfig::defaultDerivedAppPassword());
    EXPECT_EQ(read(directory + "/clientkey"), encodeBase64(key));
  }
}

}  // namespace
}  // namespace kiv
