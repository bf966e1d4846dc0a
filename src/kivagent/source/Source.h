#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "backupset/format/Node.h"
#include "core/io/InputStream.h"
#include "platform/FileStatus.h"
#include "platform/XattrSet.h"

namespace kiv {

// Where a run reads the files of one backup folder: the local file system, or something that stands for it. Paths begin
// with "/", the folder itself. Final symbolic links are not followed. What is not there fails with an error that
// isNotFound(). Any number of threads may read at a time; what they open belongs to each.
//
// On volumes that users may bring or mount themselves, a program has no rights of its own, whatever its mode says. So
// that it gets none when it is restored to another volume, the status and the attributes of an item there lack them.
class Source {
 public:
  static constexpr uint32_t kModeForRights = S_ISUID | S_ISGID;  // of all but directories
  static constexpr std::string_view kAttributeForRights = "security.capability";

  // Each may fail by itself.
  struct Attributes {
    Result<std::optional<std::string>> aclText;
    Result<XattrSet> xattrs;
  };

  class Directory {
   public:
    virtual ~Directory() = default;
    virtual const FileStatus& status() const = 0;  // when it was opened
    virtual Result<std::vector<std::string>> names() = 0;
    virtual Result<FileStatus> statusOf(const std::string& name) = 0;
    virtual Attributes attributes() = 0;
  };

  // A regular file.
  class File : public InputStream {
   public:
    virtual Result<FileStatus> status() = 0;  // now
    virtual std::vector<Hole> holes() = 0;    // leaves the position of the stream alone
    virtual Attributes attributes() = 0;
  };

  virtual ~Source() = default;
  virtual Result<FileStatus> status(const std::string& path) = 0;
  virtual Result<std::unique_ptr<Directory>> openDirectory(const std::string& path) = 0;
  virtual Result<std::unique_ptr<File>> openFile(const std::string& path) = 0;
  virtual Result<std::string> readLink(const std::string& path) = 0;
  virtual Attributes attributes(const std::string& path) = 0;
};

}  // namespace kiv
