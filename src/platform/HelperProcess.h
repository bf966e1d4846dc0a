#pragma once

#include <sys/types.h>

#include <memory>
#include <string>

#include "core/base/Result.h"
#include "core/io/Descriptor.h"

namespace kiv {

// A program that runs beside this one and is talked to over its standard input and output. It is killed with the
// object. Used by one thread at a time. A program that has ended makes writes fail, where SIGPIPE is ignored.
class HelperProcess final {
 public:
  // With the rights of this user alone, as Task::runAsUser.
  static Result<std::unique_ptr<HelperProcess>> start(const std::string& path, uid_t uid);
  ~HelperProcess();

  int input() const { return input_.get(); }
  int output() const { return output_.get(); }

 private:
  HelperProcess(pid_t pid, Descriptor input, Descriptor output)
      : pid_(pid), input_(std::move(input)), output_(std::move(output)) {}

  const pid_t pid_;
  const Descriptor input_, output_;
};

}  // namespace kiv
