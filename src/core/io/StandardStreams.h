#pragma once

#include <fcntl.h>
#include <unistd.h>

namespace kiv {

// Opens /dev/null in the place of each standard stream that is closed: else the next file or connection opened would
// take its number, and get what is meant for the user. Writing to such a stream still fails.
inline void keepPlacesOfStandardStreams() {
  int number = 0;
  while (number >= 0 && number <= STDERR_FILENO) number = ::open("/dev/null", O_RDONLY);
  if (number >= 0) ::close(number);
}

}  // namespace kiv
