/*
 * Tests the keychain against a real keyring daemon on a message bus started just for this program.
 * The steps of the single test build on each other: no session, an empty keyring, storing,
 * replacing, deleting and finally a locked keyring. Helpers abort when the session cannot be set
 * up, since nothing after that would mean anything.
 */
#include "platform/keychain/BaseKeychain.h"

#include <gmock/gmock.h>

#include <csignal>

#include "core/base/TestRoot.h"
#include "platform/keychain/AppPasswordKeychainItem.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Gives the first line of the command's output without its newline; a line of more than 199
// characters is cut.
std::string outputOf(const char* command) {
  std::string output(200, '\0');
  FILE* const pipe = ::popen(command, "r");
  if (!pipe || !std::fgets(output.data(), static_cast<int>(output.size()), pipe)) std::abort();
  ::pclose(pipe);
  return output.substr(0, output.find('\n'));
}

// A session with a keyring of its own, which is open.
struct Session {
  // The directories are set before the daemons start, because these inherit them and would
  // otherwise use the person's own keyring.
  Session() {
    ::setenv("HOME", kTestRoot.directory.c_str(), 1);
    ::setenv("XDG_RUNTIME_DIR", kTestRoot.directory.c_str(), 1);
    ::unsetenv("XDG_DATA_HOME");
    // The daemon prints address and process id on two lines, which paste joins with a space:
    // "unix:path=/tmp/x 4711" gives the address before the space and 4711 after it.
    const std::string bus = outputOf("dbus-daemon --session --fork --print-address=1 --print-pid=1 | paste -sd' '");
    ::setenv("DBUS_SESSION_BUS_ADDRESS", bus.substr(0, bus.find(' ')).c_str(), 1);
    pid = std::stoi(bus.substr(bus.find(' ')));
    if (std::system("printf test | gnome-keyring-daemon --unlock --components=secrets >/dev/null") != 0) std::abort();
  }
  ~Session() { ::kill(pid, SIGTERM); }  // the keyring's program ends with the bus
  pid_t pid;
};

TEST(BaseKeychainTest, StoresFindsReplacesAndDeletes) {
  ::setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
  EXPECT_EQ(AppPasswordKeychainItem::get().error().code(), -2) << "without a session";

  const Session session;
  EXPECT_EQ(AppPasswordKeychainItem::get().error().description(),
            "No keychain item found with label 'Kiv 7 App Password' and account 'Kiv 7 App Password'");
  EXPECT_THAT(BaseKeychain::existingAccountNames("L").value(), IsEmpty());
  ASSERT_TRUE(BaseKeychain::createOrUpdateItem("L", "anna", bytesOf("old")));
  // The same label and account again replace the password, so one account is listed below.
  ASSERT_TRUE(BaseKeychain::createOrUpdateItem("L", "anna", bytesOf("grün")));
  EXPECT_EQ(BaseKeychain::createOrUpdateItem("L", "anna", {}).error().code(), -1);
  EXPECT_THAT(BaseKeychain::existingAccountNames("L").value(), ElementsAre("anna"));
  EXPECT_EQ(textOf(BaseKeychain::existingItem("L", "anna")->passwordData), "grün");
  EXPECT_EQ(BaseKeychain::existingItem("L", "bert").error().code(), -2);

  EXPECT_EQ(BaseKeychain::destroyItem("", "").error().description(), "label may not be empty");
  EXPECT_TRUE(BaseKeychain::destroyItem("L", "anna"));
  // Deleting what is already gone succeeds too.
  EXPECT_TRUE(BaseKeychain::destroyItem("L", "anna"));
  EXPECT_EQ(BaseKeychain::existingItem("L", "anna").error().code(), -2);

  ASSERT_TRUE(AppPasswordKeychainItem::set("secret"));
  EXPECT_EQ(AppPasswordKeychainItem::get().value(), "secret");
  if (std::system("gdbus call --session --dest org.freedesktop.secrets --object-path /org/freedesktop/secrets "
                  "--method org.freedesktop.Secret.Service.Lock \"['/org/freedesktop/secrets/collection/login']\"") !=
      0)
    std::abort();
  // The first round may ask for the keyring to be unlocked, the second goes without asking; both
  // must report it as locked.
  for (int times = 0; times < 2; times++)
    EXPECT_EQ(AppPasswordKeychainItem::get().error().code(), BaseKeychain::kLocked);
}

}  // namespace
}  // namespace kiv
