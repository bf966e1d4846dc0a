#pragma once

#include <cstdint>

// What the agent and the program kivevicter say to each other, on the program's standard input and output:
//
//   start     log directory (StringIO), log level (UInt32), the user's id (UInt32)
//   command   its number (UInt32) and its arguments; one at a time
//   reply     true (BooleanIO), or false and an error (NSErrorIO)
//
// A start that succeeds has no reply. A start that fails is answered like a command, and ends the program.
namespace kiv::evicter {

enum Command : uint32_t {
  kEvictPath = 0x100,  // path (StringIO); true also when there was nothing to do
  kExit = 0xFFFF,      // no reply
};

}  // namespace kiv::evicter
