#pragma once

#include "kivagent/source/KivReaderExecutor.h"
#include "kivagent/source/Source.h"

namespace kiv {

// A folder on a volume that belongs to a user, read with that user's rights.
class ReaderSource final : public Source {
 public:
  ReaderSource(std::string folder, std::unique_ptr<KivReaderExecutor> executor)
      : folder_(std::move(folder)), executor_(std::move(executor)) {}

  Result<FileStatus> statusOf(const std::string& name) override;
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& name) override;
  Result<std::unique_ptr<File>> openFile(const std::string& name) override;
  Result<Link> readLink(const std::string& name) override;

 private:
  class ReaderDirectory;

  const std::string folder_;
  const std::unique_ptr<KivReaderExecutor> executor_;
};

}  // namespace kiv
