#pragma once

#include <string>

namespace kiv {

// When the program crashes, writes a file with its name and version, the signal, and the stack of the thread that got
// it. Then the signal takes its usual effect.
struct CrashHandler {
  // To be called once, by the main thread. The report's directory is made when it is needed, the one above it must
  // exist; a report that exists already stays. A signal that has a handler already, such as a sanitizer's, keeps it.
  // Only the main thread can report that its stack overflowed.
  static void install(std::string reportPath, std::string program);
};

}  // namespace kiv
