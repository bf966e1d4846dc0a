#pragma once

#include "kivagent/server/KivServer.h"

namespace kiv {

// Makes a plan from the settings of the maker's other product on this computer. It backs up to the maker's storage
// service, and its set opens with the other product's password. Refused when the set is there already.
Result<> convertVumsuite(KivServer& server);

}  // namespace kiv
