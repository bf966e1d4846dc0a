#include "core/net/NetworkInterface.h"

namespace kiv {

Json NetworkInterface::toJSON() const {
  return {{"bsdName", bsdName}, {"displayName", displayName}, {"interfaceType", interfaceType}};
}

NetworkInterface NetworkInterface::fromJSON(const Json& json) {
  return {json::text(json, "bsdName").value_or(""), json::text(json, "displayName").value_or(""),
          json::text(json, "interfaceType").value_or("")};
}

}  // namespace kiv
