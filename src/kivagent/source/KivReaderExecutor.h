#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "backupset/format/Node.h"
#include "model/Volume.h"
#include "platform/FileStatus.h"
#include "platform/HelperProcess.h"
#include "platform/XattrSet.h"

namespace kiv {

// Reads files with the rights of another user, where not even root may: on volumes that a user has mounted. Asks the
// program kivreader, which runs as that user from the first request on. When the program dies, or doesn't answer in
// time, the request fails, and the next one starts it anew. Any thread; one request at a time.
class KivReaderExecutor final {
 public:
  static constexpr std::string_view errorDomain = "KivReaderExecutorErrorDomain";
  static std::string standardProgram() { return HelperProcess::standardPath("kivreader"); }
  static bool isNeededFor(const Volume& volume);

  // The delegate must outlive this object, and may end the wait for an answer.
  explicit KivReaderExecutor(uid_t owner, std::string program = standardProgram(), OpDelegate* opDelegate = nullptr,
                             std::chrono::milliseconds longestAnswer = std::chrono::minutes(5));

  // A file that the helper has open. Only the process that opened it knows the number.
  struct OpenFile {
    int32_t number;
    uint64_t launch;
  };

  Result<FileStatus> lstat(const std::string& path);
  Result<std::vector<std::string>> contentsOfDirectoryAtPath(const std::string& path);
  Result<std::optional<std::string>> aclTextForPath(const std::string& path);
  Result<std::string> readlinkAtPath(const std::string& path);
  Result<OpenFile> openPath(const std::string& path);  // a regular file
  Result<size_t> read(const OpenFile& from, ByteSpan into);
  Result<> close(const OpenFile& file);
  Result<XattrSet> xattrSetForPath(const std::string& path);
  Result<std::vector<Hole>> holeMapForPath(const std::string& path);

 private:
  Result<> launch();
  template <class Receive>
  Result<> processRequest(const Bytes& request, const OpenFile* file, Receive receive);
  Result<Bytes> ask(uint32_t command, const std::string& path, std::optional<uint64_t> most = {});

  const uid_t owner_;
  const std::string program_;
  OpDelegate* const opDelegate_;
  const std::chrono::milliseconds longestAnswer_;
  std::mutex mutex_;  // held for a whole request
  std::unique_ptr<HelperProcess> helper_;
  uint64_t launches_ = 0;
};

}  // namespace kiv
