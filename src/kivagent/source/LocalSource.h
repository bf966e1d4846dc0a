#pragma once

#include <atomic>
#include <mutex>

#include "core/io/Descriptor.h"
#include "kivagent/source/Source.h"

namespace kiv {

// A folder of this computer, read live. Its path may be longer than the system takes at once.
//
// A directory stays open while it is in use, so that it is read to its end even when it is renamed. Descriptors are
// few, though, and trees may be thousands of levels deep: so only the directories opened last stay open. Any other is
// opened again when it is needed, from the nearest open one above it. An open file doesn't need its source any more.
class LocalSource final : public Source {
 public:
  explicit LocalSource(std::string folder) : folder_(std::move(folder)) {}

  Result<FileStatus> statusOf(const std::string& name) override;
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) override;
  Result<std::unique_ptr<File>> openFile(const std::string& name) override;
  Result<Link> readLink(const std::string& name) override;

  // To be called when the file system has been mounted anew: from now on, all directories are those of the new mount.
  void closeDirectories();

 private:
  class LocalDirectory;
  struct OpenDirectory {
    Descriptor descriptor;
    uint64_t mount;
  };

  using Handle = std::shared_ptr<OpenDirectory>;

  Result<Handle> openFolder();
  Result<Handle> keepOpen(Descriptor descriptor, uint64_t mount);  // fails with errno when there is no descriptor
  void close(const Handle& directory);

  const std::string folder_;
  std::atomic<uint64_t> mount_ = 0;  // the number of the present mount

  std::mutex mutex_;          // guards all below
  std::vector<Handle> open_;  // the oldest first
};

}  // namespace kiv
