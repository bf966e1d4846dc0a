#include "kivc/Kivc.h"

int main(int argc, char** argv) {
  return kiv::Kivc({argv + 1, argv + argc}).run();
}
