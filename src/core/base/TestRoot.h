#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace kiv {

// A test program that includes this header keeps the system's files in a temporary directory, removed when it ends.
struct TestRoot {
  TestRoot() {
    std::string path = (std::filesystem::temp_directory_path() / "kivrootXXXXXX").string();
    if (!::mkdtemp(path.data())) std::abort();
    ::setenv("KIV_ROOT", path.c_str(), 1);
    directory = path;
  }
  ~TestRoot() {
    std::error_code ignored;
    std::filesystem::remove_all(directory, ignored);
  }
  std::string directory;
};
inline const TestRoot kTestRoot;

}  // namespace kiv
