#pragma once

#include <unistd.h>

#include "core/io/BufferedInputStream.h"
#include "core/io/FDInputStream.h"
#include "core/io/FDOutputStream.h"
#include "kivevicter/ICloudFileEvictor.h"

namespace kiv {

// The program kivevicter: carries out the agent's commands from standard input, with the rights of the user that the
// agent names. KivEvicterProtocol.h describes the commands.
class KivEvicter final {
 public:
  explicit KivEvicter(CloudProvider& provider) : evictor_(provider) {}

  int run();  // the program's exit status

 private:
  Result<> start();
  Result<> reply(const Result<>& result);

  FDInputStream stdin_{STDIN_FILENO, "STDIN"};
  SimpleBufferedInputStream in_{stdin_};
  FDOutputStream out_{STDOUT_FILENO};
  ICloudFileEvictor evictor_;
};

}  // namespace kiv
