#pragma once

#include <memory>

#include "kivagent/source/LocalSource.h"
#include "storage/shares/UNCVolume.h"

namespace kiv {

// A folder on a network share. A lost connection is made again. An open directory goes on with it; an open file fails
// with ETIMEDOUT, which asks to read it from its beginning: it may be another one by now.
class ShareSource final : public Source {
 public:
  // The folder's path begins at the share's root.
  ShareSource(std::shared_ptr<UNCVolume> volume, const std::string& folder);

  Result<FileStatus> status(const std::string& path) override;
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& path) override;
  Result<std::unique_ptr<File>> openFile(const std::string& path) override;
  Result<std::string> readLink(const std::string& path) override;
  Attributes attributes(const std::string& path) override;

 private:
  class ShareDirectory;
  class ShareFile;

  template <class Step>
  std::invoke_result_t<Step&> perform(const std::string& path, Step step);

  const std::shared_ptr<UNCVolume> volume_;
  LocalSource mounted_;
};

}  // namespace kiv
