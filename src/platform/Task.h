#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// A program run to its end, without a shell and with nothing on its standard input. One thread at a time; execute
// blocks it.
class Task final {
 public:
  explicit Task(std::string launchPath, std::vector<std::string> args = {});

  // Runs the program with the rights of this user alone: its groups, an environment of HOME, USER, LOGNAME, SHELL and
  // PATH, in "/". Only root may do so. Otherwise the program inherits user, environment and directory.
  void runAsUser(uid_t uid) { uid_ = uid; }

  // For secrets: the arguments can be read by every user of the computer.
  void addEnvironment(std::string_view name, std::string_view value);

  // Takes each line of the program's output as it comes, without its end. Both outputs then share one pipe, so that
  // their lines stay in order, and none of them is collected.
  void handleLines(std::function<void(std::string_view line)> handleLine) { handleLine_ = std::move(handleLine); }

  // Fails only when the program could not be started; how it ended is for the caller to judge.
  Result<> execute();

  int32_t exitCode() const { return exitCode_; }  // 128 and the signal's number when a signal ended it
  std::optional<int> terminationSignal() const { return terminationSignal_; }
  const Bytes& stdoutData() const { return stdoutData_; }
  const Bytes& stderrData() const { return stderrData_; }

 private:
  std::string launchPath_;
  std::vector<std::string> args_;
  std::optional<uid_t> uid_;
  std::vector<std::string> addedEnvironment_;
  std::function<void(std::string_view)> handleLine_;
  int32_t exitCode_ = 0;
  std::optional<int> terminationSignal_;
  Bytes stdoutData_;
  Bytes stderrData_;
};

}  // namespace kiv
