#pragma once

#include <memory>

#include "agentapi/APIAuthenticator.h"
#include "agentapi/Routes.h"

namespace kiv {

// What the network side of the local API asks of the agent behind it. Any thread but the main queue.
class APIHost {
 public:
  virtual ~APIHost() = default;

  // The current key of the API. Asked for at every request and every new push channel.
  virtual Result<std::shared_ptr<const APIAuthenticator>> apiAuthenticator() = 0;

  // Carries out a verified request, however long that takes. The route's table says what the answer is: nothing (null),
  // JSON, or bytes in a text.
  virtual Result<Json> answer(const APICall& call) = 0;
};

}  // namespace kiv
