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
// item is walked once, and all that is read there belongs to the same item, whatever others put in its place meanwhile.
// Symbolic links are not followed. A missing item fails with an error that isNotFound(). Any number of threads may read
// at a time; whatever they open must not outlive the source that it was opened from.
//
// On volumes that users may bring or mount themselves, the system ignores the set-user-id bits and capabilities of
// programs. The status and attributes of items there are given without them, or a restore to another volume would bring
// them into force.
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
    virtual Result<FileStatus> status() = 0;  // as it is now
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

  // The path in the folder, which itself is "/".
  std::string path() const { return parent_ ? parent_->pathOf(name_) : kFolder; }
  std::string pathOf(const std::string& name) const;

 protected:
  // The folder itself has no parent.
  Directory(Directory* parent, std::string name);

  Directory* const parent_;
  const std::string name_;

 private:
  // Trees may be tens of thousands of levels deep. Keeping the path of each directory takes too much memory, and making
  // each from all its names too much time. So every hundredth level keeps its path; the others' are empty.
  const size_t depth_;
  std::string path_;
};

}  // namespace kiv
