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
// object. Used by one thread at a time. A program that has ended makes writes fail, where SIGPIPE is ignored.
class HelperProcess final {
 public:
  static constexpr std::string_view errorDomain = "HelperProcessErrorDomain";
  static std::string standardPath(std::string_view name);  // beside this program

  // With the rights of this user alone, as Task::runAsUser. First of all it is told the directory for its log
  // (StringIO), which is the user's, the log's level and the user's id (UInt32).
  static Result<std::unique_ptr<HelperProcess>> start(const std::string& path, uid_t uid);
  ~HelperProcess();

  // Sends a request, and gives what the program writes. Both fail when its answer isn't complete after so long: its
  // user may have stopped it. The delegate may end the wait before.
  Result<BufferedInputStream*> ask(ByteView request, std::chrono::milliseconds longest,
                                   OpDelegate* opDelegate = nullptr);

  // Ends its input and waits for its own end: the exit code, or nothing when it still runs. No more requests then.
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
