#include "platform/NetworkState.h"

#include <gtest/gtest.h>
#include <linux/genetlink.h>
#include <linux/nl80211.h>
#include <sched.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <utility>

#include "platform/Reachability.h"

// These stand-ins for system calls act as a kernel with Wi-Fi while `networkName` is set: it sees two networks and is
// connected to that one.
static std::string networkName, reply;

static std::string attribute(uint16_t type, std::string_view value) {
  const nlattr header{static_cast<uint16_t>(NLA_HDRLEN + value.size()), type};
  std::string text(reinterpret_cast<const char*>(&header), sizeof header);
  text += value;
  text.resize(NLA_ALIGN(text.size()));
  return text;
}
static std::string network(const std::string& name, const std::string& status) {
  const std::string elements = {0, static_cast<char>(name.size())};
  return attribute(NL80211_ATTR_BSS,
                   attribute(NL80211_BSS_INFORMATION_ELEMENTS, elements + name + std::string("\1\1\x82")) + status);
}

extern "C" int access(const char* path, int mode) noexcept {
  if (!networkName.empty() && std::string_view(path).ends_with("/phy80211")) return 0;
  return static_cast<int>(::syscall(SYS_faccessat, AT_FDCWD, path, mode));
}
extern "C" ssize_t send(int socket, const void* request, size_t size, int flags) {
  if (networkName.empty()) return ::syscall(SYS_sendto, socket, request, size, flags, nullptr, 0);
  struct Request {
    nlmsghdr header;
    genlmsghdr about;
    nlattr attribute;
    char value[8];
  };
  const Request& asked = *static_cast<const Request*>(request);
  const auto answer = [&](const std::string& attributes) {
    nlmsghdr header = asked.header;
    header.nlmsg_len = static_cast<uint32_t>(NLMSG_HDRLEN + GENL_HDRLEN + attributes.size());
    reply.append(reinterpret_cast<const char*>(&header), sizeof header);
    reply.append(reinterpret_cast<const char*>(&asked.about), sizeof asked.about) += attributes;
  };
  if (asked.header.nlmsg_type == GENL_ID_CTRL && std::string_view(asked.value) == "nl80211") {
    answer(attribute(CTRL_ATTR_FAMILY_ID, {"\x1c\0", 2}));
  } else if (asked.header.nlmsg_type == 0x1c && asked.about.cmd == NL80211_CMD_GET_SCAN) {
    answer(network("Neighbour", ""));
    answer(network(networkName, attribute(NL80211_BSS_STATUS, {"\1\0\0\0", 4})));
  }
  return static_cast<ssize_t>(size);
}
extern "C" ssize_t recv(int socket, void* buffer, size_t size, int flags) {
  if (networkName.empty()) return ::syscall(SYS_recvfrom, socket, buffer, size, flags, nullptr, nullptr);
  return static_cast<ssize_t>(std::exchange(reply, "").copy(static_cast<char*>(buffer), size));
}

namespace kiv {
namespace {

class NetworkStateTest : public testing::Test {
 protected:
  NetworkStateTest() { std::filesystem::create_directory(tables_); }
  ~NetworkStateTest() override { std::filesystem::remove_all(tables_); }
  void write(const std::string& table, const std::string& text) { std::ofstream(tables_ + "/" + table) << text; }

  std::string tables_ = testing::TempDir() + "/network-" + std::to_string(getpid());
};

TEST_F(NetworkStateTest, PrimaryInterfaceHasTheDefaultRouteOfLowestMetric) {
  const auto none = NetworkState::networkInterfaceSet(tables_);
  ASSERT_TRUE(none);
  EXPECT_EQ(none->primaryIPV4Name + none->primaryIPV6Name, "");
  EXPECT_FALSE(none->isWiFiActive());

  write("route", "Iface\tDestination\tGateway \tFlags\tRefCnt\tUse\tMetric\tMask\t\tMTU\tWindow\tIRTT\n"
                 "eth9\t0002A8C0\t00000000\t0001\t0\t0\t0\t00FFFFFF\t0\t0\t0\n"
                 "wlan0\t00000000\t0102A8C0\t0003\t0\t0\t600\t00000000\t0\t0\t0\n"
                 "eth0\t00000000\t0102A8C0\t0003\t0\t0\t100\t00000000\t0\t0\t0\n"
                 "tun0\t00000000\t0102A8C0\t0003\t0\t0\t0\t00000080\t0\t0\t0\n");
  const std::string any(32, '0');
  write("ipv6_route", "fe80" + any.substr(4) + " 40 " + any + " 00 " + any +
                          " 00000100 00000001 00000000 00000001 eth0\n" + any + " 00 " + any + " 00 " + any +
                          " 00000258 00000001 00000000 00000003 wlan0\n" +  //
                          any + " 00 " + any + " 00 " + any + " 00000001 00000001 00000000 00200200 lo\n");
  const auto set = NetworkState::networkInterfaceSet(tables_);
  ASSERT_TRUE(set);
  EXPECT_EQ(set->primaryIPV4Name, "eth0");
  EXPECT_EQ(set->primaryIPV6Name, "wlan0");
}

TEST_F(NetworkStateTest, ByteCountsOfAllInterfaces) {
  EXPECT_TRUE(NetworkState::networkBytes(tables_).error().isNotFound());
  write("dev", "Inter-|   Receive                                                |  Transmit\n"
               " face |bytes    packets errs drop fifo frame compressed multicast|bytes    packets errs drop\n"
               "    lo:    1000      10    0    0    0     0          0         0     1000      10    0    0\n"
               "  eth0:5000000000   9    1    2    3     4          5         6     70      10    0    0\n");
  const auto bytes = NetworkState::networkBytes(tables_);
  ASSERT_TRUE(bytes);
  EXPECT_EQ(bytes->in, 5'000'001'000);
  EXPECT_EQ(bytes->out, 1'070);
}

TEST(NetworkState, KnowsTheNameOfTheWiFiNetwork) {
  if (NetworkState::networkInterfaceSet()->networkInterfaces.empty()) GTEST_SKIP() << "no interface";
  networkName = "Caf\xc3\xa9 7";
  EXPECT_EQ(NetworkState::currentWiFiNetworkName(), networkName);
  networkName.clear();
}

// Runs in a child process, in a network of its own that has no route at all.
int withoutNetwork() {
  if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return 2;
  if (NetworkState::hostIsReachable("192.0.2.1") || NetworkState::hostIsReachable("missing.invalid")) return 1;

  MainQueue queue;
  const Reachability watcher(queue, "192.0.2.1", [&](bool reachable) {
    if (!reachable) queue.stop();
  });
  queue.run();
  return watcher.reachable();
}

TEST(NetworkState, OnlyADefiniteNoMakesAHostUnreachable) {
  EXPECT_TRUE(NetworkState::hostIsReachable("127.0.0.1"));
  EXPECT_EQ(NetworkState::localAddressTowards("127.0.0.1"), "127.0.0.1");
  EXPECT_EXIT(
      _exit(withoutNetwork()), [](int status) { return status == 0 || WEXITSTATUS(status) == 2; }, "");
}

}  // namespace
}  // namespace kiv
