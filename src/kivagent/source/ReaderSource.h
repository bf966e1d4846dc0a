#pragma once

#include "kivagent/source/KivReaderExecutor.h"
#include "kivagent/source/Source.h"

namespace kiv {

// A folder on a volume that belongs to a user, read with that user's rights.
class ReaderSource final : public Source {
 public:
  ReaderSource(std::string folder, std::unique_ptr<KivReaderExecutor> executor)
      : folder_(std::move(folder)), executor_(std::move(executor)) {}

  Result<FileStatus> status(const std::string& path) override;
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& path) override;
  Result<std::unique_ptr<File>> openFile(const std::string& path) override;
  Result<std::string> readLink(const std::string& path) override;
  Attributes attributes(const std::string& path) override;

 private:
  std::string at(const std::string& path) const;

  const std::string folder_;
  const std::unique_ptr<KivReaderExecutor> executor_;
};

}  // namespace kiv
