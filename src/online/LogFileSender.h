#pragma once

#include "core/base/KivAgentConstants.h"
#include "online/KivService.h"

namespace kiv {

// Sends the agent's log files to the maker's support:
//
//   reply address (StringIO), "unused" (StringIO), the computer's name (StringIO)
//   1 (BooleanIO) and a file, compressed (DataIO), for each; the oldest first
//   0 (BooleanIO)
//
// No state; any thread.
class LogFileSender final {
 public:
  LogFileSender(const KivService& service, const KivAgentConstants& constants)
      : service_(service), constants_(constants) {}

  Result<> sendAgentLogFiles(const std::optional<std::string>& emailAddress) const;

 private:
  const KivService& service_;
  const KivAgentConstants& constants_;
};

}  // namespace kiv
