#pragma once

#include <sys/types.h>

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "core/base/OpDelegate.h"
#include "core/io/BufferedInputStream.h"
#include "core/io/Descriptor.h"
#include "core/io/FDOutputStream.h"

namespace kiv {

// A program that runs beside this one and is talked to over its standard input and output. It is killed with the
// object. Used by one thread at a time. Where SIGPIPE is ignored, writing to a program that has ended fails.
class HelperProcess final {
 public:
  static constexpr std::string_view errorDomain = "HelperProcessErrorDomain";
  static std::string standardPath(std::string_view name);  // beside this program

  // Starts the program with the rights of this user alone, as Task::runAsUser does. Its input begins with the directory
  // for its log in the user's home (StringIO), the log's level and the user's id (UInt32).
  static Result<std::unique_ptr<HelperProcess>> start(const std::string& path, uid_t uid);
  ~HelperProcess();

  // Sends a request, and returns the stream of the program's answers. Sending and reading fail when the answer isn't
  // complete after `longest`: the user may have stopped the program. The delegate may end the wait before.
  Result<BufferedInputStream*> ask(ByteView request, std::chrono::milliseconds longest,
                                   OpDelegate* opDelegate = nullptr);

  // Closes the program's input and waits for its end. Gives the exit code, or nothing when it still runs. No more
  // requests after this.
  std::optional<int> finish(std::chrono::milliseconds longest);

 private:
  class Answers final : public InputStream {
   public:
    Answers(Descriptor descriptor, std::string program)
        : descriptor_(std::move(descriptor)), program_(std::move(program)) {}
    Result<size_t> read(ByteSpan into) override;
    std::string description() const override { return program_ + " stdout"; }
    Result<> waitFor(int descriptor, short events);

    std::chrono::steady_clock::time_point deadline;
    OpDelegate* opDelegate = nullptr;

   private:
    const Descriptor descriptor_;
    const std::string program_;
  };

  HelperProcess(pid_t pid, Descriptor input, Descriptor output, std::string name)
      : pid_(pid), input_(std::move(input)), answers_(std::move(output), std::move(name)) {}
  std::optional<int> waitForEnd(std::chrono::milliseconds longest);

  const pid_t pid_;
  bool hasEnded_ = false;
  Descriptor input_;
  FDOutputStream requests_{input_.get()};
  Answers answers_;
  SimpleBufferedInputStream bufferedAnswers_{answers_};
};

}  // namespace kiv
