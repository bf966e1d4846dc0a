#pragma once

#include <cstdio>
#include <fstream>
#include <functional>
#include <random>

#include "backupset/read/TestLocation.h"
#include "core/io/Files.h"

namespace kiv {

// Hands many damaged copies to a reader, which may refuse them but not crash. With --gtest_repeat=1000 --gtest_shuffle,
// each repetition damages them in other ways.
inline void damage(const Bytes& whole, int copies, const std::function<void(ByteView)>& read) {
  std::minstd_rand random(static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed()) + 1);
  for (; copies > 0; copies--) {
    Bytes copy = whole;
    for (unsigned changes = random() % 4; changes > 0; changes--)
      copy[random() % copy.size()] = static_cast<uint8_t>(random() % 2 ? random() >> 8 : random() % 2 ? 0 : 255);
    if (random() % 4 == 0) copy.resize(random() % copy.size());
    copy.shrink_to_fit();  // so that the sanitizer sees the end
    read(copy);
  }
}

// A set of an earlier version, as tests/earliersets.py writes it.
class TestEarlierSet : public TestLocation {
 protected:
  TestEarlierSet() {
    std::filesystem::remove_all(directory_);
    std::filesystem::create_directories(source_ + "/directory");
    for (const char* name : {"small", "directory/other"}) std::ofstream(source_ + "/" + name) << name;
    std::filesystem::create_symlink("small", source_ + "/link");
  }

  // Runs earliersets.py with this command for the set's location, and puts the files that are there afterwards into
  // fs_.
  Json earlierSets(std::string_view command, const std::string& arguments) {
    // The compiler may have named this file from the directory where it puts the program.
    const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const auto script = (built / __FILE__).parent_path() / "../../../tests/earliersets.py";
    const std::string line = fmt::format("/usr/bin/python3 '{}' {} '{}' --uuid {} {}", script.string(), command,
                                         location_, uuid_, arguments);
    FILE* const pipe = ::popen(line.c_str(), "r");
    std::string output;
    for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
    EXPECT_EQ(::pclose(pipe), 0) << line;

    fs_->files.clear();
    for (const auto& entry : std::filesystem::recursive_directory_iterator(location_))
      if (entry.is_regular_file())
        fs_->files[entry.path().string().substr(location_.size())] = contentsOfFile(entry.path()).value();
    return json::parse(output).value_or(Json());
  }

  const std::string directory_ = kTestRoot.directory + "/earlier", source_ = directory_ + "/source",
                    location_ = directory_ + "/location";
};

}  // namespace kiv
