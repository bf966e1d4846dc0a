#include "core/io/StandardStreams.h"
#include "kivc/Kivc.h"

int main(int argc, char** argv) {
  kiv::keepPlacesOfStandardStreams();
  return kiv::Kivc({argv + 1, argv + argc}).run();
}
