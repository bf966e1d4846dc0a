#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/base/Date.h"
#include "core/base/Result.h"

namespace kiv {

// The log files of one program in one directory, "IDENTIFIER 2024-01-31--23-59-59-999.log". Begins a new file when the
// current one reaches 1 GB or 4 days, and then removes old ones: at most 10 files and 20 MB stay, and always the
// current file. Used under ZoLog's lock.
class ZoLogFileManager final {
 public:
  // Continues the newest file if it is below both limits.
  static Result<std::unique_ptr<ZoLogFileManager>> open(const std::string& directory, std::string_view identifier,
                                                        Date now);
  ~ZoLogFileManager();

  // Text that doesn't fit on the disk is lost.
  void write(std::string text, Date now);

 private:
  struct File {
    std::string path;
    Date created;
    uint64_t size;
  };
  ZoLogFileManager(const std::string& directory, std::string_view identifier);
  std::vector<File> logFiles() const;  // newest first
  Result<> createNewLogFile(Date now);
  void removeOldLogFiles();

  const std::string directory_, prefix_;
  File current_;
  int descriptor_ = -1;
  bool inMidLine_ = false;  // the disk filled up within a line: the next write begins with a line feed
  Date retry_;              // no new file before this time, because the last attempt failed
};

}  // namespace kiv
