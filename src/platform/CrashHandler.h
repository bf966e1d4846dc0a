#pragma once

#include <string>

namespace kiv {

// What a program leaves when it crashes: a file with its name and version, the signal, and the stack of the thread that
// got it. Then the signal takes its course.
struct CrashHandler {
  // Once, by the main thread. The directory is made when it is needed, the one above it must exist; a file that is
  // there already stays. Where somebody else handles a signal, such as a sanitizer, it stays with them. Only the main
  // thread can report that its stack overflowed.
  static void install(std::string reportPath, std::string program);
};

}  // namespace kiv
