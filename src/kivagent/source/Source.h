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

// Where a run reads the files of one backup folder: the local file system, or something that stands for it. A source
// holds one item, the folder, under the name kFolder; each directory is a source of what lies in it. So the way to an
// item is walked once, and what is told of it is all its own, whatever others put in its place meanwhile. Symbolic
// links are not followed. What is not there fails with an error that isNotFound(). Any number of threads may read at a
// time; what they open must not outlive what it was opened from.
//
// On volumes that users may bring or mount themselves, a program has no rights of its own, whatever its mode says. So
// that it gets none when it is restored to another volume, the status and the attributes of an item there lack them.
class Source {
 public:
  static constexpr uint32_t kModeForRights = S_ISUID | S_ISGID;  // of all but directories
  static constexpr std::string_view kAttributeForRights = "security.capability";

  static inline const std::string kFolder = "/";

  // Each may fail by itself.
  struct Attributes {
    Result<std::optional<std::string>> aclText;
    Result<XattrSet> xattrs;
  };

  struct Link {
    std::string target;
    FileStatus status;
    Attributes attributes;
  };

  // A regular file.
  class File : public InputStream {
   public:
    virtual Result<FileStatus> status() = 0;  // now
    virtual std::vector<Hole> holes() = 0;    // leaves the position of the stream alone
    virtual Attributes attributes() = 0;
  };

  class Directory;

  virtual ~Source() = default;
  virtual Result<FileStatus> statusOf(const std::string& name) = 0;
  virtual Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) = 0;
  virtual Result<std::unique_ptr<File>> openFile(const std::string& name) = 0;
  virtual Result<Link> readLink(const std::string& name) = 0;
};

class Source::Directory : public Source {
 public:
  virtual FileStatus status() = 0;
  virtual Result<std::vector<std::string>> names() = 0;
  virtual Attributes attributes() = 0;

  // In the folder, which is "/".
  std::string path() const { return parent_ ? parent_->pathOf(name_) : kFolder; }
  std::string pathOf(const std::string& name) const;

 protected:
  // The folder itself has no parent.
  Directory(Directory* parent, std::string name);

  Directory* const parent_;
  const std::string name_;

 private:
  // Trees may be tens of thousands of levels deep. To keep the path of each takes too much memory, and to put each
  // together from all its names too much time. So every hundredth has its own; the others' are empty.
  const size_t depth_;
  std::string path_;
};

}  // namespace kiv
