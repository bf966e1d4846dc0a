#pragma once

#include <memory>

#include "kivagent/source/LocalSource.h"
#include "storage/shares/UNCVolume.h"

namespace kiv {

// A folder on a network share. A lost connection is made again. Open directories go on with the new one. An open file
// fails with ETIMEDOUT, and must be read from its beginning: it may be another file by now.
class ShareSource final : public Source {
 public:
  // The folder's path begins at the share's root.
  ShareSource(std::shared_ptr<UNCVolume> volume, const std::string& folder);

  Result<FileStatus> statusOf(const std::string& name) override;
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) override;
  Result<std::unique_ptr<File>> openFile(const std::string& name) override;
  Result<Link> readLink(const std::string& name) override;

 private:
  class ShareDirectory;
  class ShareFile;

  template <class Step>
  std::invoke_result_t<Step&> perform(Step step);
  template <class Step>
  std::invoke_result_t<Step&> performOnFolder(Step step);

  const std::shared_ptr<UNCVolume> volume_;
  LocalSource mounted_;

  std::mutex mutex_;          // guards mountGeneration_
  uint64_t mountGeneration_;  // of the directories that are open
};

}  // namespace kiv
