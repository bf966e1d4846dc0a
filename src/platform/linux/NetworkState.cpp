#include "platform/NetworkState.h"

#include <linux/genetlink.h>
#include <linux/nl80211.h>
#include <net/if.h>
#include <net/route.h>
#include <netdb.h>
#include <unistd.h>

#include <fstream>
#include <limits>
#include <map>
#include <memory>
#include <sstream>
#include <vector>

#include "core/base/ZoLog.h"
#include "core/io/Descriptor.h"

namespace kiv {
namespace {

struct Route {
  std::string interface;
  bool isDefault = false;
  uint64_t flags = 0;
  uint64_t metric = 0;
};

Route ipv4Route(std::istream& line) {
  std::string interface, destination, gateway, mask;
  uint64_t flags = 0, references = 0, uses = 0, metric = 0;
  line >> interface >> destination >> gateway >> std::hex >> flags >> std::dec >> references >> uses >> metric >> mask;
  return {interface, destination == "00000000" && mask == "00000000", flags, metric};
}

Route ipv6Route(std::istream& line) {
  std::string destination, length, source, sourceLength, nextHop, interface;
  uint64_t metric = 0, references = 0, uses = 0, flags = 0;
  line >> destination >> length >> source >> sourceLength >> nextHop >> std::hex >> metric >> references >> uses >>
      flags >> interface;
  return {interface, length == "00" && sourceLength == "00", flags, metric};
}

// The interface of the default route with the lowest metric; empty when there is none.
std::string primaryInterface(const std::string& table, Route (*parse)(std::istream&)) {
  std::string name;
  uint64_t lowest = std::numeric_limits<uint64_t>::max();
  std::ifstream file(table);
  for (std::string text; std::getline(file, text);) {
    std::istringstream line(text);
    const Route route = parse(line);
    if (!line || !route.isDefault || !(route.flags & RTF_UP) || (route.flags & RTF_REJECT) || route.metric >= lowest)
      continue;
    name = route.interface;
    lowest = route.metric;
  }
  return name;
}

bool isWireless(const std::string& interface) {
  return access(("/sys/class/net/" + interface + "/phy80211").c_str(), F_OK) == 0;
}

using Attributes = std::map<uint16_t, std::string>;

Attributes attributesIn(std::string_view text) {
  Attributes all;
  while (text.size() >= NLA_HDRLEN) {
    nlattr found;
    memcpy(&found, text.data(), sizeof found);
    if (found.nla_len < NLA_HDRLEN || found.nla_len > text.size()) break;
    all[found.nla_type & NLA_TYPE_MASK] = text.substr(NLA_HDRLEN, found.nla_len - NLA_HDRLEN);
    text.remove_prefix(std::min<size_t>(text.size(), NLA_ALIGN(found.nla_len)));
  }
  return all;
}

// Sends one attribute to a family of the kernel's netlink. Gives each message of the reply, none after a failure.
std::vector<Attributes> askKernel(uint16_t family, uint8_t command, uint16_t flags, uint16_t attribute,
                                  std::string_view value) {
  struct {
    nlmsghdr header{};
    genlmsghdr about{};
    nlattr attribute{};
    char value[32]{};
  } request;
  static_assert(sizeof request == NLMSG_HDRLEN + GENL_HDRLEN + NLA_HDRLEN + sizeof request.value);
  request.header = {.nlmsg_len = static_cast<uint32_t>(sizeof request - sizeof request.value + NLA_ALIGN(value.size())),
                    .nlmsg_type = family,
                    .nlmsg_flags = static_cast<uint16_t>(NLM_F_REQUEST | flags)};
  request.about = {.cmd = command, .version = 1};
  request.attribute = {.nla_len = static_cast<uint16_t>(NLA_HDRLEN + value.size()), .nla_type = attribute};
  value.copy(request.value, sizeof request.value);

  const Descriptor socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_GENERIC));
  std::vector<Attributes> answers;
  if (::send(socket.get(), &request, request.header.nlmsg_len, 0) < 0) return answers;
  alignas(nlmsghdr) char reply[32'768];
  for (;;) {
    const ssize_t length = ::recv(socket.get(), reply, sizeof reply, MSG_DONTWAIT);  // the reply is there already
    auto rest = static_cast<unsigned>(std::max<ssize_t>(length, 0));
    const auto* message = reinterpret_cast<const nlmsghdr*>(reply);
    if (!NLMSG_OK(message, rest)) return answers;
    for (; NLMSG_OK(message, rest); message = NLMSG_NEXT(message, rest)) {
      if (message->nlmsg_type != family) return answers;
      const std::string_view text(reinterpret_cast<const char*>(message), message->nlmsg_len);
      answers.push_back(attributesIn(text.substr(std::min<size_t>(text.size(), NLMSG_HDRLEN + GENL_HDRLEN))));
    }
  }
}

std::string wiFiNetworkName(const std::string& interface) {
  auto families = askKernel(GENL_ID_CTRL, CTRL_CMD_GETFAMILY, 0, CTRL_ATTR_FAMILY_NAME,
                            {NL80211_GENL_NAME, sizeof NL80211_GENL_NAME});
  uint16_t id = 0;
  if (families.empty() || families[0][CTRL_ATTR_FAMILY_ID].copy(reinterpret_cast<char*>(&id), sizeof id) != sizeof id)
    return {};
  const uint32_t index = ::if_nametoindex(interface.c_str());
  // With most drivers, the interface itself doesn't know the name. The network does, in its first element.
  for (auto& answer : askKernel(id, NL80211_CMD_GET_SCAN, NLM_F_DUMP, NL80211_ATTR_IFINDEX,
                                {reinterpret_cast<const char*>(&index), sizeof index})) {
    auto network = attributesIn(answer[NL80211_ATTR_BSS]);
    const std::string& elements = network[NL80211_BSS_INFORMATION_ELEMENTS];
    if (network.contains(NL80211_BSS_STATUS) && elements.size() > 2 && elements[0] == 0)
      return elements.substr(2, static_cast<uint8_t>(elements[1]));
  }
  return {};
}

struct FreeAddresses {
  void operator()(addrinfo* list) const { freeaddrinfo(list); }
};
using Addresses = std::unique_ptr<addrinfo, FreeAddresses>;

// Null when the name has no address.
Addresses addressesOf(const std::string& hostname) {
  addrinfo hints = {};
  hints.ai_socktype = SOCK_DGRAM;
  addrinfo* found = nullptr;
  // The port doesn't matter, as long as there is one.
  return Addresses(getaddrinfo(hostname.c_str(), "443", &hints, &found) == 0 ? found : nullptr);
}

// Connecting a datagram socket looks the route up and sends nothing. No socket when that failed.
Descriptor connectedSocket(const addrinfo& address) {
  Descriptor socket(::socket(address.ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (connect(socket.get(), address.ai_addr, address.ai_addrlen) != 0) socket.reset();
  return socket;
}

}  // namespace

Result<NetworkInterfaceSet> NetworkState::networkInterfaceSet(const std::string& tables) {
  const std::unique_ptr<struct if_nameindex[], void (*)(struct if_nameindex*)> names(if_nameindex(), if_freenameindex);
  if (!names) return fail(posixError(errno, "failed to list network interfaces"));
  NetworkInterfaceSet set;
  for (size_t i = 0; names[i].if_name; ++i) {
    const std::string name = names[i].if_name;
    if (name == "lo") continue;
    set.networkInterfaces[name] = {name, name,
                                   std::string(isWireless(name) ? NetworkInterface::kWiFiType : "Ethernet")};
  }
  set.primaryIPV4Name = primaryInterface(tables + "/route", ipv4Route);
  set.primaryIPV6Name = primaryInterface(tables + "/ipv6_route", ipv6Route);
  return set;
}

std::optional<std::string> NetworkState::currentWiFiNetworkName() {
  const auto set = networkInterfaceSet();
  if (!set) return std::nullopt;
  for (const auto& [name, interface] : set->networkInterfaces) {
    if (!interface.isWiFi()) continue;
    if (auto networkName = wiFiNetworkName(name); !networkName.empty()) return networkName;
  }
  return std::nullopt;
}

bool NetworkState::hostIsReachable(const std::string& hostname) {
  if (hostname.empty()) return true;
  bool reachable = false;
  if (const auto addresses = addressesOf(hostname)) {
    for (const addrinfo* address = addresses.get(); address && !reachable; address = address->ai_next)
      reachable = connectedSocket(*address) || (errno != ENETUNREACH && errno != EHOSTUNREACH);
  } else {
    // The name server may be down while the host is not: without an answer, only a missing network makes the host
    // unreachable.
    const auto set = networkInterfaceSet();
    reachable = !set || !set->primaryIPV4Name.empty() || !set->primaryIPV6Name.empty();
  }
  LOG_DEBUG("{} is {}reachable", hostname, reachable ? "" : "not ");
  return reachable;
}

std::optional<std::string> NetworkState::localAddressTowards(const std::string& hostname) {
  const auto addresses = addressesOf(hostname);
  for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
    const Descriptor socket = connectedSocket(*address);
    sockaddr_storage storage;
    auto* const own = reinterpret_cast<sockaddr*>(&storage);
    socklen_t length = sizeof storage;
    char text[NI_MAXHOST];
    if (socket && getsockname(socket.get(), own, &length) == 0 &&
        getnameinfo(own, length, text, sizeof text, nullptr, 0, NI_NUMERICHOST) == 0)
      return text;
  }
  return std::nullopt;
}

Result<NetworkState::ByteCounts> NetworkState::networkBytes(const std::string& tables) {
  std::ifstream file(tables + "/dev");
  ByteCounts total;
  bool any = false;
  for (std::string text; std::getline(file, text);) {
    const size_t colon = text.find(':');  // the two heading lines have none
    if (colon == std::string::npos) continue;
    std::istringstream line(text.substr(colon + 1));
    uint64_t in = 0, other = 0, out = 0;
    line >> in;
    for (int column = 0; column < 7; ++column) line >> other;
    line >> out;
    total.in += in;
    total.out += out;
    any = true;
  }
  if (!any) return fail(posixError(ENOENT, "failed to read network statistics"));
  return total;
}

}  // namespace kiv
