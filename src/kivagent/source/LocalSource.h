#pragma once

#include "kivagent/source/Source.h"

namespace kiv {

// A folder of this computer, read live. Paths may be longer than the system takes at once.
class LocalSource final : public Source {
 public:
  explicit LocalSource(std::string folder) : folder_(std::move(folder)) {}

  Result<FileStatus> status(const std::string& path) override;
  Result<std::unique_ptr<Directory>> openDirectory(const std::string& path) override;
  Result<std::unique_ptr<File>> openFile(const std::string& path) override;
  Result<std::string> readLink(const std::string& path) override;
  Attributes attributes(const std::string& path) override;

 private:
  const std::string folder_;
};

}  // namespace kiv
